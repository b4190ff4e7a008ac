// Two results side by side, and a result as a picture, as a user gets to them.
import { afterEach, expect, test } from 'vitest'
import type { RunningApplication } from './support/application'
import { openEngine } from './support/open-engine'

let app: RunningApplication
afterEach(() => app?.quit())

async function run(sql: string) {
  const { keyboard } = app.page
  await app.page.locator('.monaco-editor .view-lines').click()
  await keyboard.press('Control+a')
  await keyboard.insertText(sql)
  await keyboard.press('Control+Shift+Enter')
}

const hasFocus = (name: string) =>
  expect
    .poll(() =>
      app.page.evaluate(() => {
        const focused = document.activeElement
        return focused?.ariaLabel ?? focused?.textContent
      }),
    )
    .toBe(name)
const cells = () => app.page.getByRole('grid').getByRole('gridcell').allTextContents()

test.each(['PostgreSQL', 'MariaDB'] as const)(
  'a table and its changed copy on %s differ as the server says',
  async (engine) => {
    app = await openEngine(engine)
    const { page } = app
    await run(`CREATE TABLE a (id int PRIMARY KEY, price decimal(9,2), note varchar(20), doc text);
      INSERT INTO a SELECT n, n / 4, 'same', repeat('x', 99) FROM (${numbers(engine)}) numbers;
      CREATE TABLE b AS SELECT * FROM a;
      UPDATE b SET note = 'new', doc = concat(doc, 'y', repeat('x', 50000)) WHERE id % 100 = 0;
      DELETE FROM b WHERE id BETWEEN 11 AND 15;
      INSERT INTO b VALUES (5001, 1, 'added', ''), (5002, 2, 'added', '')`)
    await page.getByText('Result 6').waitFor()
    await run('SELECT count(*) FROM (SELECT * FROM a EXCEPT SELECT * FROM b) gone')
    await expect.poll(cells).toEqual(['25']) // 20 changed and 5 deleted

    await run('SELECT * FROM a')
    await page.getByText('1–50 of 2,000 rows').waitFor()
    await page.getByRole('button', { name: 'Compare with…' }).click()
    await page.getByRole('menuitem', { name: 'Compare with another result…' }).click()
    await hasFocus('Result tab…') // for side B, which is still empty
    await page.keyboard.press('Tab')
    await page.keyboard.press('Enter')
    await hasFocus('Query for side B')
    await page.keyboard.insertText('SELECT id, note, price, doc FROM b')
    await page.keyboard.press('Control+Enter')
    const count = (noun: string) => page.getByRole('button', { name: new RegExp(`\\d ${noun}`) })
    await expect.poll(() => count('changed').textContent()).toBe('~ 20 changed')
    await expect.poll(() => count('removed').textContent()).toBe('− 5 removed')
    await expect.poll(() => count('added').textContent()).toBe('+ 2 added')
    await page.getByRole('button', { name: 'Key: id' }).waitFor()

    // Drawn whole, long texts would halt the window.
    const drawn = await page.getByRole('grid', { name: 'Differences' }).innerText()
    expect(drawn.length).toBeLessThan(50_000)
    expect(drawn).toContain('…xxxxxxxxxyxxx') // and not the beginning, which is the same
    await hasFocus('Differences')
    await page.keyboard.press('End')
    await page.getByRole('region', { name: 'Row detail' }).getByText('id = 5002').waitFor()

    await page.getByRole('tab', { name: 'query-1.sql' }).click() // and nothing of the comparison is in the way
    await page.getByText('1–50 of 2,000 rows').waitFor()
  },
)

test('a result becomes a chart, and another run begins anew', async () => {
  app = await openEngine('PostgreSQL')
  const { page } = app
  await run(`SELECT 'day ' || n AS day, n AS total, n * n AS squares FROM generate_series(1, 9) n`)
  await page.getByRole('tab', { name: 'Chart' }).click()
  const chart = page.getByRole('img', { name: 'Chart' })
  await chart.getByText('day 9').waitFor()
  await expect.poll(() => chart.locator('rect').count()).toBe(10) // nine bars, and the mark of the legend
  await page.getByRole('button', { name: 'squares' }).click()
  await expect.poll(() => chart.locator('rect').count()).toBe(20)
  await run('SELECT generate_series(1, 365) AS day')
  await page.getByText('Only the first 200 of 365 rows are drawn').waitFor()
  await run(`SELECT 'NaN'::float8 AS n, 'Infinity'::float8 AS m`)
  await chart.getByText('0.75').waitFor()
  await expect.poll(() => chart.locator('rect').count()).toBe(1)
  await run('SELECT missing')
  await page.getByRole('region', { name: 'Outcome' }).getByText('does not exist').waitFor()
  await run('SELECT 1 AS n')
  await chart.waitFor()
})

function numbers(engine: 'PostgreSQL' | 'MariaDB'): string {
  return engine === 'PostgreSQL'
    ? 'SELECT generate_series(1, 2000) AS n'
    : 'SELECT seq AS n FROM seq_1_to_2000'
}
