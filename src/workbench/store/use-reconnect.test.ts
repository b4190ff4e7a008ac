import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'
import { connectErrorMessage } from '../../shared/connections/connect-error'
import type { ConnectDiagnosisSchema } from '../../shared/connections/connect-test'
import type { PendingEdit } from './session/pending-edit'

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const diagnosis = { cause: 'refused', title: 'No answer', detail: 'Down.', fixes: [], raw: '' }
const target = { id: 'a', name: 'a' }

const refused = {
  ...diagnosis,
  cause: 'password-rejected',
  title: 'The password was rejected',
  field: 'password',
} as const

/** The server of the two saved connections is down until `answer` is called. */
async function openReconnect(why: ConnectDiagnosisSchema = diagnosis) {
  const opened = await openSessionStore()
  const connectById = opened.bridge.answers['vault.connectById']!
  opened.bridge.answers['vault.connectById'] = () =>
    Promise.reject(new Error(connectErrorMessage(why)))
  const { useReconnect } = await import('./use-reconnect')
  return {
    ...opened,
    reconnect: useReconnect.getState,
    answer: () => (opened.bridge.answers['vault.connectById'] = connectById),
    attempts: () => opened.bridge.calls.filter(({ name }) => name === 'vault.connectById').length,
  }
}

test.each([
  ['lost', [2, 7, 17, 47, 107]],
  ['launch', [0, 5, 15, 45, 105]],
] as const)('five attempts after "%s", then the user decides', async (reason, seconds) => {
  const { session, reconnect, attempts } = await openReconnect()
  const start = Date.now()
  const triedAt: number[] = []
  session.subscribe(({ connectionState }, previous) => {
    if (connectionState === 'connecting' && previous.connectionState !== 'connecting') {
      triedAt.push((Date.now() - start) / 1_000)
    }
  })
  reconnect().start(target, reason)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(triedAt).toEqual(seconds)
  expect(reconnect()).toMatchObject({ phase: 'failed', attempt: 5, lastDiagnosis: diagnosis })

  await reconnect().reconnectNow()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(attempts()).toBe(6)
})

test.each([
  ['password', refused],
  ['user', { ...refused, field: 'user' }],
  ['SSH login', { ...refused, field: 'ssh', cause: 'ssh-login' }],
] as const)('a refused %s is sent again only by the user', async (_, why) => {
  const { reconnect, attempts } = await openReconnect(why)
  const waitLong = async () => {
    await vi.advanceTimersByTimeAsync(600_000)
    reconnect().retryAtOnce() // the network is back
    await vi.advanceTimersByTimeAsync(600_000)
  }
  reconnect().start(target, 'lost', { text: '', diagnosis: why }) // the application has tried
  await waitLong()
  expect([reconnect().phase, attempts()]).toEqual(['failed', 0])
  reconnect().start(target, 'launch')
  await waitLong()
  expect([reconnect().phase, attempts()]).toEqual(['failed', 1])
  await reconnect().reconnectNow()
  await waitLong()
  expect(reconnect()).toMatchObject({ phase: 'failed', lastDiagnosis: why })
  expect(attempts()).toBe(2)
})

test('a password that is refused while the user tries is not sent by itself afterwards', async () => {
  const { session, reconnect, attempts } = await openReconnect(refused)
  reconnect().start(target, 'lost')
  await session.getState().connectSaved('a')
  await vi.advanceTimersByTimeAsync(600_000)
  expect([reconnect().phase, attempts()]).toEqual(['failed', 1])
})

test('staged edits are asked about only where the connection leads elsewhere by now', async () => {
  const { session, reconnect, answer, attempts } = await openReconnect()
  answer()
  await session.getState().connectSaved('a')
  session.setState({ pendingEditsByTab: new Map([['t', [{ id: 'e' } as PendingEdit]]]) })
  session.getState().handleWorkerReset()
  reconnect().start(target, 'lost')
  await vi.advanceTimersByTimeAsync(2_000)
  expect(session.getState().connectionState).toBe('connected')

  session.getState().handleWorkerReset()
  const [a] = session.getState().savedConnections
  session.setState({ savedConnections: [{ ...a!, database: 'elsewhere' }] })
  reconnect().start(target, 'lost')
  await vi.advanceTimersByTimeAsync(600_000)
  const held = { phase: 'failed', attempt: 0, lastError: expect.stringContaining('unsaved edits') }
  expect(reconnect()).toMatchObject(held)
  expect(session.getState().connectionActionGate).toEqual({ kind: 'connectSaved', id: 'a' })
  expect(attempts()).toBe(2)
})

test('a connection that the user opens ends the run', async () => {
  const { session, reconnect, answer, attempts } = await openReconnect()
  reconnect().start(target, 'lost')
  answer()
  await session.getState().connectSaved('b')
  await vi.advanceTimersByTimeAsync(600_000)
  expect(reconnect()).toMatchObject({ phase: 'idle', target: null })
  expect(attempts()).toBe(1)
})

test('a connection that was deleted is not tried again', async () => {
  const { session, bridge, reconnect, attempts } = await openReconnect()
  reconnect().start(target, 'lost')
  await vi.advanceTimersByTimeAsync(2_000)
  bridge.answers['vault.delete'] = () => undefined
  bridge.answers['vault.list'] = () => []
  await session.getState().deleteSaved('a')
  await vi.advanceTimersByTimeAsync(600_000)
  expect([reconnect().phase, attempts()]).toEqual(['idle', 1])
})

test('whoever disconnects while the schema still loads stays disconnected', async () => {
  const { session, bridge, reconnect, answer, attempts } = await openReconnect()
  answer()
  delete bridge.answers['conn.introspect']
  reconnect().start(target, 'manual')
  const introspect = await bridge.held('conn.introspect')
  await session.getState().disconnect()
  introspect.answer()
  await vi.advanceTimersByTimeAsync(600_000)
  expect(session.getState().connectionState).toBe('idle')
  expect([reconnect().phase, attempts()]).toEqual(['idle', 1])
})
