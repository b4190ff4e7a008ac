// Queries and snippets that the user keeps: saved from the editor, found in the sidebar, used again.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase } from './support/servers'
import { shellScreen } from './support/shell-screen'

/**
 * Both tests share this folder as home, and the hook at the end removes it.
 */
const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
/**
 * XDG_CONFIG_HOME goes before ~/.config on Linux, so HOME alone would not be enough on a machine
 * where that variable is already set.
 */
const env = { HOME: home, XDG_CONFIG_HOME: join(home, '.config') }
let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  app = await startApplication(undefined, env)
  const { page } = app
  await connectInWindow(page, database)
  await editor().click()
})
afterAll(async () => {
  // `app` is still undefined when the start failed, hence the question mark. The folder goes last,
  // because a running application could still write to it.
  await app?.quit()
  rmSync(home, { recursive: true, force: true })
})

/**
 * These helpers are functions because `app` has a value only after the hook above has run. They
 * build a new locator at each call.
 */
const editor = () => app.page.locator('.monaco-editor .view-lines')
const button = (name: string | RegExp) => app.page.getByRole('button', { name })
const chooseFromMenu = (name: string) => app.page.getByRole('menuitem', { name }).click()
/**
 * Monaco draws spaces as non-breaking ones. `\s` matches those too, so the result can be compared
 * with plain SQL.
 */
const text = async () => (await editor().innerText()).replace(/\s+/g, ' ')

test('a query is saved, moved to a folder, found by its SQL and opened again', async () => {
  const { page } = app
  await page.getByRole('tab', { name: 'Queries' }).click()
  // There is nothing to save while the tab is empty. The button must turn on once the text is
  // typed, or the click below would wait in vain.
  await expect.poll(() => button('Save current tab').isDisabled()).toBe(true)
  await editor().click()
  await page.keyboard.type('select 42 as answer')
  await button('Save current tab').click()
  await page.getByLabel('Saved query name').fill('Everything')
  await page.keyboard.press('Enter')

  // The name is anchored at its start because a plain string matches anywhere in a name, and would
  // also find “Delete Everything”.
  await button(/^Everything/).click({ button: 'right' })
  await chooseFromMenu('New folder…')
  await page.keyboard.type('Reports')
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'Reports' }).waitFor()
  await button(/^Everything/).click({ button: 'right' })
  await chooseFromMenu('Rename…')
  // Escape has to drop this name: the steps below still look for the row as “Everything”.
  await page.keyboard.type('thrown away')
  await page.keyboard.press('Escape')

  // These letters are in the SQL but not in the name, so a hit shows that the text of the query is
  // searched.
  await page.getByRole('searchbox', { name: 'Search queries' }).fill('42 as')
  // A double click is two clicks, and each could open a tab. The wait on the next line fails if
  // two tabs have this name.
  await button(/^Everything/).dblclick()
  await page.getByRole('tab', { name: 'Everything' }).waitFor() // only one
  expect(await text()).toBe('select 42 as answer')
  await button('Clear search').click()

  await page.keyboard.press('Control+t')
  await editor().click()
  await page.keyboard.type('select 43 as answer')
  // Offers the text of the current tab to the saved query and answers the question that follows.
  // The tab with 43 must be in front when this is called.
  const replaceOr = async (answer: string) => {
    await button(/^Everything/).click({ button: 'right' })
    await chooseFromMenu('Update with current tab')
    await button(answer).click()
  }
  await replaceOr('Keep')
  // Opening the saved query shows what is stored: still 42 after “Keep”, and 43 after “Replace”
  // further down.
  await button(/^Everything/).click()
  await expect.poll(text).toBe('select 42 as answer')
  // The tab with 43 has to come back to the front, or the second call would offer the saved query
  // its own text.
  await page
    .getByRole('tab', { name: /^query-/ })
    .last()
    .click()
  await expect.poll(text).toBe('select 43 as answer')
  await replaceOr('Replace')
  await button(/^Everything/).click()
  await expect.poll(text).toBe('select 43 as answer')

  await button('Delete Everything').click()
  await button('Keep').click()
  await button('Delete Everything').click()
  // Anchored at both ends, since “Delete” alone would also match the button “Delete Everything”.
  await button(/^Delete$/).click()
  await page.getByText('No saved queries').waitFor()
})

test('a selection becomes a snippet, which goes out to a file and comes back', async () => {
  const { page } = app
  // The text in the editor is what the test before left there, so the two tests have to run in
  // this order.
  await editor().click()
  await page.keyboard.press('Control+a')
  await editor().click({ button: 'right', position: { x: 20, y: 10 } })
  await chooseFromMenu('Save Selection as Snippet…')
  const dialog = page.getByRole('dialog', { name: 'New snippet' })
  // The proposed prefix agrees with the first characters of the words: “select 43 as answer” gives
  // s, 4, a and a.
  await expect.poll(() => dialog.getByLabel('Prefix').inputValue()).toBe('s4aa')
  await dialog.getByLabel('Name').fill('')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.getByText('Name is required').waitFor()
  await dialog.getByLabel('Name').fill('Answer')
  // In single quotes this is no template literal: the snippet gets the characters `${1:42}`, a
  // placeholder numbered 1 with 42 as its default.
  await dialog.getByLabel('Body').fill('select ${1:42} as answer')
  await dialog.getByRole('button', { name: 'Save' }).click()
  await dialog.waitFor({ state: 'detached' })

  const screen = await shellScreen(page)
  await button(/^Snippets/).click()
  await button('Export your snippets (JSON)').click()
  await expect.poll(screen.focused).toMatch(/^textbox.*Name/) // the focus is on the field for the file's name
  await screen.press('Enter')
  await page.getByText('Exported 1 snippet').waitFor()
  // The snippet has to be gone before the import, so that its return can only come from the file.
  await button('Delete Answer').click()
  await page.getByText('Deleted “Answer”.').waitFor()
  await button('Import snippets (JSON)').click()
  await screen.shows('option ketrel-snippets.json')
  await screen.press('k', 'Enter')
  await page.getByText('Imported 1', { exact: true }).waitFor()

  const editing = page.getByRole('dialog', { name: 'Edit snippet' })
  await button('Edit Answer').click()
  // Closing with a changed body asks first, and “Discard” must leave the stored body as it was.
  // The second time nothing is changed, so Escape closes the dialog without a question.
  await editing.getByLabel('Body').fill('a mistake')
  await editing.getByRole('button', { name: 'Close' }).click()
  await button('Discard').click()
  await editing.waitFor({ state: 'detached' })
  await button('Edit Answer').click()
  expect(await editing.getByLabel('Body').inputValue()).toBe('select ${1:42} as answer')
  await page.keyboard.press('Escape')
  await editing.waitFor({ state: 'detached' })

  // The snippet's placeholder is selected, so that typing replaces it.
  await editor().click()
  await page.keyboard.press('Control+a')
  await button('Answer s4aa').click()
  await page.keyboard.type('43')
  await expect.poll(text).toBe('select 43 as answer')
})
