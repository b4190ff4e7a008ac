// Taking rows along, and asking how a statement runs, without any change to the data.

import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { shellScreen, type ShellScreen } from './support/shell-screen'

const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
const documents = join(home, 'Documents')
let app: RunningApplication
let screen: ShellScreen
let database: string

beforeAll(async () => {
  mkdirSync(documents)
  database = await createPostgresDatabase('postgres18')
  // 12,000 rows are more than a result loads at first. Each row of the view sleeps 2 ms, so
  // reading all 100,000 takes at least 200 seconds, ample time to cancel an export halfway.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE items (id int PRIMARY KEY, name text);
     INSERT INTO items SELECT i, 'item ' || i FROM generate_series(1, 12000) i;
     CREATE VIEW slow AS SELECT i, pg_sleep(0.002)::text FROM generate_series(1, 100000) i`,
  )
  app = await startApplication(undefined, { HOME: home, XDG_CONFIG_HOME: join(home, '.config') })
  screen = await shellScreen(app.page)
  const { page } = app
  await connectInWindow(page, database)
  await page.locator('.monaco-editor .view-lines').click()
})
afterAll(async () => {
  await app?.quit()
  rmSync(home, { recursive: true, force: true })
})

/**
 * The exact match matters: without it, 'Run' would also find 'Run options'.
 */
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
/**
 * Trimming drops the line break at the end, which would otherwise count as one more, empty line.
 * The header is counted: 50 rows make 51 lines.
 */
const linesOf = (name: string) => readFileSync(join(documents, name), 'utf8').trim().split('\n')

async function chooseFile(name: string) {
  await screen.shows('listbox Files')
  // The dialog proposes a name, so that is selected first and the typed path replaces it.
  await screen.press('Control+a')
  await app.page.keyboard.type(join(documents, name))
  await screen.press('Enter')
}

async function type(sql: string) {
  await app.page.locator('.monaco-editor .view-lines').click()
  await app.page.keyboard.press('Control+a')
  // The text goes in as one input without key presses, so the editor cannot complete words or
  // close brackets in between.
  await app.page.keyboard.insertText(sql)
}

test('analysing a delete gives its timings and leaves the rows', async () => {
  const { page } = app
  await type('DELETE FROM items')
  await button('Run options').click()
  await page.getByRole('menuitem', { name: 'Explain Analyze…' }).click()
  // The name is matched as a part, so this locator still finds the dialog once its title has
  // become 'Query plan with timing'.
  const dialog = page.getByRole('dialog', { name: 'Query plan' })
  await dialog.getByText('Seq Scan on items').waitFor()
  await dialog.getByRole('button', { name: 'Run with ANALYZE' }).click()
  // The page has more than one Run button by now, and the one of the question is the last.
  await button('Run').last().click() // safe mode asks before a delete of all rows
  await page.getByRole('dialog', { name: 'Query plan with timing' }).waitFor()
  await dialog.getByText('rows actual 12,000').waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // The count is asked of the server directly, not through the application, whose grid might show
  // old rows. The cast makes it an int, as count itself gives a bigint.
  const [count] = await runOnPostgres('postgres18', database, 'SELECT count(*)::int FROM items')
  expect(count).toEqual({ count: 12_000 })
})

test('a result is exported in full though only its first rows were loaded', async () => {
  const { page } = app
  await type('SELECT * FROM items ORDER BY id')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('gridcell', { name: 'item 3', exact: true }).waitFor()
  await page.getByText(/narrow it, or export all rows/).waitFor()
  // The sort touches only the rows that are loaded, and the notice below says so. The export must
  // not take it over.
  await page.getByRole('columnheader', { name: 'name' }).click()
  await page.getByText('limited, then sorted').waitFor()
  await page.keyboard.press('Control+f')
  // This row exists in the table but is not among the loaded ones, so finding nothing shows that
  // the result was really cut short.
  await page.getByRole('textbox', { name: 'Find in results' }).fill('item 9999')
  await page.getByText('0 on this page').waitFor()
  await page.keyboard.press('Escape')
  await button('Export…').click()
  await page.getByRole('tab', { name: 'Full result' }).click()
  await button('Download CSV').click()
  await chooseFile('all.csv')
  // The lines are read as soon as the file is there, so the test counts on it appearing under its
  // final name only when it is complete.
  await expect.poll(() => existsSync(join(documents, 'all.csv'))).toBe(true)
  const lines = linesOf('all.csv')
  // The header and 12,000 rows make 12,001 lines. The last line shows the statement's own order by
  // id; sorted by name as text, 'item 9999' would come last.
  expect([lines.length, lines.at(-1)]).toEqual([12_001, '12000,item 12000'])
})

test('the export command says that a table has more, and brings all of it', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'items' }).dblclick()
  await page.getByText('1–50 of 12,000 rows').waitFor()
  await page.keyboard.press('Control+Shift+E')
  await chooseFile('page.csv')
  // This button is offered after the page has been saved, so by the time it can be pressed
  // page.csv is there to be read.
  await button('Export whole table').click()
  expect(linesOf('page.csv')).toHaveLength(51)
  await chooseFile('table.csv')
  await expect.poll(() => existsSync(join(documents, 'table.csv'))).toBe(true)
  expect(linesOf('table.csv')).toHaveLength(12_001)
})

test('an export can be cancelled, and leaves no file', async () => {
  const { page } = app
  // Files of the earlier tests are already here, so the whole listing is compared. That would also
  // reveal a partial file under some other name.
  const before = readdirSync(documents)
  await page.getByRole('treeitem', { name: 'slow' }).dblclick()
  await page.getByRole('grid', { name: 'slow' }).waitFor()
  await button('Export…').click()
  await page.getByRole('tab', { name: 'Whole table' }).click()
  await button('Download SQL INSERT').click()
  await chooseFile('slow.sql')
  // The first digit must not be 0: the cancel has to come after rows have been written, or there
  // would be nothing to clean up.
  const progress = page.getByText(/^Exporting SQL · [1-9]/)
  await progress.waitFor({ state: 'attached' })
  await button('Cancel').click()
  // Cleaning up takes a moment after the press, so the folder is listed only when the export has
  // ended.
  await page.locator('[data-exporting]').waitFor({ state: 'detached' })
  expect(readdirSync(documents)).toEqual(before)
})
