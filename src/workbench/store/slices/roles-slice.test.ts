import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createPostgresDatabase } from '../../../../tests/support/servers'
import { openSessionStore } from '../../../../tests/support/session-store'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'

let worker: TestWorker
const role = `ketrel "roles" ${process.pid}`
const quoted = `"${role.replaceAll('"', '""')}"`

beforeAll(async () => {
  worker = await startWorker()
  const database = await createPostgresDatabase('postgres18')
  await worker.ask('connect', { config: postgresConfig('postgres18', database) })
  await worker.query(`CREATE ROLE ${quoted}`)
})
afterEach(() => vi.unstubAllGlobals())
afterAll(async () => {
  await worker.query('RESET ROLE')
  await worker.query(`DROP ROLE ${quoted}`)
  await worker.stop()
})

async function connected() {
  const { session } = await openSessionStore({
    'conn.introspect': async (opts: object) => (await worker.ask('introspect', { opts })).info,
    'query.run': (sql: string, params?: unknown[], options?: object) =>
      worker.query(sql, { params, ...options }),
    'query.sideband': (sql: string, params?: unknown[]) => worker.query(sql, { params }),
    'txn.rollback': async () => (await worker.ask('rollbackTxn', {})).state,
  })
  await worker.query('RESET ROLE')
  await session.getState().connectSaved('a')
  await vi.waitFor(() => expect(session.getState().availableRoles).toContain(role))
  return session
}

const currentRole = async () => (await worker.query('SELECT current_user')).rows[0]?.[0]

test.each(['ROLLBACK', 'ROLLBACK TO before', 'ROLLBACK AND CHAIN', 'the button'])(
  'a role that was taken in a transaction holds for the statement that waits behind %s',
  async (rollback) => {
    const session = await connected()
    const { runQuery, setActiveRole, rollbackTxn } = session.getState()
    await runQuery({ sql: 'BEGIN; SAVEPOINT before' })
    await setActiveRole(role)
    const ended = rollback === 'the button' ? rollbackTxn() : worker.query(rollback)
    expect(await currentRole()).toBe(role)
    await ended
    await runQuery({ sql: 'ROLLBACK' })
    expect(await currentRole()).toBe(role)
    expect(session.getState()).toMatchObject({ activeRole: role, roleError: null })
  },
)

test('a script goes no further than the rollback that took its role away for good', async () => {
  const session = await connected()
  const { runQuery, setActiveRole, loadAvailableRoles } = session.getState()
  const fleeting = `fleeting_${process.pid}`
  await runQuery({ sql: `BEGIN; CREATE ROLE ${fleeting}` })
  await loadAvailableRoles()
  await setActiveRole(fleeting)
  await runQuery({ sql: 'ROLLBACK; SELECT current_user' })
  expect(session.getState().tabs[0]?.queryError).toMatch(/^The statement was not sent: SET ROLE/)
  expect(session.getState().roleError).toMatch(/^The transaction ended as the login role/)
  expect(await currentRole()).toBe('postgres')
})

test('what was pressed before a role was chosen does not run as that role', async () => {
  const session = await connected()
  const { takePrimary } = await import('../query/primary-requests')
  const { runQuery, setActiveRole } = session.getState()
  const endExport = takePrimary(session.getState, 'export')
  const run = runQuery({ sql: 'SELECT current_user' })
  const taken = setActiveRole(role)
  endExport()
  await Promise.all([run, taken])
  expect(session.getState().tabs[0]?.queryResult?.rows).toEqual([['postgres']])
  expect(await currentRole()).toBe(role)
})

test('only a listed role is taken', async () => {
  const session = await connected()
  const { setActiveRole } = session.getState()
  await setActiveRole(role)
  await setActiveRole('nobody')
  expect(session.getState()).toMatchObject({
    activeRole: role,
    roleError: 'unknown role: nobody',
  })
})

test('the role that is chosen while a connection comes back is the one that statements run with', async () => {
  const session = await connected()
  const { setActiveRole, handleConnectionRecovered } = session.getState()
  await setActiveRole(role)
  const chosen = setActiveRole(null)
  const back = { serverVersion: '', engine: 'postgres', connectionGen: 9, attempts: 1 } as const
  handleConnectionRecovered(back) // which restores a role too
  await chosen
  expect(session.getState().activeRole).toBeNull()
  expect(await currentRole()).toBe('postgres') // as the table sees it that is read right after the choice
})

test('a recovered session gets its role back, or says that it has none', async () => {
  const { session } = await openSessionStore({
    'query.run': () => Promise.reject(new Error('role "x" does not exist')),
  })
  await session.getState().connectSaved('a')
  session.setState({ activeRole: 'x' })
  const event = { serverVersion: '', engine: 'postgres', connectionGen: 9, attempts: 1 } as const
  session.getState().handleConnectionRecovered({ ...event, connectionId: 'b' })
  expect(session.getState().connectionGen).toBe(1)
  session.getState().handleConnectionRecovered({ ...event, connectionId: 'a' })
  expect(session.getState().connectionGen).toBe(9)
  await vi.waitFor(() => expect(session.getState().activeRole).toBeNull())
  expect(session.getState().roleError).toMatch(
    /^Reconnected as the login role — SET ROLE x .*exist$/,
  )
})
