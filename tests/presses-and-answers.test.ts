// An answer from far away arrives while the hand is on its way: the press does not hit what it was not meant for. And
// the presses of an ordinary day all count at once.

import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Locator } from 'playwright-core'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { pressAsItMoves } from './support/press-as-it-moves'
import { startRelay } from './support/relay'
import { createPostgresDatabase, holdStatements, runOnPostgres, servers } from './support/servers'

const TABLES = ['b1', 'b2', 'b3', 'b4', 'b5', 'b6', 'b7', 'b8']

let app: RunningApplication
let database: string
const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)
const logged = async () => (await onServer('SELECT n FROM log ORDER BY n')).map(({ n }) => n)

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  const tables = TABLES.map((name) => `CREATE TABLE ${name} (id int PRIMARY KEY);`)
  await onServer(`${tables.join('')} CREATE TABLE log (n int);
    CREATE FUNCTION total() RETURNS int LANGUAGE sql AS 'SELECT 1'`)
  const { host, port } = servers.postgres18
  const far = await startRelay({ host, port }, 0, { delayMs: 150 })
  app = await startApplication()
  await connectInWindow(app.page, database, { host: '127.0.0.1', port: far.port })
  await table('b1').waitFor()
})
afterAll(() => app.quit())

const table = (name: string) => app.page.getByRole('treeitem', { name, exact: true })
const bar = () => app.page.getByRole('toolbar', { name: 'Editor' })
const run = () => bar().getByRole('button', { name: /^Run (?!options)/ })

async function write(sql: string) {
  const { page } = app
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(sql)
}

/** With a pointer that travels there, and without waiting for anything. */
async function press(control: Locator, { clicks = 1 } = {}) {
  const { x, y, width, height } = (await control.boundingBox())!
  const { mouse } = app.page
  await mouse.move(x + width / 2, y + height / 2, { steps: 4 })
  for (let clickCount = 1; clickCount <= clicks; clickCount++) {
    await mouse.down({ clickCount })
    await mouse.up({ clickCount })
  }
}

test('a second run is refused in words, and neither "Cancel" nor a double click runs anything', async () => {
  const { page } = app
  await write('INSERT INTO log VALUES (1);\nINSERT INTO log VALUES (2)')
  await page.keyboard.press('Control+Home')
  await page.keyboard.press('Control+Enter')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Control+Enter')
  await page.getByText('Not run: INSERT … is still running').waitFor()
  await expect.poll(logged).toEqual([1])

  const held = await holdStatements('postgres18', database)
  await write(`INSERT INTO log SELECT 3 FROM (SELECT ${held.wait}) _`)
  await expect.poll(() => run().isEnabled()).toBe(true)
  await press(run(), { clicks: 2 })
  const cancel = bar().getByRole('button', { name: 'Cancel' })
  const { x, y } = (await cancel.boundingBox())!
  await held.release()
  await cancel.waitFor({ state: 'detached' })
  await page.mouse.click(x + 10, y + 10) // too late
  await page.waitForTimeout(2_500) // for what must not happen
  expect(await logged()).toEqual([1, 3])
})

test('a question does not take what was typed on for its answer', async () => {
  const { page } = app
  const cancel = page.getByRole('dialog').getByRole('button', { name: 'Cancel' })
  await write('DELETE FROM log')
  await page.keyboard.press('Control+Enter')
  await page.keyboard.type('WHERE n = 1 ', { delay: 50 })
  await cancel.and(page.locator('[aria-disabled]:focus')).waitFor()
  await cancel.and(page.locator(':not([aria-disabled])')).waitFor()
  await page.keyboard.press('Enter')
  await cancel.waitFor({ state: 'detached' })
  expect(await logged()).toEqual([1, 3])
})

test('a table that comes up under the hand is not opened, and a moment later it is', async () => {
  await onServer('CREATE TABLE a1 (id int PRIMARY KEY)')
  const late = pressAsItMoves(table('b1'))
  await app.page.getByRole('button', { name: 'Reload schema and current table' }).click()
  expect(await late).toEqual({ name: 'a1', isTaken: false, isDimmed: true })
  await expect.poll(() => table('a1').getAttribute('aria-disabled')).toBeNull()
  await press(table('a1'))
  await app.page.getByRole('grid', { name: 'a1 rows' }).waitFor()
})

test('what an own key brings back under the resting pointer can be pressed at once', async () => {
  const { page } = app
  await onServer('CREATE TABLE a0 (id int PRIMARY KEY, cents int); INSERT INTO a0 VALUES (1, 100)')
  await page.getByRole('button', { name: 'Reload schema and current table' }).click()
  await press(table('a0'))
  await page.getByRole('button', { name: 'Click to allow edits.' }).click()
  const commit = page.getByRole('button', { name: 'Commit 1 change' })
  let place: { x: number; y: number } | null = null
  const edit = async (before: number, after: number) => {
    await page.getByRole('gridcell', { name: String(before) }).click()
    if (place) await page.mouse.move(place.x + 8, place.y + 8)
    await page.keyboard.type(String(after))
    await page.keyboard.press('Enter')
    await commit.waitFor()
  }
  const cents = async () => (await onServer('SELECT cents FROM a0'))[0]!.cents
  await edit(100, 101)
  place = await commit.boundingBox()
  await press(commit)
  await expect.poll(cents).toBe(101)
  await commit.waitFor({ state: 'detached' })
  await edit(101, 102)
  await page.mouse.down()
  await page.mouse.up()
  await expect.poll(cents).toBe(102)
})

test('a double click on a function opens its definition once', async () => {
  const { page } = app
  await press(page.getByRole('treeitem', { name: 'Functions' }))
  await press(page.getByRole('treeitem', { name: 'total' }), { clicks: 2 })
  const opened = page.getByRole('tab', { name: 'total.sql' })
  await opened.waitFor()
  await page.waitForTimeout(1_000) // for what must not happen
  expect(await opened.count()).toBe(1)
})

test('fifty presses of an ordinary day count at once', async () => {
  const { page } = app
  const search = page.getByRole('searchbox', { name: 'Search tables' })
  const isOpen = (name: string) => page.getByRole('tab', { name, selected: true }).first().waitFor()
  for (const name of [...TABLES, ...TABLES.toReversed()]) {
    await press(table(name)) // while the one before is still being read
    await isOpen(name)
  }
  for (const name of TABLES) {
    await search.fill(name)
    await press(table(name))
    await isOpen(name)
  }
  await search.fill('')
  const folder = page.getByRole('treeitem', { name: 'Extensions' })
  for (const isExpanded of [true, false, true, false, true, false]) {
    await press(folder)
    await expect.poll(() => folder.getAttribute('aria-expanded')).toBe(String(isExpanded))
  }
  await page.getByRole('grid', { name: 'b8 rows' }).waitFor() // a run would wait behind all the tables
  await press(page.getByRole('tab', { name: /query-1/ }))
  await onServer('TRUNCATE log')
  await write('INSERT INTO log VALUES (4)')
  await expect.poll(() => run().isEnabled()).toBe(true)
  for (let runs = 1; runs <= 10; runs++) {
    await press(run())
    await expect.poll(logged).toHaveLength(runs)
    await expect.poll(() => run().isEnabled()).toBe(true)
  }
})
