// The server has the changes before the window knows it. Until the window does, it starts no other commit,
// and the rows that it reads afterwards end a selected block and close a menu.
import type { Page } from 'playwright-core'

export async function commitInWindow(page: Page): Promise<void> {
  await page.keyboard.press('Control+s')
  await nothingStaged(page)
}

/** In the tab in front, whose rows have been read again too. */
export async function nothingStaged(page: Page): Promise<void> {
  await page.waitForFunction(
    () => !document.querySelector('button[aria-label^="Commit"], [role="grid"][aria-busy="true"]'),
  )
}
