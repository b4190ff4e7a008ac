// Ten thousand cells pasted at once: staging them, working on while they are staged, and saving them.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { commitInWindow } from '../support/commit-in-window'
import { connectInWindow } from '../support/connect-in-window'
import { longestFreeze } from '../support/longest-freeze'
import { busyTime, holdTo, sample, timeUntilShown } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'

const ROWS = 1_000
/**
 * Ten columns, c0 to c9, by 1,000 rows make the 10,000 cells.
 */
const columns = Array.from({ length: 10 }, (_, index) => `c${index}`)
const FRAME_MS = 16
const TURN_MS = 25 // the page is drawn in software
const AT_ONCE_MS = 100

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // Each row starts with 'x' in all ten columns, so every pasted value is a real change.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE wide (id int PRIMARY KEY, ${columns.map((name) => `${name} text DEFAULT 'x'`).join(', ')});
     INSERT INTO wide (id) SELECT generate_series(1, ${ROWS})`,
  )
  app = await startApplication()
  const { page } = app
  // One page has to hold all 1,000 rows, or the pasted block would not fit. The reload lets the
  // page start with the new setting.
  await page.evaluate(`ketrel.settings.set({ defaultPageSize: ${ROWS} })`)
  await page.reload()
  await connectInWindow(page, database)
  await page.getByRole('treeitem', { name: 'wide' }).click()
  // Cell 0 is the id, so cell 1 is c0 of the first row, from where ten columns fit exactly.
  await page.getByRole('gridcell').nth(1).click()
  await page.getByRole('button', { name: 'Click to allow edits.' }).click()
})
afterAll(() => app.quit())

/**
 * Pastes a block as wide as c0 to c9 and as long as the table, and returns the time until its
 * first value is shown. The word has to be a new one for each paste: with a repeated word, the
 * text waited for could already be there from the paste before.
 */
async function paste(word: string): Promise<number> {
  const { page } = app
  const line = (row: number) => columns.map((name) => `${word} ${row} ${name}`).join('\t')
  const block = Array.from({ length: ROWS }, (_, row) => line(row)).join('\n')
  await page.getByRole('gridcell').nth(1).click()
  await page.evaluate((text) => navigator.clipboard.writeText(text), block)
  const time = await timeUntilShown(page, () => page.keyboard.press('Control+v'), {
    selector: '[role="gridcell"]',
    text: `${word} 0 c0`,
  })
  // The notice is awaited outside the measured time, so that the caller goes on only when all
  // cells are staged.
  await page.getByText('Pasted: 10,000 cells staged.').waitFor()
  return time
}

test('they are staged within half a second, and saved in one transaction', async () => {
  const { page } = app
  const commits: number[] = []
  // A sample returns one number, here the time of the paste. The time of the commit is put into a
  // list of its own on the way.
  const pastes = await sample(5, async (run) => {
    const time = await paste(`run${run}`)
    const started = performance.now()
    await commitInWindow(page)
    commits.push(performance.now() - started)
    // In PostgreSQL, xmin is the transaction that wrote a row's present version. Grouped by it,
    // one transaction gives a single line with 1,000 rows, while two would give two lines and fail
    // the comparison. The blank after the run's number keeps run1 from matching a run10.
    const saved = await runOnPostgres(
      'postgres18',
      database,
      `SELECT count(*)::int AS rows FROM wide WHERE c9 LIKE 'run${run} %' GROUP BY xmin::text`,
    )
    expect(saved).toEqual([{ rows: ROWS }])
    return time
  })
  holdTo('Staging 10,000 pasted cells', pastes, 500)
  holdTo('Committing them, and reading the page again', commits, 2_000)
})

test('with that many staged, the next edit and scrolling stay quick', async () => {
  const { page } = app
  await paste('staged')
  const letters: number[] = []
  // The first letter begins the edit and is not counted. The second is timed as plain typing, and
  // Enter as the staging of the cell, so each run gives two figures.
  const edits = await sample(15, async () => {
    await page.keyboard.press('a')
    letters.push(await busyTime(page, () => page.keyboard.press('b')))
    return busyTime(page, () => page.keyboard.press('Enter'))
  })
  holdTo('A letter typed into a cell', letters, FRAME_MS)
  holdTo('Staging one more cell', edits, AT_ONCE_MS)

  // The wheel acts on whatever lies under the mouse, which therefore has to be over the grid
  // first.
  await page.getByRole('gridcell').nth(1).hover()
  const turns = await sample(30, () => busyTime(page, () => page.mouse.wheel(0, 120)))
  holdTo('A turn of the wheel', turns, TURN_MS)
  await page.mouse.wheel(0, -1_000_000) // the next paste must start at the first row, to fit
})

test('with that many staged, the journal for a crash is written without a stall', async () => {
  const { page } = app
  await paste('journaled')
  const stalls = await sample(5, async () => {
    // The line break is typed as Enter, so each run stages one more edit and gives the journal
    // something new to write.
    await page.keyboard.type('a\n')
    await page.waitForTimeout(500) // the edit is drawn; a journal this large waits for two seconds
    // The watch runs from about 0.5 to 3 seconds after the edit, so the write due after two
    // seconds falls inside it, while the drawing of the edit does not.
    return longestFreeze(page, () => page.waitForTimeout(2_500))
  })
  holdTo('Writing the journal', stalls, 100)
})
