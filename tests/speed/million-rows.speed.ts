// A million rows go to a file and come back into a table: how long it takes, how much memory each process
// needs for it, and whether the page stays usable.

import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { longestFreeze } from '../support/longest-freeze'
import { holdTo } from '../support/measure'
import { createPostgresDatabase, runOnPostgres, servers } from '../support/servers'
import { shellScreen } from '../support/shell-screen'
import { postgresConfig } from '../support/worker'

declare const ketrel: KetrelApi

const ROWS = 1_000_000
const COLUMNS = ['id', 'total', 'paid', 'token', 'email', 'placed']

const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
/**
 * The export test writes this file and the import test reads it, so the two have to run in this
 * order.
 */
const filePath = join(home, 'orders.csv')
let app: RunningApplication
let page: Page
let database: string
let connectionGen: number

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // All values follow from the row number: row 3 has the total 1.11 and is paid. `copies` gets the
  // same columns in the same order but no rows, so that the two tables can be compared with EXCEPT
  // after the import.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE UNLOGGED TABLE orders AS SELECT i AS id, (i * 0.37)::numeric(12, 2) AS total,
       i % 3 = 0 AS paid, md5(i::text) AS token, 'customer' || i || '@example.com' AS email,
       timestamp '2024-01-01' + i * interval '1 s' AS placed FROM generate_series(1, ${ROWS}) i;
     CREATE TABLE copies (LIKE orders)`,
  )
  app = await startApplication(undefined, { HOME: home, XDG_CONFIG_HOME: join(home, '.config') })
  await connectInWindow(app.page, database)
  await app.page.locator('.monaco-editor .view-lines').waitFor()
  page = app.page
  const config = postgresConfig('postgres18', database)
  // The import job has to name the generation of the connection that it belongs to, and connecting
  // from the page returns it.
  connectionGen = (await page.evaluate((config) => ketrel.conn.connect(config), config))
    .connectionGen!
})
afterAll(async () => {
  await app.quit()
  rmSync(home, { recursive: true, force: true })
})

test('export', async () => {
  // The promise stays open while `chooseFile` answers the dialog; `watch` then waits for it to
  // settle.
  const exported = page.evaluate(() => {
    const sql = 'SELECT * FROM orders'
    return ketrel.export.save({
      format: 'csv',
      defaultPath: 'orders',
      columns: [],
      sql,
      jobId: '1',
    })
  })
  await chooseFile()
  await watch('export', 10, async () => expect(await exported).toMatchObject({ rowCount: ROWS }))
})

test('import', async () => {
  const picked = page.evaluate(() => ketrel.dataImport.pickFile())
  await chooseFile()
  await picked
  // The column names are matched to the fields of the file by position: `id` takes field 0,
  // `total` field 1, and so on.
  const job = {
    jobId: '2',
    connectionGen,
    filePath,
    schema: 'public',
    table: 'copies',
    format: 'csv',
    csv: { delimiter: ',', quote: '"', header: true, nullString: '' },
    columns: COLUMNS.map((target, source) => ({ target, source })),
  } as const
  // The goal depends on the machine: if bare inserts would take 8 s, the import may take 12 s.
  // They are timed before the import begins, so that the two do not compete for the server.
  const goalSeconds = Number((1.5 * (await secondsOfBareInserts())).toFixed(1))
  await watch('import', goalSeconds, async () => {
    const result = await page.evaluate((job) => ketrel.dataImport.run(job), job)
    expect(result).toMatchObject({ ok: true, rowsImported: ROWS })
  })
  // Looks for a row of `orders` without an exact equal in `copies`. The ids are distinct, so with
  // the count checked above an empty result means that both tables hold the same rows.
  const differences = 'TABLE orders EXCEPT TABLE copies LIMIT 1'
  expect(await runOnPostgres('postgres18', database, differences)).toEqual([])
})

/**
 * Returns how long plain INSERTs of the same size take for a million rows, estimated from a fifth of them.
 */
async function secondsOfBareInserts(): Promise<number> {
  const client = new pg.Client({ ...servers.postgres18, database })
  await client.connect()
  try {
    const texts = `SELECT ${COLUMNS.map((name) => `${name}::text`).join()} FROM orders LIMIT 1000`
    const { rows } = await client.query<string[]>({ text: texts, rowMode: 'array' })
    let parameter = 0
    // The placeholders are numbered through all rows: the first has $1 to $6, the second $7 to
    // $12. A thousand rows need 6,000, well below PostgreSQL's limit of 65,535 for one statement.
    const tuples = rows.map((row) => `(${row.map(() => `$${++parameter}`).join()})`)
    // The transaction is never committed, so that `copies` is empty again for the real import.
    await client.query('BEGIN')
    const start = performance.now()
    // 200 statements of 1,000 rows each make 200,000 rows, and the time is multiplied by five.
    for (let sent = 0; sent < ROWS / 5; sent += rows.length) {
      await client.query(`INSERT INTO copies VALUES ${tuples.join()}`, rows.flat())
    }
    return (5 * (performance.now() - start)) / 1_000
  } finally {
    await client.end() // and with it the rows
  }
}

async function chooseFile(): Promise<void> {
  const screen = await shellScreen(page)
  await screen.shows('listbox Files')
  // Selects whatever name the dialog already shows, so that the typed path replaces it.
  await screen.press('Control+a')
  await page.keyboard.type(filePath)
  await screen.press('Enter')
}

async function watch(what: string, goalSeconds: number, work: () => Promise<void>): Promise<void> {
  // The values before the work are read first, so that only the growth is judged, for each process
  // on its own.
  const processes = Object.entries(processesOf(app)).map(([name, id]) => {
    const before = megabytesOf(id)
    return { name, id, before, peak: before }
  })
  const sampler = setInterval(() => {
    for (const watched of processes) watched.peak = Math.max(watched.peak, megabytesOf(watched.id))
  }, 50)
  const start = performance.now()
  // `longestFreeze` runs the work while it observes the page. The sampler is stopped even when the
  // work fails.
  const freeze = await longestFreeze(page, work).finally(() => clearInterval(sampler))
  holdTo(`${what} of a million rows`, [(performance.now() - start) / 1_000], goalSeconds, 's')
  holdTo('  longest freeze of the page', [freeze], 50)
  for (const { name, before, peak } of processes) {
    holdTo(`  ${name} grows from ${before.toFixed(0)} MB by`, [peak - before], 150, 'MB')
  }
}

function processesOf({ process: { pid = 0 }, dataFolder }: RunningApplication) {
  // `pgrep` fails when nothing matches, and `execFileSync` then throws, so a missing process
  // cannot pass as one that uses no memory. The worker is looked for among the application's
  // children and the page by its data folder, which keeps other running instances out.
  const find = (...args: string[]) => Number(execFileSync('pgrep', ['--oldest', ...args]))
  return {
    application: pid,
    worker: find('-P', `${pid}`, '-f', 'ketrel-db-worker'),
    page: find('-f', `type=renderer.*${dataFolder}`),
  }
}

function megabytesOf(processId: number): number {
  // Linux gives the resident memory here in kilobytes, so 204,800 becomes 200 MB. It covers this
  // one process without its children.
  const status = readFileSync(`/proc/${processId}/status`, 'utf8')
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1_024
}
