// Reading, searching and copying the rows of a result, with the mouse and the keyboard.

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

/**
 * The cell in row i and column cN holds i * 1000 + N, so its text tells its place: 40101 is row
 * 40, column c101.
 */
const wide = Array.from({ length: 200 }, (_, index) => `i * 1000 + ${index} AS c${index}`)
/**
 * One window serves all tests of this file, so a test has to undo whatever would disturb the next,
 * such as masking or another open tab.
 */
let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  // Row i has the total i * 1.5, and the status “paid” if i is even, NULL if it is odd. Row 2
  // therefore reads 2, paid, 3.0. The 120 rows fill more than two pages of 50.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE orders (id int PRIMARY KEY, status text, total numeric);
     INSERT INTO orders SELECT i, CASE WHEN i % 2 = 0 THEN 'paid' END, i * 1.5
     FROM generate_series(1, 120) i;
     CREATE TABLE wide AS SELECT ${wide.join(', ')} FROM generate_series(1, 50) i`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await page.locator('.monaco-editor .view-lines').click()
})
afterAll(() => app.quit())

const grid = () => app.page.getByRole('grid', { name: 'Query results' })
const cell = (text: string) => grid().getByRole('gridcell', { name: text, exact: true })
const press = async (...keys: string[]) => {
  for (const key of keys) await app.page.keyboard.press(key)
}

/** What another program would get, a moment after the keys: the page itself may not read the clipboard. */
async function copied(): Promise<string> {
  await press('Control+c')
  return pasted()
}
const copiedRows = async () => (await copied()).split('\n')

/**
 * Pastes into a textarea made for the purpose, reads it and removes it. The focus then returns to
 * the grid, or the next keys of a test would go nowhere.
 */
async function pasted(): Promise<string> {
  const field = await app.page.evaluateHandle(() => {
    const field = document.body.appendChild(document.createElement('textarea'))
    field.focus()
    return field
  })
  await press('Control+v')
  const text = await field.evaluate(({ value }) => value)
  await field.evaluate((field) => field.remove())
  await grid().focus()
  return text
}

/**
 * Replaces the content of the editor and runs it, without waiting for the result. The caller has
 * to wait for a cell or text that the earlier result didn't have.
 */
async function run(sql: string) {
  await app.page.locator('.monaco-editor .view-lines').click()
  await press('Control+a', 'Delete')
  // Enters the statement with a single input event instead of one key press after another.
  await app.page.keyboard.insertText(sql)
  await press('Control+Shift+Enter')
}

const orders = 'SELECT * FROM orders ORDER BY id'
// Starts every test from the first page of orders in its plain order, with no block selected.
beforeEach(async () => {
  // The rows of the test before look the same, and would be replaced under the first click.
  await run('SELECT 0 AS nothing')
  await grid().getByRole('columnheader', { name: 'nothing' }).waitFor()
  await run(orders)
  await cell('1.5').waitFor()
})

test('a block is selected with Shift, copied, and summed up in the footer', async () => {
  // The block grows to the status on the left and two rows down: rows 2 to 4. Their totals 3.0,
  // 4.5 and 6.0 add up to 13.5, an average of 4.5. Cells are joined by tabs and rows by line
  // breaks, and NULL is copied as a word.
  await cell('3.0').click()
  await press('Shift+ArrowLeft', 'Shift+ArrowDown', 'Shift+ArrowDown')
  await expect.poll(copied).toBe('paid\t3.0\nNULL\t4.5\npaid\t6.0')
  await app.page.getByText('total: count 3 · sum 13.5 · avg 4.5').waitFor()

  await press('ArrowRight') // from the first cell, which drops the block
  await expect.poll(copied).toBe('3.0')
  // Control+End goes to the last cell of the page, and Tab wraps from there to the first, which
  // holds 1.
  await press('Control+End', 'Tab')
  await expect.poll(copied).toBe('1')
  // After two presses of Escape, End no longer moves to the last column: what is copied is still
  // 1.
  await press('Escape', 'Escape', 'End')
  await expect.poll(copied).toBe('1')
})

test('whoever copies a whole page reads so, and takes all rows with one press', async () => {
  const { page } = app
  await run('SELECT i AS n FROM generate_series(1, 52) i ORDER BY 1')
  await cell('3').click()
  await press('Control+a')
  // A page holds 50 rows, and the numbers 1 to 50 add up to 50 * 51 / 2 = 1,275.
  await page.getByText(/^50 of 52 · .*sum 1,275/).waitFor()
  await expect.poll(copiedRows).toHaveLength(50)
  await page.getByRole('button', { name: 'Copy all 52' }).click()
  await page.getByText('All 52 loaded rows copied').waitFor()
  await expect.poll(async () => (await pasted()).split('\n')).toHaveLength(52)
  // Nine rows fit on one page, so nothing is left out and no hint about copied rows may appear.
  await run('SELECT i AS n FROM generate_series(1, 9) i')
  await cell('3').click()
  await press('Control+a')
  await expect.poll(copiedRows).toHaveLength(9)
  expect(await page.getByText(/rows copied/).count()).toBe(0)
})

test('whoever copies the page of a table is led to the export, also from another tab', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'orders' }).click()
  await page.getByRole('gridcell', { name: '4.5', exact: true }).click()
  await press('Control+a', 'Control+c')
  await page.getByRole('tab', { name: 'orders' }).dblclick() // so that it stays beside the next one
  await page.getByRole('treeitem', { name: 'wide' }).click()
  await page.getByRole('gridcell', { name: '1000', exact: true }).waitFor()
  // Pressed while “wide” is in front. The export must still be that of “orders”, where the rows
  // were copied, so its tab comes forward again.
  await page.getByRole('status').getByRole('button', { name: 'Export…' }).click()
  await page.getByRole('tab', { name: 'Whole table', selected: true }).waitFor()
  await press('Escape')
  await page.getByRole('tab', { name: 'orders', selected: true }).waitFor()
  // Back to the query tab, since run() needs its editor in sight.
  await page.getByRole('tab', { name: /query-1/ }).click()
})

test('rows are sorted over all pages, and ticked ones copied in the order shown', async () => {
  const total = grid().getByRole('columnheader', { name: 'total' })
  // The second click turns the order to descending, so 120 * 1.5 = 180.0 comes first.
  await total.click()
  await total.click()
  await cell('180.0').waitFor()
  await app.page.getByRole('button', { name: 'Next page' }).click()
  // In descending order row 51 is the order 120 - 50 = 70 and row 52 is 69. Row 52 is ticked
  // first, yet row 51 has to be copied first.
  await grid().getByRole('button', { name: 'Select row 52', exact: true }).click()
  await grid().getByRole('button', { name: 'Select row 51', exact: true }).click()
  await expect.poll(copied).toBe('70\tpaid\t105.0\n69\tNULL\t103.5')
  await app.page.getByText('51–100 of 120 rows').waitFor()
})

test('a text is found by what is shown, and the grid has the keys back afterwards', async () => {
  await cell('1.5').click()
  await press('Control+f')
  await app.page.keyboard.type('3.0')
  // Of the 50 totals on the page 3.0, 33.0 and 63.0 contain the text. Enter moves from the first
  // to the second, and after Escape that cell is the one copied.
  await app.page.getByText('1/3').waitFor()
  await press('Enter', 'Escape')
  await expect.poll(copied).toBe('33.0')
})

test('of a large result only the part in sight is in the page', async () => {
  await run('SELECT * FROM wide')
  await cell('1000').click()
  // The 50 rows of 200 columns would make 10,000 cells.
  expect(await grid().getByRole('gridcell').count()).toBeLessThan(1_500)
  await press('Control+End')
  await cell('50199').waitFor()
  await expect.poll(copied).toBe('50199')
  expect(await grid().getByRole('gridcell').count()).toBeLessThan(1_500)
  await press('Control+f')
  await app.page.keyboard.type('25100') // is shown though Enter hasn't selected it
  await cell('25100').waitFor()
  await press('Escape')
})

test('a leap shows the rows that belong there, and the place is kept', async () => {
  await run('SELECT * FROM wide')
  await cell('1000').waitFor()
  // Jumps far in both directions at once, without passing the rows and columns in between.
  await grid().evaluate((area) => area.scrollTo({ top: 700, left: 12_000 }))
  await cell('40101').click()
  await expect.poll(copied).toBe('40101')
  // Ticking copies the row from its first column, although that is scrolled out of sight here.
  await grid().getByRole('button', { name: 'Select row 40', exact: true }).click()
  await expect.poll(copied).toMatch(/^40000\t40001\t/)

  // Switching to the messages and back must keep the scroll position, or 40101 wouldn't be in the
  // page.
  const views = app.page.getByRole('tablist', { name: 'Result view' })
  await views.getByRole('tab', { name: 'Message' }).click()
  await views.getByRole('tab', { name: 'Data' }).click()
  await cell('40101').waitFor()
})

test('blanks and line breaks can be seen, and a huge value opens by its beginning', async () => {
  const { page } = app
  // The doubled backslash leaves \n for PostgreSQL, which turns it into a line break inside an E''
  // string.
  await run(`SELECT E'  a  b\\nc' AS spaced, repeat('x', 3000000) AS huge`)
  // The accessible name has its blanks collapsed, so “a b” finds the cell. Its innerText then
  // shows the real blanks and a sign for the line break.
  const spaced = grid().getByRole('gridcell', { name: 'a b' })
  await expect.poll(() => spaced.innerText()).toBe('  a  b↵c')
  await spaced.click()
  await press('ArrowRight', 'Space')
  const value = page.getByRole('dialog', { name: 'Value of huge' })
  await value.getByText('3,000,000 chars').waitFor()
  // The dialog starts with 50,000 of the 3,000,000 characters, which leaves 2,950,000. This press
  // adds another 150,000, which leaves 2,800,000.
  await value.getByRole('button', { name: '2,950,000 more chars' }).click()
  await value.getByRole('button', { name: '2,800,000 more chars' }).waitFor()

  // When the user clicks from the value into the editor, the focus stays there.
  await page.locator('.monaco-editor .view-lines').click()
  await value.waitFor({ state: 'detached' })
  // Gives a focus change that follows the closing one more frame to happen. If it took the focus
  // back from the editor, the typing below would miss it.
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await page.keyboard.type(' -- typed')
  await page.locator('.monaco-editor .view-lines').getByText('-- typed').waitFor()
})

test('an open value does not outlast the masking of its column', async () => {
  const { page } = app
  await run(`SELECT 'maren@example.org' AS email`)
  await cell('maren@example.org').click()
  await press('Space')
  await page.getByRole('dialog', { name: 'Value of email' }).waitFor()
  await press('Control+Shift+M')
  // The text may be left neither in the grid nor in the open dialog, so every occurrence in the
  // page is counted.
  await expect.poll(() => page.getByText('maren@example.org', { exact: true }).count()).toBe(0)
  // Turns the masking off again, for the tests that follow in the same window as well.
  await press('Control+Shift+M')
  await cell('maren@example.org').waitFor()
})

test('of a long script the tab of the shown result is in sight, and that of its error', async () => {
  const { page } = app
  // Forty statements that succeed and a last one that fails, so the error belongs to statement 41.
  const script = Array.from({ length: 40 }, (_, index) => `SELECT ${index + 1};`)
  await run(`${script.join(' ')} SELECT nope`)
  const selected = page
    .getByRole('tablist', { name: 'Statement results' })
    .getByRole('tab', { selected: true })
  // Asks what is drawn at the centre of the tab. It gives the text of the tab if that point
  // belongs to it, and false if the tab is scrolled away or covered.
  const inSight = () =>
    selected.evaluate((tab) => {
      const { left, top, width, height } = tab.getBoundingClientRect()
      return (
        tab.contains(document.elementFromPoint(left + width / 2, top + height / 2)) &&
        tab.textContent
      )
    })
  await expect.poll(inSight).toBe('Error statement 41')
  await selected.click()
  // From the last tab the key wraps to the first, which lies at the far end of the strip and has
  // to be scrolled into sight.
  await press('Alt+ArrowRight')
  await expect.poll(inSight).toBe('Result 1 SELECT 1')
  await cell('1').waitFor()
})

test('of thousands of notices only those in sight are drawn, and the last says how many came', async () => {
  const { page } = app
  await run(`DO $$ BEGIN FOR i IN 1..20000 LOOP RAISE NOTICE 'n %', i; END LOOP; END $$`)
  // A DO block asks for confirmation before it runs, whereas the SELECT statements of this file
  // run at once.
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  await page.getByText('Query executed successfully').waitFor()
  await page.getByRole('tab', { name: 'Message', exact: true }).click()
  const notices = page.getByText(/^NOTICE 00000: n/)
  // The mouse must be over the list, because the wheel scrolls whatever lies under the pointer.
  await notices.first().hover()
  expect(await notices.count()).toBeLessThan(500)
  const last = page.getByText('19,000 more notices were not shown')
  // The last line is in the page only when it is in sight, so every poll scrolls further before it
  // counts. Of the 20,000 notices 1,000 were kept, hence 19,000 not shown.
  await expect.poll(async () => (await page.mouse.wheel(0, 50_000), last.count())).toBe(1)

  // A notice sent before the error must still be listed along with it.
  await run(`DO $$ BEGIN RAISE NOTICE 'just before'; RAISE 'stop'; END $$`)
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  await page.getByText(/^stop\s+CONTEXT: PL/).waitFor()
  await page.getByText('NOTICE 00000: just before').waitFor()
})
