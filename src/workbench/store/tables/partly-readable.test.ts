import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from '../../../../tests/support/mariadb'
import { openSessionStore } from '../../../../tests/support/session-store'
import { createPostgresDatabase, runOnPostgres } from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import type { CommitEditBatchRequest } from '../../../shared/edits/edit-batch'
import { activeTab } from '../tabs/patch-tab'

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await worker.stop()
})

const user = `few_${crypto.randomUUID().slice(0, 8)}`
const TABLE = 'CREATE TABLE staff (id int PRIMARY KEY, name varchar(9), salary int)'
const ROW = `INSERT INTO staff VALUES (1, 'ann', 5)`
const RIGHTS = `GRANT SELECT (id, name), INSERT (id, name), UPDATE (name) ON staff TO ${user}`

async function asPostgres() {
  const database = await createPostgresDatabase('postgres18')
  const setup = `${TABLE}; ${ROW}; CREATE ROLE ${user} LOGIN PASSWORD 'x'; ${RIGHTS}`
  const elsewhere = (sql: string) => runOnPostgres('postgres18', database, sql)
  await elsewhere(setup)
  return { config: postgresConfig('postgres18', database, { user, password: 'x' }), elsewhere }
}

async function asMariaDb() {
  const database = await createMariaDbDatabase()
  await runOnMariaDb(database, TABLE, ROW, `CREATE USER ${user} IDENTIFIED BY 'x'`, RIGHTS)
  const elsewhere = (sql: string) => runOnMariaDb(database, sql)
  return { config: mysqlConfig(database, { user, password: 'x' }), elsewhere }
}

test.each([
  ['PostgreSQL', asPostgres],
  ['MariaDB', asMariaDb],
])('a table with rights on some of its columns opens and is edited on %s', async (_name, login) => {
  const { config, elsewhere } = await login()
  const { connectionGen = 0 } = await worker.ask('connect', { config })
  const { engine, database } = config
  const { session } = await openSessionStore({
    'vault.connectById': () => ({ info: { serverVersion: '', engine, connectionGen }, config }),
    'conn.introspect': async (opts: object) => (await worker.ask('introspect', { opts })).info,
    'query.run': (sql: string, params?: unknown[]) => worker.query(sql, { params }),
    'query.commitEditBatch': (batch: CommitEditBatchRequest) =>
      worker.ask('commitEditBatch', batch),
  })
  const store = session.getState
  await session.getState().connectSaved('a')
  await session.getState().openTable(engine === 'mysql' ? database : 'public', 'staff')
  await expect
    .poll(() => activeTab(session.getState()))
    .toMatchObject({ queryError: null, queryResult: { rows: [[1, 'ann']] } })

  if (!store().editMode) store().toggleEditMode()
  store().updateCell(0, 1, 'mine')
  await elsewhere(`UPDATE staff SET name = 'theirs'`)
  await store()
    .commitPendingEdits()
    .catch(() => {})
  expect(store().editConflicts?.items).toMatchObject([
    { columns: [{ column: 'name', mine: 'mine', theirs: 'theirs' }] },
  ])
  store().resolveEditConflict(store().editConflicts!.items[0]!.id, 'mine')
  await store().commitPendingEdits()
  await store().duplicateRow(0)
  expect([...store().pendingEditsByTab.values()].flat()).toMatchObject([
    { values: { id: '1', name: 'mine' } },
  ])

  if (engine !== 'postgres') return
  const sql = `UPDATE staff SET name = 'bob' WHERE id = 1`
  const { report } = await worker.ask('safeRunStart', { sql, connectionGen })
  expect(report).toMatchObject({ before: [[1, 'mine']], after: [[1, 'bob']], keyKind: 'pk' })
  await worker.ask('safeRunFinish', { runId: report.runId, action: 'rollback' })
})
