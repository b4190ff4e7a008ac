// The page offers to reconnect by what a refused change carries along.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { createMariaDbDatabase, mysqlConfig } from '../../tests/support/mariadb'
import { createPostgresDatabase } from '../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../tests/support/worker'

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
afterAll(() => worker.stop())

test.each([
  [
    'SET default_transaction_read_only = on',
    async () => postgresConfig('postgres18', await createPostgresDatabase('postgres18')),
  ],
  ['SET SESSION TRANSACTION READ ONLY', async () => mysqlConfig(await createMariaDbDatabase())],
])('after %s, a refused change says that the server only reads', async (readOnly, database) => {
  const { connectionGen = 0 } = await worker.ask('connect', { config: await database() })
  await worker.query('CREATE TABLE things (id int PRIMARY KEY)')
  await worker.query(readOnly)
  const sql = 'INSERT INTO things VALUES (1)'
  const refused = { reply: { info: { onlyReads: true } } }
  await expect(worker.query(sql)).rejects.toMatchObject(refused)
  const edits = worker.ask('commitEditBatch', { connectionGen, updates: [{ sql }] })
  await expect(edits).rejects.toMatchObject(refused)
  await expect(worker.query('SELECT * FROM nothing')).rejects.not.toMatchObject(refused)
})
