// Ketrel stays open for days. What was opened and closed again must leave nothing behind in the page.
import { afterAll, beforeAll, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { holdTo } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'
import { postgresConfig } from '../support/worker'

const TABLES = 5_000
/**
 * A limit for a ratio: a heap that grows from 50 MB to 54 MB gives 1.08 and passes, while 56 MB
 * gives 1.12 and does not.
 */
const AS_BEFORE = 1.1 // a tenth more

let app: RunningApplication

beforeAll(async () => {
  const small = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    small,
    'CREATE TABLE orders AS SELECT id, id * 10 AS total FROM generate_series(1, 200) id; ALTER TABLE orders ADD PRIMARY KEY (id)',
  )
  const large = await createPostgresDatabase('postgres18')
  // The blocks create the tables 1 to 1,000, 1,001 to 2,000 and so on up to 5,000, which keeps the
  // number of locks held by one transaction down.
  for (let first = 1; first <= TABLES; first += 1_000) {
    await runOnPostgres(
      'postgres18',
      large,
      `DO $$ BEGIN FOR n IN ${first}..${first + 999} LOOP
         EXECUTE format('CREATE TABLE sales_%s (id int, total int, placed date, paid bool)', n);
       END LOOP; END $$`,
    )
  }
  app = await startApplication()
  await app.page.evaluate(
    async ([small, large]) => {
      await ketrel.vault.save({ ...small!, id: 'shop', name: 'Shop' })
      await ketrel.vault.save({ ...large!, id: 'warehouse', name: 'Warehouse' })
    },
    [postgresConfig('postgres18', small), postgresConfig('postgres18', large)],
  )
  // The connections were saved behind the back of the home screen, so the page is loaded again
  // before "Shop" is looked for.
  await app.page.reload()
  await app.attachAgain()
  await app.page.getByRole('main').getByText('Shop').click()
  await app.page.getByRole('treeitem', { name: 'orders' }).waitFor()
  await app.page.getByRole('button', { name: 'Click to allow edits.' }).click()
})
afterAll(() => app.quit())

test('a long day leaves the page as it was in the morning', async () => {
  await work({ tabs: 15, visits: 3 }) // loads each screen, and fills what is kept on purpose
  const before = await inMemory()
  // This is twice the tabs and more than three times the visits of the first round, so whatever
  // each of them leaves behind adds up and shows in the ratio.
  await work({ tabs: 30, visits: 10 })
  const after = await inMemory()
  holdTo('Memory at the end of the day', [after.heap / before.heap], AS_BEFORE, 'times')
  holdTo('Elements at the end of the day', [after.nodes / before.nodes], AS_BEFORE, 'times')
})

/**
 * Each of the three loops closes what it opens, and the last ends in "Shop" again. So the function
 * can run repeatedly from the same state, and the page should hold no more after it than before.
 */
async function work({ tabs, visits }: { tabs: number; visits: number }): Promise<void> {
  const { page } = app
  const { keyboard } = page
  const editor = page.locator('.monaco-editor .view-lines')
  for (let tab = 0; tab < tabs; tab++) {
    await keyboard.press('Control+t')
    await editor.click()
    await keyboard.type('select 1')
    await keyboard.press('Control+a')
    await keyboard.press('Delete')
    await keyboard.press('Control+w')
  }
  for (let table = 0; table < tabs; table++) {
    await page.getByRole('searchbox', { name: 'Search tables' }).fill('orders')
    await keyboard.press('Enter')
    // The exact name keeps 100 or 110 from matching. The value 10 is both the total of the first
    // row and the id of the tenth, so `first` is needed to choose one cell.
    await page.getByRole('gridcell', { name: '10', exact: true }).first().click()
    await keyboard.press('Control+w')
    // Without this wait the next round could click a cell of the grid that is just being closed.
    await page.getByRole('grid').waitFor({ state: 'detached' })
  }
  for (let visit = 0; visit < visits; visit++) {
    await switchTo('Warehouse', 'sales_1')
    await editor.click()
    // The return is needed: the table loop of the next call searches for `orders`, which only this
    // database has.
    await switchTo('Shop', 'orders')
  }
}

async function switchTo(connection: string, table: string): Promise<void> {
  const { page } = app
  await page.getByRole('button', { name: 'Switch connection or database' }).press('Enter')
  await page.keyboard.type(connection)
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key)
  // The tree of the new connection proves that the switch is complete. The name is exact because
  // `sales_1` is also the beginning of `sales_10` and many others.
  await page.getByRole('treeitem', { name: table, exact: true }).waitFor()
}

/** What is left once everything has been thrown away that nobody holds. */
async function inMemory(): Promise<{ heap: number; nodes: number }> {
  const devTools = await app.page.context().newCDPSession(app.page)
  try {
    await devTools.send('Performance.enable')
    await app.page.waitForTimeout(3_000) // until what waits for a pause has run
    // It is repeated because what one collection frees may have been holding something that only
    // the next can free.
    for (let time = 0; time < 3; time++) await devTools.send('HeapProfiler.collectGarbage')
    const { metrics } = await devTools.send('Performance.getMetrics')
    // A metric that is missing gives NaN, not 0, which would look like an empty page.
    const valueOf = (metric: string) => metrics.find(({ name }) => name === metric)?.value ?? NaN
    return { heap: valueOf('JSHeapUsedSize'), nodes: valueOf('Nodes') }
  } finally {
    // The session is ended after each measurement, so that the work in between runs without it.
    await devTools.detach()
  }
}
