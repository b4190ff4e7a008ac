// A table with thousands of partitions opens soon. The server plans the order of its rows over each of them, so from
// some number on the page does without.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { holdTo, timeUntilShown } from '../support/measure'
import { createPostgresDatabase, runOnPostgres } from '../support/servers'

const OPENED_MS = 5_000
let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await addReadings(database, 'in_order', 3_900)
  await addReadings(database, 'loose', 5_000)
  app = await startApplication()
  await connectInWindow(app.page, database)
  await app.page.getByRole('treeitem', { name: 'in_order' }).waitFor()
})
afterAll(() => app?.quit())

test.each([
  ['in_order', 3_900, 0],
  ['loose', 5_000, 1],
])('opening %s, with %i partitions', async (table, partitions, notes) => {
  const { page } = app
  const item = page.getByRole('treeitem', { name: table })
  const time = await timeUntilShown(page, () => item.click(), {
    selector: '[role=gridcell]',
    text: `a reading of ${table}`,
  })
  holdTo(`opening a table with ${partitions} partitions`, [time], OPENED_MS)
  expect(await page.getByText('rows may repeat').count()).toBe(notes)
})

/** In groups of a thousand, since the server adds each partition the slower the more are beside it. */
async function addReadings(database: string, table: string, partitions: number): Promise<void> {
  const run = (sql: string) => runOnPostgres('postgres18', database, sql)
  await run(`CREATE TABLE ${table} (day int, id int, note varchar(80), PRIMARY KEY (day, id))
    PARTITION BY RANGE (day)`)
  await run(`DO $$ BEGIN
    FOR start IN 0..${partitions - 1} BY 1000 LOOP
      EXECUTE format('CREATE TABLE ${table}_of_%s PARTITION OF ${table} FOR VALUES FROM (%1$s) TO (%2$s)
        PARTITION BY LIST (day)', start, start + 1000);
      FOR day IN start..LEAST(start + 999, ${partitions - 1}) LOOP
        EXECUTE format('CREATE TABLE ${table}_%2$s PARTITION OF ${table}_of_%1$s FOR VALUES IN (%2$s)', start, day);
        IF day % 100 = 0 THEN COMMIT; END IF;
      END LOOP;
    END LOOP;
  END $$`)
  await run(
    `INSERT INTO ${table} SELECT day, 1, 'a reading of ${table}' FROM generate_series(0, 99) AS day`,
  )
}
