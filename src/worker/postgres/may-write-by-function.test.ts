/*
 * Checks against a real server that a cap on the rows shown doesn't cut short what functions
 * write. One worker and one database with 20,000 jobs serve all tests, and before each the worker
 * connects anew and the jobs are set back to not done. The tests then compare the capped result
 * with what the table or the sequence holds afterwards.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'

let worker: TestWorker
let database: string
const done = async () =>
  Number((await worker.query('SELECT count(*) FROM jobs WHERE done')).rows[0]![0])

beforeAll(async () => {
  worker = await startWorker()
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE jobs AS SELECT n AS id, false AS done FROM generate_series(1, 20000) AS n;
     CREATE UNIQUE INDEX ON jobs (id);
     CREATE SEQUENCE tickets;
     CREATE FUNCTION "Finish job"(job int) RETURNS int LANGUAGE sql AS
       'UPDATE jobs SET done = true WHERE id = job RETURNING id';
     CREATE FUNCTION label(job int) RETURNS text STABLE LANGUAGE sql AS 'SELECT ''job '' || job';
     CREATE VIEW finishing AS SELECT "Finish job"(id) FROM jobs;
     CREATE VIEW outer_view AS SELECT * FROM finishing;
     CREATE VIEW counted AS SELECT nextval('tickets') AS ticket FROM jobs`,
  )
})
beforeEach(async () => {
  await worker.ask('connect', { config: postgresConfig('postgres18', database) })
  await worker.query('UPDATE jobs SET done = false WHERE done')
})
afterAll(() => worker.stop())

test.each([
  ['SELECT "Finish job"(id) FROM jobs', 100],
  ['SELECT "Finish job"(id) FROM jobs', undefined],
  ['SELECT * FROM outer_view', 100],
])('what a function does for each row is done for all: %s', async (sql, maxRows) => {
  const result = await worker.query(sql, { maxRows })
  // Without maxRows the usual cap of 10,000 applies, which is half of the jobs, so the result is
  // cut in each case.
  expect(result).toMatchObject({ rowCount: maxRows ?? 10_000, truncated: true, txnState: 'none' })
  expect(await done()).toBe(20_000)
})

test('functions of the server count too, and those that only read end with the rows shown', async () => {
  await worker.query('SELECT * FROM counted', { maxRows: 10 })
  // The sequence moved once per job although ten rows were asked for.
  expect((await worker.query('SELECT last_value FROM tickets')).rows).toEqual([['20000']])
  const reads = `SELECT label(id), lower('nextval'), pg_sleep(0.001) FROM jobs`
  const { durationMs } = await worker.query(reads, { maxRows: 10 })
  expect(durationMs).toBeLessThan(10_000) // all of it would take 20 seconds
})

test('a failure behind the rows shown undoes the others', async () => {
  // The division fails at id 15000, far behind the 100 rows shown, and the jobs finished before it
  // must be undone too.
  const sql = 'SELECT "Finish job"(id), 1 / (id - 15000) FROM jobs ORDER BY id'
  await expect(worker.query(sql, { maxRows: 100 })).rejects.toThrow('division by zero')
  expect(await done()).toBe(0)
})
