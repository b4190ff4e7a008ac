// The rules for variables, transactions and cancels rest on what PostgreSQL does, so here it answers itself.

import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { countSleepers, createPostgresDatabase } from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import { activeTab, patchTabById } from '../tabs/patch-tab'

let worker: TestWorker
let database: string

beforeAll(async () => {
  worker = await startWorker()
  database = await createPostgresDatabase('postgres18')
  await worker.ask('connect', { config: postgresConfig('postgres18', database) })
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await worker.stop()
})

async function connected() {
  const { session } = await openSessionStore({
    'query.run': (sql: string, params?: unknown[]) => worker.query(sql, { params }),
    'query.cancel': async () => {
      const { delivered } = await worker.ask('cancel', {})
      return delivered ? 'sent' : 'nothing-running'
    },
  })
  await session.getState().connectSaved('a')
  const run = async (sql: string, queryVars = {}) => {
    session.getState().openSqlInNewTab(sql)
    const { id } = activeTab(session.getState())!
    patchTabById(session.setState, id, { queryVars, varsReviewed: true })
    await session.getState().runQuery({ sql })
    return session.getState().tabs.find((tab) => tab.id === id)!
  }
  return { session, run }
}

test('a variable whose type is unknown costs nothing, within a transaction either', async () => {
  const { session, run } = await connected()
  const vars = { a: { mode: 'text', value: 'x' }, n: { mode: 'number', value: '2' } }
  const sql = 'select :a is null, (array[1, 2, 3])[:n]'
  expect((await run(sql, vars)).queryResult?.rows).toEqual([[false, 2]])
  await run('begin; create table t (n int); insert into t values (1)')
  expect((await run(sql, vars)).queryResult?.rows).toEqual([[false, 2]])
  expect(session.getState().txnState).toBe('active')
  await run('rollback')
  expect(session.getState().txnState).toBe('none')
})

test('a running statement is stopped at once, and the rest of the script does not run', async () => {
  const { session, run } = await connected()
  const running = run('select 1; select pg_sleep(60); select 3')
  await vi.waitFor(() => expect(activeTab(session.getState())?.queryResults).toHaveLength(1))
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
  const asked = Date.now()
  await session.getState().cancelQuery()
  const tab = await running
  expect(tab.queryError).toBe('Cancelled during statement 2 of 3. 1 ran before it.')
  expect(Date.now() - asked).toBeLessThan(30_000)
})
