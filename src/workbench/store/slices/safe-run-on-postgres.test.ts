// The page and the database worker agree about a Safe Run: the store's requests go to a real server.

import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../../tests/support/servers'
import { openSessionStore } from '../../../../tests/support/session-store'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import type {
  SafeRunFinishRequest,
  SafeRunStartRequest,
  SafeRunUndoRequest,
} from '../../../shared/safe-run/safe-run-records'

let worker: TestWorker
let database: string
const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)

beforeAll(async () => {
  worker = await startWorker()
  database = await createPostgresDatabase('postgres18')
  await onServer(`CREATE TABLE t (id int PRIMARY KEY, a int NOT NULL);
    INSERT INTO t VALUES (1, 1), (2, 2), (3, 3)`)
})
afterAll(() => worker.stop())
afterEach(() => vi.unstubAllGlobals())

async function connectedStore() {
  const config = { ...postgresConfig('postgres18', database), id: 'a' }
  const { session } = await openSessionStore({
    'vault.connectById': async () => ({ info: await worker.ask('connect', { config }), config }),
    'query.safeRun': async (request: SafeRunStartRequest) =>
      (await worker.ask('safeRunStart', request)).report,
    'query.safeRunFinish': async (request: SafeRunFinishRequest) =>
      (await worker.ask('safeRunFinish', request)).outcome,
    'query.safeRunUndo': async (request: SafeRunUndoRequest) =>
      (await worker.ask('safeRunUndoLast', request)).result,
    'query.cancel': () => worker.ask('cancel', {}),
  })
  await session.getState().connectSaved('a')
  session.getState().openSqlInNewTab('')
  const run = async (sql: string) => {
    await session.getState().runSafeRun({ sql, gated: true })
    return session.getState().safeRun
  }
  return { store: session.getState, run }
}

test('a stopped script is cut back by one statement, and the rest of it is kept', async () => {
  const { store, run } = await connectedStore()
  const script = [1, 2, 3].map((id) => `UPDATE t SET a = 0 WHERE id = ${id}`)
  const review = await run([...script, 'UPDATE t SET a = NULL'].join(';'))
  expect(review).toMatchObject({ phase: 'review', report: { failedAt: 4, affected: 3 } })
  await store().undoSafeRun()
  expect(store().safeRun).toMatchObject({ phase: 'review', report: { affected: 2 } })
  await store().commitSafeRunPartial()
  expect(store().safeRun).toMatchObject({ phase: 'committed', error: null })
  expect(store().txnState).toBe('none')
  expect(store().tabs.at(-1)?.queryResults).toHaveLength(2)
  expect(await onServer('SELECT a FROM t ORDER BY id')).toEqual([{ a: 0 }, { a: 0 }, { a: 3 }])
})

test('a change that is lost, refused or cancelled is never shown as saved', async () => {
  const { store, run } = await connectedStore()
  expect(await run('DELETE FROM nowhere')).toMatchObject({
    phase: 'failed',
    error: 'relation "nowhere" does not exist',
  })

  const waiting = run('UPDATE t SET a = length(pg_sleep(20)::text)')
  const sleeping = `SELECT FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = '${database}'`
  await expect.poll(() => onServer(sleeping)).toHaveLength(1)
  await store().rollbackSafeRun()
  await waiting
  expect(store().safeRun).toMatchObject({ phase: 'rolledBack', endReason: 'user' })

  expect(await run('DELETE FROM t')).toMatchObject({ phase: 'review' })
  await worker.ask('connect', { config: postgresConfig('postgres18', database) })
  await store().commitSafeRun()
  expect(store().safeRun).toMatchObject({ phase: 'rolledBack', endReason: 'disconnect' })
  expect(store().safeRun?.error).toMatch(/^The connection changed.*Nothing was saved\.$/)
  expect(await onServer('SELECT FROM t')).toHaveLength(3)
})
