// What someone who writes SQL waits for: keys in a long script, completions in a large schema, a cancel.
import { afterAll, beforeAll, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { busyTime, holdTo, sample, timeUntilShown } from '../support/measure'
import { paste } from '../support/paste'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'

let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  // The rounds start at 1, 1001 and so on to 4001, which ends at 5000. A DO block is one
  // transaction and keeps its locks until it ends, so rounds limit how many tables are locked at
  // once.
  for (let first = 1; first <= 5_000; first += 1_000) {
    await runOnPostgres(
      'postgres18',
      database,
      `DO $$ BEGIN FOR n IN ${first}..${first + 999} LOOP
         EXECUTE format('CREATE TABLE sales_%s (id int, total int, placed date, paid bool)', n);
       END LOOP; END $$`,
    )
  }
  app = await startApplication()
  await connectInWindow(app.page, database)
  // The match is exact because sales_10 and sales_100 contain the same text.
  await app.page.getByText('sales_1', { exact: true }).waitFor()
  await app.page.locator('.monaco-editor .view-lines').click()
})
afterAll(() => app.quit())

/**
 * Replaces the whole text by a paste. The keys go to whatever has the focus, so the editor must
 * have it, as it does from the click in beforeAll.
 */
async function write(sql: string) {
  const { page } = app
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+a')
  await paste(page, sql)
}

test('completion opens on 5,000 tables', async () => {
  const { page } = app
  // Each case holds its name, the text put in beforehand, the one key that is timed and a
  // suggestion that must then show. In the second, the dot completes "s." and brings up the
  // columns of sales_4321.
  const cases = [
    ['tables', 'select * from ', 's', 'sales_1'],
    ['columns of an alias', 'select * from sales_4321 s where s', '.', 'total'],
    ['columns, functions and keywords', 'select * from sales_4321 where ', 't', 'total'],
  ] as const
  for (const [what, before, key, text] of cases) {
    const times = await sample(9, async () => {
      await write(before)
      await page.waitForTimeout(200)
      const shown = { selector: '[monaco-visible-content-widget] .monaco-list-row', text }
      return timeUntilShown(page, () => page.keyboard.press(key), shown)
    })
    holdTo(`Completion of ${what}`, times, 67)
  }
})

/**
 * Each step is four lines and ends with its own line break, so joining 2,500 of them with nothing
 * between gives 10,000 lines.
 */
const SCRIPT = Array.from({ length: 2_500 }, (_, n) =>
  [
    `-- Step ${n + 1}`,
    `alter table sales_${n + 1} add column note_${n} text default 'none';`,
    `update sales_${n + 1} set total = total + ${n}, paid = true`,
    `  where placed < :since and id in (select id from sales_${n + 2});\n`,
  ].join('\n'),
).join('')

test('typing in a script of 10,000 lines', async () => {
  const { page } = app
  await write(SCRIPT)
  // The name :since stands in the text 2,500 times but counts as one variable. The button shows
  // that the search for variables has been through the script.
  await page.getByRole('button', { name: '1 variable' }).waitFor()
  await page.waitForTimeout(3_000)
  const line = 'select s.total, count(*) from sales_77 s where s.paid group by 1;'
  // One sample is taken for each letter, and the sample's number picks the letter.
  const keys = await sample(line.length, (at) =>
    busyTime(page, () => page.keyboard.type(line[at]!)),
  )
  holdTo('A key in 10,000 lines', keys, 16.7)

  // After a pause in typing, the text is searched for variables, checked and stored.
  const stalls = await sample(5, async () => {
    await page.keyboard.press('Space')
    return page.evaluate(async () => {
      let longest = 0
      // Timers of zero delay follow each other for 2.5 seconds. The gap between two of them is as
      // long as the page was kept from running the next, so a task of 80 ms shows as a gap of at
      // least 80.
      for (let before = performance.now(), end = before + 2_500; before < end;) {
        await new Promise((resolve) => setTimeout(resolve))
        longest = Math.max(longest, performance.now() - before)
        before = performance.now()
      }
      return longest
    })
  })
  holdTo('The longest task after typing', stalls, 50)
})
