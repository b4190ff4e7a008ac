/*
 * Checks that cancelling a long batch of edits undoes all of it, on PostgreSQL, MariaDB and
 * SQLite. One worker serves the three cases, and each connects it to a database of its own. The
 * commit is started without being awaited, so that the cancel can overtake it, and the row is read
 * back at the end.
 */
import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createMariaDbDatabase, mysqlConfig } from '../../tests/support/mariadb'
import { createPostgresDatabase } from '../../tests/support/servers'
import {
  fileConfig,
  postgresConfig,
  startWorker,
  type TestWorker,
} from '../../tests/support/worker'

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
afterAll(() => worker.stop())

const file = join(tmpdir(), `ketrel-cancel-${process.pid}.db`)
afterAll(() => rmSync(file, { force: true }))

// Each statement ends at once, so that the cancel mostly comes between two of them.
test.each([
  [
    'postgres',
    async () => postgresConfig('postgres18', await createPostgresDatabase('postgres18')),
  ],
  ['mysql', async () => mysqlConfig(await createMariaDbDatabase())],
  ['sqlite', async () => (new Database(file).close(), fileConfig('sqlite', file))],
])('a commit of many edits is cancelled as a whole on %s', async (_engine, database) => {
  const { connectionGen = 0 } = await worker.ask('connect', { config: await database() })
  await worker.query('CREATE TABLE things (id int PRIMARY KEY, name varchar(20))')
  await worker.query(`INSERT INTO things VALUES (1, 'as it was')`)
  const edit = { sql: 'UPDATE things SET name = $1 WHERE id = 1' }
  // All updates hit the same row, with the names n0 to n19999, so even a single one that was saved
  // would show.
  const updates = Array.from({ length: 20_000 }, (_, index) => ({ ...edit, params: [`n${index}`] }))
  const commit = worker.ask('commitEditBatch', { connectionGen, updates })
  await worker.ask('ping', { message: 'it has begun by now' })
  // Asks again for as long as a cancel finds nothing to stop.
  while (!(await worker.ask('cancel', {})).delivered);
  await expect(commit).rejects.toThrow('The commit was cancelled. Nothing was saved.')
  expect((await worker.query('SELECT name FROM things')).rows).toEqual([['as it was']])
})
