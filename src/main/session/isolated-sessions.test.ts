/*
 * Exercises one-off reads on a saved connection that is not the active one. The store is a test
 * store, while the worker and the tunnel functions are mocks, so no server is contacted.
 * `beforeEach` builds the isolated sessions on them and saves `reports`, which is reached by SSH.
 * The tests then check what the worker was sent, that the tunnel was closed and what the history
 * kept.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { createConnectionServices } from '../connections/create-connection-services'
import { openTestStore } from '../../../tests/support/store'
import type { Store } from '../store/store'
import { createIsolatedSessions, type IsolatedSessions } from './isolated-sessions'

let store: Store
let isolated: IsolatedSessions
const callWorker = vi.fn()
const openTunnel = vi.fn(async (_request: { id: string }) => ({ host: '127.0.0.1', port: 40_000 }))
const closeTunnel = vi.fn()

beforeEach(() => {
  // This clears the recorded calls but keeps the implementations, so `openTunnel` goes on
  // answering with its local port.
  vi.clearAllMocks()
  store = openTestStore()
  const services = createConnectionServices({ ...store, askHostKey: async () => false })
  const tunnels = { ...services.tunnels, openTunnel, closeTunnel }
  const { getFullConnection } = store.vault
  isolated = createIsolatedSessions({
    ...store,
    resolveConfig: getFullConnection,
    callWorker,
    connections: { ...services, sshUnsupportedReason: () => undefined, tunnels },
  })
  // Saved as writable on purpose: the `readOnly: true` expected in the request can then only come
  // from the isolated session.
  save('reports', { readOnly: false })
  store.settings.setSetting('connectionSsh', { reports: { host: 'jump', user: 'me' } as never })
})

test('a read is read-only, goes through a tunnel of its own, and leaves nothing but its record', async () => {
  const result = { columns: [], rows: [], rowCount: 3, durationMs: 5 }
  callWorker.mockResolvedValueOnce({ kind: 'queryResult', result })
  await expect(isolated.runIsolatedRead('reports', 'SELECT 1', 10)).resolves.toBe(result)
  const [[request]] = callWorker.mock.calls as [[object]]
  // Host and port are those of the tunnel, not the saved `reports.example` and 5432.
  expect(request).toMatchObject({
    kind: 'compareQuery',
    maxRows: 10,
    runId: expect.any(String),
    config: { readOnly: true, host: '127.0.0.1', port: 40_000 },
  })
  const tunnelId = openTunnel.mock.calls[0]?.[0].id
  expect(tunnelId).toMatch(/^compare:/)
  expect(closeTunnel).toHaveBeenCalledExactlyOnceWith(tunnelId)
  expect(store.history.listHistory()).toMatchObject([{ connectionId: 'reports', rowCount: 3 }])
})

test('a failed read is recorded too, without secrets, and its tunnel is closed', async () => {
  callWorker.mockRejectedValueOnce(new Error('permission denied for hunter2'))
  const hide = (text: string) => text.replace('hunter2', ':api_token')
  const read = isolated.runIsolatedRead('reports', "SELECT 'hunter2'", 10, { hide })
  await expect(read).rejects.toThrow('permission')
  expect(closeTunnel).toHaveBeenCalledOnce()
  // Both the statement and the error text must have gone through `hide`.
  const kept = { sql: "SELECT ':api_token'", error: 'permission denied for :api_token' }
  expect(store.history.listHistory()).toMatchObject([kept])
})

test.each([
  ['unknown', 'That connection is not saved any more.'],
  ['cache', 'Compare needs a SQL connection'],
  ['live', 'does not verify the server certificate'],
])('%s is refused before anything is opened', async (id, reason) => {
  // Both are saved in each case, while `unknown` stays unsaved.
  save('cache', { engine: 'redis' })
  save('live', { ssl: true, tls: { mode: 'require' } })
  store.settings.setSetting('connectionTags', { live: 'prod' })
  await expect(isolated.introspectIsolated(id)).rejects.toThrow(reason)
  expect(openTunnel).not.toHaveBeenCalled()
  expect(callWorker).not.toHaveBeenCalled()
})

function save(id: string, details: object) {
  // `details` is spread last, so a test can override these defaults.
  const config = { id, name: id, host: `${id}.example`, port: 5432, password: 'secret' }
  store.vault.saveConnection(ConnectionConfig.parse({ ...config, ...details }))
}
