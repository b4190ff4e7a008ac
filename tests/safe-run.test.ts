// A change is tried, looked at and decided, while a second client watches.

import pg from 'pg'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

const FILLERS = Array.from({ length: 60 }, (_, n) => `filler_${n}`)

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE products (id int PRIMARY KEY, name text, price int NOT NULL, contact text);
     CREATE TABLE wide (id int PRIMARY KEY, ${FILLERS.map((name) => `${name} text DEFAULT '${name}'`).join()}, last text);
     INSERT INTO wide (id, last) SELECT n, E'padded\\n ' FROM generate_series(1, 500) n;
     INSERT INTO products VALUES
       (1, 'Tent', 300, 'ada@x.org'), (2, 'Stove', 60, 'bob@x.org'), (3, 'Lamp', 40, 'eve@x.org')`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
})
afterAll(() => app.quit())

/** What everybody else sees. */
async function prices() {
  const rows = await runOnPostgres('postgres18', database, 'SELECT price FROM products ORDER BY id')
  return rows.map(({ price }) => price)
}

const review = () => app.page.getByRole('region', { name: 'Safe Run review' })
const button = (name: string) => review().getByRole('button', { name, exact: true })

async function tryOut(sql: string) {
  const { page } = app
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(sql)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+Alt+Enter')
}

test('an INSERT that overwrites a row shows what was there', async () => {
  await tryOut(
    `INSERT INTO products VALUES (1, 'Tent', 250), (9, 'Rope', 9)
     ON CONFLICT (id) DO UPDATE SET price = excluded.price`,
  )
  await app.page.getByRole('dialog').getByRole('button', { name: 'Run', exact: true }).click()
  await review().getByText('rows will be inserted or updated').waitFor()
  const rows = review().getByRole('table').getByRole('row')
  await expect
    .poll(() => rows.allTextContents())
    .toEqual([
      expect.anything(),
      expect.stringContaining('Tent300 → 250'),
      expect.stringContaining('+9Rope9'),
    ])
  await app.page.keyboard.press('Enter') // the safe answer has the focus
  await review().getByText('Rolled back. Nothing was saved.').waitFor()
  await button('Close').click()
  await review().waitFor({ state: 'detached' })
})

test('a change is seen before it is saved, and saved only when the user says so', async () => {
  const { page } = app
  const update = `UPDATE products SET price = price / 2 WHERE id < 3`
  await tryOut(update)
  await review().getByText('rows will be updated').waitFor()
  const rows = review().getByRole('table').getByRole('row')
  await expect
    .poll(() => rows.allTextContents())
    .toEqual([
      expect.anything(),
      expect.stringContaining('Tent300 → 150'),
      expect.stringContaining('Stove60 → 30'),
    ])
  expect(await prices()).toEqual([300, 60, 40])

  await page.keyboard.press('Enter') // the safe answer has the focus
  await review().getByText('Rolled back. Nothing was saved.').waitFor()
  expect(await prices()).toEqual([300, 60, 40])

  await tryOut(update)
  expect(await prices()).toEqual([300, 60, 40])
  await button('Commit 2 rows').waitFor()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+Enter')
  await review().getByText('A Safe Run is waiting for Commit or Roll back.').waitFor()
  await page.getByRole('treeitem', { name: 'wide' }).click()
  await page.getByRole('heading', { name: 'A Safe Run waits' }).waitFor()
  await page.keyboard.press('Control+t')
  await review().waitFor({ state: 'detached' })
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.insertText('SELECT 1')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: 'Show the Safe Run' }).click() // which holds this statement back
  await button('Commit 2 rows').click()
  await review().getByText('Committed 2 rows.').waitFor()
  expect(await prices()).toEqual([150, 30, 40])

  // Nothing else has the old values any more.
  await review().getByText('60', { exact: true }).click({ button: 'right' })
  await page.getByText('Copy old value').click()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+v')
  await expect.poll(() => page.locator('.view-line').first().innerText()).toBe('60')
  await button('Close').click()
  await review().waitFor({ state: 'detached' })
})

test('a plan and a Safe Run ask for the values of variables, and then nothing else runs', async () => {
  const { page } = app
  const before = await prices()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('UPDATE products SET price = :wanted WHERE id = 1')
  await page.getByRole('button', { name: 'Run options' }).click()
  await page.getByRole('menuitem', { name: 'Explain Analyze…' }).click()
  await page.getByLabel(':wanted', { exact: true }).fill('7')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Query plan' }).getByText('rows planned').first().waitFor()
  await page.keyboard.press('Escape')

  await tryOut('UPDATE products SET price = :other WHERE id = 1')
  for (const value of ['8', '9']) {
    await page.getByLabel(':other', { exact: true }).fill(value)
    await page.keyboard.press('Enter')
    await review().getByText(`→ ${value}`).waitFor()
    expect(await prices()).toEqual(before)
    await button('Roll back').click()
    await button('Close').click()
  }
})

test('a review that comes while one types leaves the keys to the editor', async () => {
  const { page } = app
  const before = await prices()
  const other = new pg.Client({ ...servers.postgres18, database })
  await other.connect()
  await other.query('BEGIN; LOCK TABLE products')
  await tryOut('UPDATE products SET price = 0 WHERE id > 0')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.type(' -- for')
  await other.end()
  await button('Roll back').waitFor()
  await page.keyboard.type('\nfree')
  await expect
    .poll(() => page.locator('.monaco-editor .view-lines').innerText()) // it draws a moment later
    .toMatch(/--\sfor\sfree$/)
  await button('Roll back').click()
  await button('Close').click()
  expect(await prices()).toEqual(before)
})

test('a script stops at its third statement, and the first two are kept', async () => {
  await app.page.getByRole('tab', { name: 'History' }).click()
  const price = (value: string, id: number) =>
    `UPDATE products SET price = ${value} WHERE id = ${id}`
  await tryOut([price('1', 1), price('2', 2), price('NULL', 3), price('4', 1)].join(';\n'))
  await review().getByText('Failed at statement 3').waitFor()
  await expect.poll(() => review().innerText()).toContain('violates not-null constraint')
  const statements = review().getByRole('list', { name: 'Statements' }).getByRole('button')
  await statements.nth(1).click()
  const changed = review().getByRole('table', { name: 'Rows changed by statement 2' })
  await expect.poll(() => changed.textContent()).toContain('30 → 2')

  expect(await prices()).toEqual([150, 30, 40])
  await button('Commit only 2 statements · 2 rows').click()
  await review().getByText('Committed 2 statements, 2 rows.').waitFor()
  expect(await prices()).toEqual([1, 2, 40])
  await app.page.getByRole('complementary').getByText(price('2', 2)).waitFor()
})

test('the keyboard stays on Undo, so that a second press undoes another statement', async () => {
  const { page } = app
  const script = Array.from({ length: 19 }, () => 'UPDATE products SET price = 7 WHERE id = 1')
  await tryOut([...script, 'UPDATE products SET price = NULL WHERE id = 1'].join(';'))
  const list = review().getByRole('list', { name: 'Statements' })
  await review().getByText('Failed at statement 20').waitFor()
  await expect.poll(() => list.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0)
  await page.keyboard.press('Shift+Tab')
  for (const left of [18, 17]) {
    await page.keyboard.press('Enter')
    await button(`Commit only ${left} statements · ${left} rows`).waitFor()
    await button('Undo last statement').and(page.locator(':focus')).waitFor()
  }
  await button('Roll back all').click()
  await button('Close').click()
})

test('a change of blanks in the last of many columns is seen at once, and all else by scrolling', async () => {
  await tryOut(`UPDATE wide SET last = btrim(last, E'\\n ') WHERE id > 0`)
  const table = review().getByRole('table')
  const cellsOf = (row: number) => table.locator(`[aria-rowindex="${row + 1}"]`).getByRole('cell')
  await expect.poll(() => cellsOf(1).nth(2).innerText()).toBe('padded↵  → padded')
  await table.evaluate((area) => area.scrollTo(area.scrollWidth, area.scrollHeight))
  await cellsOf(500).getByText('filler_59').waitFor()
  const header = await table.getByRole('columnheader', { name: 'filler_59' }).boundingBox()
  const cell = await cellsOf(500).filter({ hasText: 'filler_59' }).boundingBox()
  expect(cell?.x).toBe(header?.x)
  await button('Roll back').click()
  await button('Close').click()
})

test('what an audience may not see is masked in the review too', async () => {
  await app.page.keyboard.press('Control+Shift+m')
  await tryOut(`UPDATE products SET name = contact, contact = 'new@y.org' WHERE id > 1`)
  const changed = review().getByRole('table')
  await changed.getByText('n•••@y.org').first().waitFor()
  expect(await changed.innerHTML()).not.toMatch(/(bob|eve|new)@/)
  await button('Roll back').click()
  await button('Close').click()

  await runOnPostgres(
    'postgres18',
    database,
    `CREATE FUNCTION number_of(text) RETURNS int LANGUAGE plpgsql AS $$
       BEGIN RETURN $1::int; EXCEPTION WHEN OTHERS THEN RAISE NOTICE '%', SQLERRM; RETURN NULL; END $$`,
  )
  const failing = 'UPDATE products SET price = number_of(contact) WHERE id = 1'
  await tryOut(`UPDATE products SET price = 1 WHERE id = 1; ${failing}`)
  await review().getByText('Notice: invalid input syntax for type integer: "***"').waitFor()
  expect(await review().innerHTML()).not.toContain('ada@')
})
