import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { createPostgresDatabase } from '../../../tests/support/servers'
import { openSessionStore } from '../../../tests/support/session-store'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'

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

test('a role that was taken in a transaction outlives its rollback', async () => {
  const { session } = await openSessionStore({
    'conn.introspect': async (opts: object) => (await worker.ask('introspect', { opts })).info,
    'query.run': (sql: string, params?: unknown[]) => worker.query(sql, { params }),
    'query.sideband': (sql: string, params?: unknown[]) => worker.query(sql, { params }),
  })
  const { connectSaved, runQuery, setActiveRole } = session.getState()
  const currentRole = async () => (await worker.query('SELECT current_user')).rows[0]?.[0]
  await connectSaved('a')
  expect(session.getState().schema?.schemas).toContainEqual({ name: 'public' })
  await vi.waitFor(() => expect(session.getState().availableRoles).toContain(role))

  await runQuery({ sql: 'BEGIN' })
  await setActiveRole(role)
  expect(await currentRole()).toBe(role)
  await runQuery({ sql: 'ROLLBACK' })
  await expect.poll(currentRole).toBe(role)
  expect(session.getState()).toMatchObject({ activeRole: role, roleError: null, txnState: 'none' })

  await setActiveRole('nobody')
  expect(session.getState()).toMatchObject({
    activeRole: role,
    roleError: 'unknown role: nobody',
  })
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
