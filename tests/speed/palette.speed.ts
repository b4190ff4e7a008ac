// The palette over 5,000 tables, with a full grid behind it: each key is answered at once.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { busyTime, holdTo } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'

const KEY_MS = 25 // a frame, and some for drawing in software
const OPENED_MS = 33 // most of the window is drawn anew
let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  // Names are put together from two lists, whose indexes start at 1 in PostgreSQL. For n = 1005,
  // 1005 % 5 + 1 = 1 gives customer and 1005 % 4 + 1 = 2 gives history: customer_history_1005. The
  // commit after every 500 tables releases their locks, which would otherwise pile up to the end.
  await runOnPostgres(
    'postgres18',
    database,
    `DO $$ BEGIN FOR n IN 1..5000 LOOP
      EXECUTE format('CREATE TABLE %I ()',
        (ARRAY['customer', 'order', 'invoice', 'stock_item', 'user'])[n % 5 + 1] || '_' ||
        (ARRAY['lines', 'history', 'notes', 'totals_by_month'])[n % 4 + 1] || '_' || n);
      IF n % 500 = 0 THEN COMMIT; END IF;
    END LOOP; END $$`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  // This table comes from the loop above; once it is shown, the list of tables has been read.
  await page.getByText('customer_history_1005').waitFor()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.insertText(`select * from pg_class limit 200`)
  await page.keyboard.press('Control+Enter')
  await page.getByRole('gridcell').first().waitFor()
})
// If the preparation fails before the application has started, app is still unset.
afterAll(() => app?.quit())

test('each key is answered at once', async () => {
  const { page } = app
  // Samples are gathered by kind of key over all the queries, and judged together at the end.
  const times = new Map<string, number[]>()
  async function press(what: string, key: string) {
    const time = await busyTime(page, () => page.keyboard.press(key))
    times.set(what, [...(times.get(what) ?? []), time])
  }
  // The queries differ in how they match: 'order_li' stands in names as it is, while the letters
  // of 'cstmrhs' occur in customer_history only in this order, with others between them.
  for (const query of ['order_li', 'cstmrhs', 'u n 4', 'totals', 'eos', 'stock', 'in']) {
    await press('opening the palette', 'Control+k')
    // The index is 0 for the first letter, which is counted apart from those that follow.
    for (const [at, key] of [...query].entries())
      await press(at ? 'a further key' : 'the first key', key)
    await press('an arrow key', 'ArrowDown')
    await press('an arrow key', 'ArrowUp')
    // Down and up have led back to the start, so one more step up goes round to the far end of the
    // list.
    await press('an arrow key to the far end', 'ArrowUp')
    // Guards against good times from a nearly empty list.
    expect(await page.locator('[role="option"]').count()).toBeGreaterThan(10)
    await press('taking a key back', 'Backspace')
    await press('closing the palette', 'Escape')
  }
  for (const [what, samples] of times) {
    holdTo(what, samples, what === 'opening the palette' ? OPENED_MS : KEY_MS)
  }
})
