// What was run is found again, and the row under the cursor is read and changed beside the grid.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TYPE state AS ENUM ('paid', 'packing');
     CREATE TABLE orders (id int PRIMARY KEY, state state, email text, note text, doc jsonb);
     INSERT INTO orders VALUES (1, 'paid', 'ada@example.com', 'first', '{"n": 9007199254740993, "at": "old"}'),
       (2, 'paid', 'ben@example.com', 'second', '{}');
     CREATE TABLE items (id int PRIMARY KEY, order_id int REFERENCES orders);
     INSERT INTO items VALUES (1, 1), (2, 1);
     CREATE TABLE logins (name text, password text);
     CREATE TABLE log (day date) PARTITION BY RANGE (day);
     CREATE TABLE log_2026 PARTITION OF log FOR VALUES FROM ('2026-01-01') TO ('2027-01-01');
     INSERT INTO log SELECT '2026-05-04' FROM generate_series(1, 5000)`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await editor().waitFor()
})
afterAll(() => app?.quit())

const editor = () => app.page.locator('.monaco-editor .view-lines')
const button = (name: string | RegExp) => app.page.getByRole('button', { name })
const tab = (name: string) => app.page.getByRole('tab', { name, exact: true })

async function run(sql: string) {
  await editor().click()
  await app.page.keyboard.press('Control+a')
  await app.page.keyboard.insertText(sql)
  await app.page.keyboard.press('Control+Enter')
}

test('a statement is found in the sidebar and in the whole history, and opened again', async () => {
  const { page } = app
  await tab('History').click()
  await page.getByText('No history yet').waitFor()
  await run('SELECT 41 + 1 AS answer')
  await button(/^SELECT 41/).waitFor()

  // After a cell's menu the keys go to the rows, also if the text had the focus before.
  await editor().click()
  await page.getByRole('gridcell', { name: '42' }).click({ button: 'right' })
  await page.getByRole('menuitem').first().waitFor()
  await page.keyboard.press('Escape')
  const rows = page.getByRole('grid', { name: 'Query results' })
  await expect.poll(() => rows.evaluate((grid) => grid === document.activeElement)).toBe(true)

  await run('SELECT * FROM nowhere')
  await button(/nowhere.*error$/).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete from history' }).click()
  await expect.poll(() => button(/nowhere/).count()).toBe(0)
  await page.getByRole('menuitem').first().waitFor({ state: 'detached' }) // it fades for a moment

  const answer = button(/^SELECT 41/)
  await answer.focus()
  await app.pressKeys('shift+F10')
  await page.getByRole('menuitem', { name: 'Copy SQL' }).click()
  await expect.poll(() => answer.evaluate((row) => row === document.activeElement)).toBe(true)

  await run('SELECT * FROM elsewhere')
  await button(/elsewhere.*error$/).waitFor()
  await button('History options').click()
  await page.getByRole('menuitem', { name: 'Open full history' }).click()
  await page.getByText('2 shown').waitFor()
  await page.keyboard.press('Escape') // in the search field, which has the focus
  await button('History options').click()
  await page.getByRole('menuitem', { name: 'Open full history' }).click()
  await page.getByText('2 shown').waitFor()
  await page.getByRole('combobox', { name: 'Status facet' }).click()
  await page.getByRole('option', { name: 'Errors' }).click()
  await page.getByText('1 shown').waitFor()
  await button(/relation "elsewhere" does not exist/).waitFor()
  await page.getByRole('combobox', { name: 'Status facet' }).click()
  await page.getByRole('option', { name: 'Any status' }).click()
  await page.getByRole('searchbox', { name: 'Search query history' }).fill(' answer ')
  await button(/SELECT 41/).click()
  await expect.poll(async () => (await editor().innerText()).trim()).toMatch(/^SELECT.41/)
})

test('a secret that the history hid has to be filled in before the statement runs again', async () => {
  const { page } = app
  await run(`ALTER ROLE nobody PASSWORD 'hunter22'`)
  await page.getByText('role "nobody" does not exist').first().waitFor()
  await button(/^ALTER ROLE nobody/).click()
  await expect.poll(() => editor().innerText()).toContain("'***FILL-IN***'")
  await page.keyboard.press('Control+Enter')
  await page.getByText('Write it in place of ***FILL-IN***').waitFor()
  await run(`INSERT INTO logins VALUES ('ann', 'hunter22')`) // only the table tells which one it is
  await button(/^INSERT INTO logins/).click()
  await expect.poll(() => editor().innerText()).toMatch(/'ann',.'\*{3}FILL-IN\*{3}'/)
})

test('audited statements are listed in full, and the log is verified', async () => {
  const { page } = app
  await page.evaluate('ketrel.settings.set({ auditAllConnections: true })')
  await run(`UPDATE orders\nSET note = 'seen'\nWHERE id = 7`)
  await page.getByText('0 rows affected').waitFor()
  await page.keyboard.press('Control+Shift+h')
  await page.waitForFunction(() => document.activeElement?.matches('[type="search"]'))
  await tab('Audit').click()
  await page.getByText('1 entry', { exact: true }).waitFor()
  await page.getByRole('gridcell', { name: `UPDATE orders SET note = 'seen' WHERE id = 7` }).click()
  const statement = page.getByRole('region', { name: 'Statement' })
  await expect
    .poll(() => statement.innerText())
    .toContain(`UPDATE orders\nSET note = 'seen'\nWHERE`)
  await button('Verify log integrity').click()
  await page.getByText('Log intact: 1 rows verified').waitFor()
  await button('Close history').click()
})

const rail = () => app.page.getByRole('complementary', { name: 'Right sidebar' })
const field = (name: string) => rail().getByRole('region', { name, exact: true })
const cell = (row: number) =>
  app.page.getByRole('grid').getByRole('row').nth(row).getByRole('gridcell')

test('fields are changed beside the grid, and long numbers in documents keep their digits', async () => {
  const { page } = app
  const { keyboard } = page
  await tab('Items').click()
  await page.getByRole('treeitem', { name: 'log' }).first().click()
  await expect
    .poll(() => rail().innerText())
    .toMatch(/Partitioned table\s+public\.log\s+Total size\s+[1-9]/)

  await page.getByRole('treeitem', { name: 'orders' }).click()
  await cell(1).filter({ hasText: 'first' }).click()
  await button('Click to allow edits.').click()
  await button('Edit state').click()
  await field('state').getByRole('button', { name: 'packing' }).click()
  await button('Edit doc').click()
  const doc = page.getByLabel('doc value')
  await doc.fill((await doc.inputValue()).replace('"old"', '"new'))
  await keyboard.press('Control+Enter')
  await field('doc')
    .getByText(/^Invalid JSON: /)
    .waitFor()
  await doc.fill((await doc.inputValue()).replace('"new', '"new"'))
  await keyboard.press('Control+Enter')

  // Going on to another row takes what was typed, and puts it into the row it was typed for.
  await button('Edit note').click()
  await keyboard.type('typed')
  await cell(2).filter({ hasText: 'second' }).click()
  await expect.poll(() => field('note').innerText()).toMatch(/second$/)
  await button('Edit note').click()
  await keyboard.type('saved at once')
  await keyboard.press('Control+s')
  const rows = () =>
    runOnPostgres('postgres18', database, 'SELECT state, note, doc::text FROM orders ORDER BY id')
  await expect.poll(rows).toEqual([
    { state: 'packing', note: 'typed', doc: '{"n": 9007199254740993, "at": "new"}' },
    { state: 'paid', note: 'saved at once', doc: '{}' },
  ])
})

test('an audience sees no masked value, and the rows that refer to this one are a click away', async () => {
  const { page } = app
  await cell(1).filter({ hasText: 'typed' }).click()
  await page.keyboard.press('Control+Shift+m')
  await expect.poll(() => field('email').innerText()).toMatch(/a•••@example\.com$/)
  await expect.poll(() => button('Edit email').count()).toBe(0)
  await rail().getByRole('button', { name: 'Reveal email' }).click()
  await cell(1).filter({ hasText: 'ada@example.com' }).waitFor() // in the grid too
  await expect.poll(() => field('email').innerText()).toMatch(/ada@example\.com$/)
  await page.keyboard.press('Control+Shift+m')

  await rail().getByRole('button', { name: 'items.order_id → 2 rows' }).click()
  await expect
    .poll(() => page.getByRole('grid', { name: 'items rows' }).getByRole('row').count())
    .toBe(3)
})
