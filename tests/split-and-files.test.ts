// Two panes side by side and SQL in files of one's own: set up with menu, keys and palette, and there again
// after a restart.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase } from './support/servers'
import { shellScreen } from './support/shell-screen'

/**
 * The application gets a home of its own, so the file dialogs and settings of whoever runs the
 * test stay out of it.
 */
const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
const documents = join(home, 'Documents')
const env = { HOME: home, XDG_CONFIG_HOME: join(home, '.config') }
const file = (name: string) => join(documents, name)
let app: RunningApplication
let database: string

beforeAll(async () => {
  // The folder and late.sql are there before the application starts. The test later opens the one
  // and saves into the other.
  mkdirSync(documents)
  writeFileSync(file('late.sql'), 'select 2 as late')
  database = await createPostgresDatabase('postgres18')
  app = await startApplication(undefined, env)
})
afterAll(async () => {
  await app.quit()
  rmSync(home, { recursive: true, force: true })
})

/**
 * Both helpers read app at each call, so after the restart they look into the new window.
 */
const tabsIn = (pane: 'Left' | 'Right') =>
  app.page.getByRole('region', { name: `${pane} pane` }).getByRole('tab')
const shownText = (pane: 'Left' | 'Right') =>
  app.page.getByRole('region', { name: `${pane} pane` }).locator('.view-lines')

test('a split window, saved files and a saved query come back', async () => {
  const { page, dataFolder } = app
  const { keyboard } = page
  await connectInWindow(page, database)
  await page.locator('.monaco-editor .view-lines').click()

  // The first save asks where, the next ones do not.
  const screen = await shellScreen(page)
  await keyboard.type('select 1')
  await keyboard.press('Control+s')
  await screen.shows('dialog Save as')
  // Selects the name that the dialog proposes, so that the typed one replaces it.
  await screen.press('Control+a')
  await keyboard.type('totals.sql')
  await keyboard.press('Enter')
  await page.getByRole('tab', { name: 'totals.sql' }).waitFor()
  expect(readFileSync(file('totals.sql'), 'utf8')).toBe('select 1')
  // The caret still stands behind the 1, so this makes "select 10 as total". It also shows that
  // the editor has the focus again after the dialog.
  await keyboard.type('0 as total')
  await page.getByTitle('Unsaved').waitFor()
  await keyboard.press('Control+s')
  // Polled, because the key press returns before the file is written.
  await expect.poll(() => readFileSync(file('totals.sql'), 'utf8')).toBe('select 10 as total')
  await expect.poll(() => page.getByTitle('Unsaved').count()).toBe(0)

  // The new tab is the query-1 that is closed further down. It keeps totals.sql from being the
  // only tab on the left.
  await keyboard.press('Control+t')
  await keyboard.press('Control+o')
  await screen.shows('option late.sql')
  await screen.press('l', 'Enter')
  await page.getByRole('tab', { name: 'late.sql' }).waitFor()

  // The opened file goes to the right, and what is closed on the left moves nothing there.
  await screen.click('menuitem View')
  await screen.click('menuitem Split Pane Right')
  await expect.poll(() => tabsIn('Right').allInnerTexts()).toEqual(['late.sql'])
  // The palette goes to query-1 by its name, which brings the focus back to the left pane.
  // Control+w then closes that tab and not late.sql.
  await keyboard.press('Control+k')
  await keyboard.type('query-1')
  await keyboard.press('Enter')
  await keyboard.press('Control+w')
  await expect.poll(() => tabsIn('Left').allInnerTexts()).toEqual(['totals.sql'])
  // Moves to the right pane, where "st" at the end turns late into latest.
  await keyboard.press('Control+Alt+BracketRight')
  await keyboard.press('Control+End')
  await keyboard.type('st')
  await keyboard.press('Control+s')
  await expect.poll(() => readFileSync(file('late.sql'), 'utf8')).toBe('select 2 as latest')
  // The tab that was closed without a save must not have left a file.
  expect(existsSync(file('query-1.sql'))).toBe(false)
  await page.getByRole('tab', { name: 'Queries' }).click()
  await page.getByRole('button', { name: 'Save current tab' }).click()
  await keyboard.type('The latest')
  await keyboard.press('Enter')
  await page.getByRole('button', { name: /^The latest/ }).waitFor() // before it is stored
  // The queries are stored in groups, so the groups are flattened before counting. Quitting before
  // the one query is stored could lose it.
  const stored = () => page.evaluate(async () => (await ketrel.settings.get()).savedQueries)
  await expect.poll(async () => Object.values(await stored()).flat()).toHaveLength(1)
  await app.quit()

  // The same data folder and the same home: what comes back can only come from what the first run
  // stored.
  app = await startApplication(dataFolder, env)
  const connection = app.page.getByRole('button', { name: `${database} on localhost` })
  // Clicks whichever is there first: the button of the connection, or a tab on the right if the
  // window has already opened it.
  await connection.or(tabsIn('Right')).first().click()
  await expect.poll(() => tabsIn('Right').allInnerTexts()).toEqual(['late.sql'])
  await expect.poll(() => tabsIn('Left').allInnerTexts()).toEqual(['totals.sql'])
  // The dots stand for the spaces, which the editor may draw as no-break spaces.
  await expect.poll(() => shownText('Left').innerText()).toMatch(/^select.10.as.total$/)
  await expect.poll(() => shownText('Right').innerText()).toMatch(/^select.2.as.latest$/)
  await expect.poll(() => app.page.getByTitle('Unsaved').count()).toBe(0)

  await app.page.keyboard.press('Control+k')
  // Written in small letters on purpose, while the query was saved as "The latest".
  await app.page.keyboard.type('the latest')
  await app.page.keyboard.press('Enter')
  await expect.poll(() => shownText('Left').innerText()).toMatch(/^select.2.as.latest$/)
})
