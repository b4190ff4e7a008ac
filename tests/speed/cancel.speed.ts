// A statement that would not end by itself shows its time, and is stopped with one key.
import { test } from 'vitest'
import { holdTo, sample, timeUntilShown } from '../support/measure'
import { openEngine } from '../support/open-engine'

test.each([
  ['PostgreSQL', 'select count(*) from (select generate_series(1, 1e12)) numbers'],
  ['MariaDB', 'select sum(seq % 7) from seq_1_to_100000000000'],
  [
    'SQLite',
    'with recursive n (x) as (select 1 union all select x + 1 from n) select max(x) from n',
  ],
  ['DuckDB', 'select sum(range % 7) from range(1000000000000)'],
] as const)('%s', async (engine, endless) => {
  const app = await openEngine(engine)
  const { page } = app
  // Enters the whole statement at once, without a key press for each character.
  await page.keyboard.insertText(endless)
  const times = await sample(3, async () => {
    await page.keyboard.press('Control+Enter')
    // Matches from 0.5 to 9.9 seconds, so the statement has been running for a while before it is
    // cancelled.
    await page.getByText(/^Running query… (?:0\.[5-9]|[1-9]\.\d)s$/).waitFor()
    const cancelled = { selector: '[aria-label=Outcome]', text: 'Query cancelled' }
    // Each round ends with the outcome on the screen, so the next one can start the same statement
    // again.
    return timeUntilShown(page, () => page.keyboard.press('Control+.'), cancelled)
  })
  holdTo(`Cancel on ${engine}`, times, 1_000)
  await app.quit()
})
