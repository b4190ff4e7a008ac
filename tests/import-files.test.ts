// A file becomes a table: with types that fit, as a whole or not at all.

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { newDataFolder, startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { shellScreen } from './support/shell-screen'

const home = newDataFolder()
let app: RunningApplication
let database: string

const sql = (text: string) => runOnPostgres('postgres18', database, text)

beforeAll(async () => {
  mkdirSync(home, { recursive: true })
  database = await createPostgresDatabase('postgres18')
  await sql('CREATE TABLE notes (id int GENERATED ALWAYS AS IDENTITY, body text, day date)')
  app = await startApplication(undefined, { HOME: home })
  await connectInWindow(app.page, database)
  await app.page.getByRole('treeitem', { name: 'notes' }).waitFor()
})
afterAll(() => app.quit())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })

async function choose(fileName: string, lines: Iterable<string>) {
  const path = join(home, fileName)
  writeFileSync(path, [...lines].join('\n'))
  await app.page.getByRole('button', { name: /^Choose .*file…$/ }).click()
  const screen = await shellScreen(app.page)
  await screen.shows('listbox Files')
  await screen.press('Control+a')
  await app.page.keyboard.type(path)
  await screen.press('Enter')
  await app.page.getByText(fileName, { exact: true }).waitFor()
}

function* orders(count: number, last?: string) {
  yield 'Order ID;Placed at;Total;Zip;Paid'
  for (let id = 1; id <= count; id++) yield `${id};2026-01-02 03:04;${id}.50;01234;${id % 2 === 0}`
  if (last !== undefined) yield last
}

test('a large file can be cancelled, and a bad row is named; neither leaves anything', async () => {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('import into')
  await page.keyboard.press('Enter')
  await choose('Old Orders.csv', orders(400_000, 'none;2026-01-02;1;1;true'))
  await expect.poll(() => page.getByLabel('New table name').inputValue()).toBe('old_orders')

  await button('Import').click()
  await page.getByText(/\d,\d+ inserted · \d+%/).waitFor()
  await button('Cancel import').click()
  await page.getByText('Nothing was imported.').waitFor()

  await choose('Orders.csv', orders(2_000, 'none;2026-01-02;1;1;true'))
  await button('Import').click()
  await page.getByText('Import failed at row 2,002. Nothing was imported.').waitFor()
  await page.getByText('none | 2026-01-02 | 1 | 1 | true').waitFor()
  expect(await sql(`SELECT to_regclass('orders'), to_regclass('old_orders')`)).toEqual([
    { to_regclass: null },
  ])
})

test('a new table gets the types of its values, and opens', async () => {
  const { page } = app
  await choose('New Orders.csv', orders(1_500)) // a name of its own, which shows that the old file has gone
  await page.getByLabel('Name of new column Placed at').fill('placed')
  await button('Import').click()
  await page.getByText('Imported 1,500 rows.').waitFor()
  await expect.poll(() => button('Import').isDisabled()).toBe(true)
  await button('Open table').click()
  await page.getByRole('grid').getByText('01234').first().waitFor()
  const types = `SELECT attname || ' ' || format_type(atttypid, NULL) AS is FROM pg_attribute
    WHERE attrelid = 'new_orders'::regclass AND attnum > 0 ORDER BY attnum`
  expect((await sql(types)).map((row) => row.is)).toEqual([
    ...['order_id integer', 'placed timestamp without time zone', 'total numeric', 'zip text'],
    'paid boolean',
  ])
})

test('an import that waits behind a statement can be cancelled, and never begins', async () => {
  const { page } = app
  await page.keyboard.press('Control+t')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.insertText('select pg_sleep(600)')
  await page.keyboard.press('Control+Enter')
  await page.keyboard.press('Control+k')
  await page.keyboard.type('import into')
  await page.keyboard.press('Enter')
  await choose('waits.csv', ['body', 'never'])
  await button('Import').click()
  await button('Cancel import').click()
  await page.getByText('Cancelled before it finished.').waitFor()
  await sql(
    `SELECT pg_cancel_backend(pid) FROM pg_stat_activity WHERE query = 'select pg_sleep(600)'`,
  )
  await page.keyboard.press('Escape')
  await page.getByText('canceling statement due to user request').first().waitFor()
  expect(await sql(`SELECT to_regclass('waits')`)).toEqual([{ to_regclass: null }])
})

test('a file goes into a table that is there, without the columns that the server fills', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'notes' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Import…' }).click()
  await page.getByRole('dialog', { name: 'Import into public.notes' }).waitFor()
  const first = '{"id": 7, "body": "05.06.2026", "day": "05.06.2026"}'
  await choose('notes.ndjson', [first, '{"body": null}'])
  await page.getByLabel('Target for body').getByText('body text').waitFor()
  await page.getByLabel('Target for id').getByText('— skip —').waitFor()
  await page.getByRole('cell', { name: '2026-06-05 · NULL' }).waitFor() // as it will be stored
  // On a busy page, a second click can come before the button is disabled.
  await button('Import').evaluate((element: HTMLElement) => {
    element.click()
    element.click()
  })
  await page.getByText('Imported 2 rows.').waitFor()
  await page.keyboard.press('Escape')
  expect(await sql('SELECT id, body, day::text FROM notes ORDER BY id')).toEqual([
    { id: 1, body: '05.06.2026', day: '2026-06-05' },
    { id: 2, body: null, day: null },
  ])
})

test('an import whose dialog is closed can still be cancelled, and tells that it failed', async () => {
  const { page } = app
  // Each thousand rows take a while, so that both imports outlast their dialog on any machine.
  await sql(`CREATE FUNCTION take_time() RETURNS trigger LANGUAGE plpgsql AS
    $$ BEGIN PERFORM pg_sleep(0.05); RETURN NULL; END $$;
    CREATE TRIGGER slow BEFORE INSERT ON notes EXECUTE FUNCTION take_time()`)
  const importNotes = async (lines: Iterable<string>) => {
    await page.getByRole('treeitem', { name: 'notes' }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Import…' }).click()
    await choose('notes.csv', lines)
    await button('Import').click()
    await page.getByText(/\d,\d+ inserted · \d+%/).waitFor()
    await page.keyboard.press('Escape')
  }
  await importNotes(orders(100_000))
  await button('Cancel import').click()
  await button('Cancel import').waitFor({ state: 'detached' })
  await importNotes(orders(100_000, 'too;2026-01-02;many;1;true;fields'))
  await page.getByText('Import of notes.csv failed at row 100,002. Nothing was imported.').waitFor()
  expect(await sql('SELECT count(*) FROM notes')).toEqual([{ count: '2' }])
  await button('Dismiss').click()
})

test('safe mode asks before a script of which not everything is shown', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'notes' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Import…' }).click()
  await choose('calls.sql', ['CALL clean_up();'])
  await page.getByText('Not checked: statement 1 calls a function of this database').waitFor()
  const inserts = Array.from({ length: 20 }, (_, n) => `INSERT INTO notes (body) VALUES ('${n}');`)
  await choose('notes.sql', [...inserts, 'DROP TABLE notes;'])
  await button('Import').click()
  await page.getByRole('dialog', { name: 'Run these statements?' }).waitFor()
  await page.keyboard.press('Escape')
  await button('Import').click()
  await page
    .getByRole('dialog', { name: 'Run these statements?' })
    .getByText('Run', { exact: true })
    .click()
  await page.getByText('Imported 21 statements.').waitFor()
  await page.getByRole('treeitem', { name: 'notes' }).waitFor({ state: 'detached' })
})
