// Commits the staged edits and waits until the window knows that they are saved, which is later than the
// server has them.
import type { Page } from 'playwright-core'

export async function commitInWindow(page: Page): Promise<void> {
  await page.keyboard.press('Control+s')
  await nothingStaged(page)
}

/** Waits until the current tab has no staged edits, and has read its rows again. */
export async function nothingStaged(page: Page): Promise<void> {
  await page.waitForFunction(
    () => !document.querySelector('button[aria-label^="Commit"], [role="grid"][aria-busy="true"]'),
  )
}
