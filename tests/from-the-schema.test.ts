// What Ketrel makes of a schema: the way from an old one to a new one, code for a program, and rows to try
// things out with.

import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import type { RunningApplication } from './support/application'
import { openEngine } from './support/open-engine'

declare const ketrel: KetrelApi

let app: RunningApplication

beforeAll(async () => {
  app = await openEngine('PostgreSQL')
  await run(app, 'CREATE TABLE customers (id int PRIMARY KEY, name text, born date)')
  await refresh(app, 'customers')
})
afterAll(() => app.quit())

const run = ({ page }: RunningApplication, sql: string) =>
  page.evaluate(async (sql) => (await ketrel.query.run(sql)).rows, sql)

const table = ({ page }: RunningApplication, name: string) =>
  page.getByRole('treeitem', { name, exact: true })

/** Reads the schema again. In a table's tab, the same key would only read its rows again. */
async function refresh(app: RunningApplication, expected: string) {
  await app.page.getByRole('tab', { name: /^query-1/ }).click()
  await app.page.keyboard.press('Control+r')
  await table(app, expected).waitFor()
}

async function choose(command: string) {
  await app.page.keyboard.press('Control+k')
  await app.page.keyboard.type(command)
  await app.page.keyboard.press('Enter')
}

test('a snapshot is compared with the schema of today, and the script leads from one to the other', async () => {
  const { page } = app
  await choose('schema diff')
  const dialog = page.getByRole('dialog', { name: 'Schema diff' })
  await dialog.getByLabel('Snapshot name').fill('first day')
  await page.keyboard.press('Enter')
  await dialog.getByRole('listitem').getByText('first day').waitFor()
  await page.keyboard.press('Escape')
  await run(app, 'ALTER TABLE customers DROP COLUMN born')
  await run(app, 'CREATE TABLE orders (id int PRIMARY KEY, "order-no" text)')

  await choose('schema diff')
  await dialog.getByLabel('To (new)').click()
  await page.getByRole('option', { name: /^Live/ }).click()
  await dialog.getByLabel('From (old)').click()
  await page.getByRole('option', { name: /^first day/ }).click()
  await dialog.getByText('+1 table · 1 altered').waitFor()
  await dialog.getByText('DROP COLUMN born;').waitFor()

  await dialog.getByRole('listitem').hover()
  await dialog.getByRole('button', { name: 'Delete snapshot' }).click()
  const question = page.getByRole('dialog', { name: 'Delete snapshot?' })
  await question.getByText('first day').waitFor()
  await question.getByRole('button', { name: 'Delete snapshot' }).click()
  // Without a snapshot, the live schema is on both sides. The script has the same words in a comment.
  await dialog.getByText('no changes in tables and columns', { exact: true }).first().waitFor()
  await dialog.getByText(/Not compared: keys, indexes/).waitFor()
  await page.keyboard.press('Escape')

  const id = await page.evaluate(async () => {
    const schema = await ketrel.conn.introspect()
    const source = { connectionId: null, connectionName: 'x', name: 'second day' }
    return (await ketrel.schemaSnapshots.save({ ...source, schema })).id
  })
  await choose('schema diff')
  await dialog.getByRole('listitem').getByText('second day').waitFor()
  await page.evaluate((id) => ketrel.schemaSnapshots.delete(id), id) // as fifty newer ones would
  await dialog.getByLabel('To (new)').click()
  await page.getByRole('option', { name: /^second day/ }).click()
  await dialog.getByText('second day could not be read.').waitFor()
  await page.keyboard.press('Escape')
})

test('the table in view becomes code', async () => {
  const { page } = app
  await table(app, 'orders').click()
  await choose('generate code')
  const dialog = page.getByRole('dialog', { name: 'Generate code' })
  await dialog.getByText('export interface Orders').waitFor()
  await dialog.getByLabel('Target').click()
  await page.getByRole('option', { name: 'Zod schemas' }).click()
  await dialog.getByText('"order-no": z.string().nullable()').waitFor()
  await page.keyboard.press('Escape')
})

test('mock rows go in on PostgreSQL', () => fillTable(app, 'serial PRIMARY KEY'))

test.each([
  ['MariaDB', 'int AUTO_INCREMENT PRIMARY KEY'],
  ['SQLite', 'INTEGER PRIMARY KEY'],
] as const)('mock rows go in on %s', async (engine, key) => {
  const other = await openEngine(engine)
  await fillTable(other, key)
  await other.quit()
})

async function fillTable(app: RunningApplication, key: string) {
  const { page } = app
  await run(
    app,
    `CREATE TABLE people (id ${key}, email varchar(40), paid boolean, seen timestamp NULL)`,
  )
  await refresh(app, 'people')
  await table(app, 'people').click()
  await page.getByRole('button', { name: /Click to allow edits/ }).click()
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Generate mock rows…' }).click()
  const dialog = page.getByRole('dialog', { name: 'Generate mock rows' })
  await dialog.locator('input:focus').waitFor()
  await page.keyboard.type('5000') // in place of the proposed number
  await dialog.getByRole('button', { name: 'Generate 5000 rows' }).click()
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('grid').getByText('@example.com').first().waitFor()
  const [[count] = []] = await run(
    app,
    'SELECT count(DISTINCT email) FROM people WHERE seen IS NOT NULL',
  )
  expect(Number(count)).toBe(5_000)
}
