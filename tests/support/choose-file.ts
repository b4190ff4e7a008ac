// Answers a file dialog of the shell by typing a path, as a user can.
import type { Page } from 'playwright-core'
import { shellScreen } from './shell-screen'

/** Chooses the file in the open dialog, and returns the answer of the request that opened it. */
export async function chooseFile<Answer>(
  page: Page,
  path: string,
  request: Promise<Answer>,
): Promise<Answer> {
  const screen = await shellScreen(page)
  await screen.shows('listbox Files')
  await screen.press('Control+a')
  await page.keyboard.type(path)
  await screen.press('Enter')
  return request
}
