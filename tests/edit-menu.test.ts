// The items of the Edit menu act on what has the focus, as their keys do.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase } from './support/servers'
import { shellScreen, type ShellScreen } from './support/shell-screen'

let app: RunningApplication
let screen: ShellScreen

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  app = await startApplication()
  screen = await shellScreen(app.page)
  await connectInWindow(app.page, database)
})
// The question mark covers a failure before the window has started, when app is still undefined.
afterAll(() => app?.quit())

const editor = () => app.page.locator('.monaco-editor .view-lines')
/**
 * Line breaks and runs of blanks become one space, so the two lines typed below are compared as
 * select 1, 2;.
 */
const shownText = async () => (await editor().innerText()).replace(/\s+/g, ' ').trim()

/**
 * The menu is opened anew for each item. The focus must come back to where it was in between, or
 * the next item would act on something else.
 */
async function choose(item: string) {
  await screen.click('menuitem Edit')
  await screen.click(`menuitem ${item}`)
}

test('in the editor', async () => {
  await editor().click()
  await app.page.keyboard.insertText('select 1,\n2;')
  await choose('Select All')
  await choose('Cut')
  await expect.poll(shownText).toBe('')
  await choose('Undo')
  await expect.poll(shownText).toBe('select 1, 2;')
  await choose('Redo')
  await expect.poll(shownText).toBe('')
  // Undo and Redo changed the text but not the clipboard, which still holds what was cut.
  await choose('Paste')
  await expect.poll(shownText).toBe('select 1, 2;')
})

test('in the grid, and in a plain field', async () => {
  const { page } = app
  await editor().click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('select 31, 32;')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('gridcell', { name: '31', exact: true }).click()
  await choose('Select All')
  await choose('Copy')

  const field = page.getByRole('searchbox', { name: 'Search tables' })
  await field.click()
  await choose('Paste')
  // The two cells arrive with one blank character between them and without their column names.
  await expect.poll(() => field.inputValue()).toMatch(/^31\s32$/)
  // The field has the focus now, so its own text is taken back.
  await choose('Undo')
  await expect.poll(() => field.inputValue()).toBe('')
})
