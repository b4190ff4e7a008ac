/*
 * Runs listening tabs against a session whose bridge answers the start and stop calls, with
 * notifications fed in by hand. `openTail` catches the handler that the store registers at its
 * first `listen`, so `notify` reaches nobody before that. Notifications are gathered before the
 * tabs get them: a test must either patch a tab, which delivers at once, or wait for the timer
 * with `vi.waitFor`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { PgNotification } from '../../../shared/notifications/listen-notify'

afterEach(() => vi.unstubAllGlobals())

async function openTail() {
  let tell: (notification: PgNotification) => void = () => {}
  vi.stubGlobal('ketrelEvents', { on: (_: string, handler: typeof tell) => (tell = handler) })
  const { session, bridge } = await openSessionStore({
    'pgListen.start': () => undefined,
    'pgListen.stop': () => undefined,
  })
  const store = session.getState
  await store().connectSaved('a')
  // Loaded after the connect, since the module reads the active connection's id once while loading
  // and compares later ones with it.
  const { useNotifications } = await import('./use-notifications')
  const openTab = () => {
    store().addTab()
    return store().activeTabId
  }
  const tab = (id: string) => useNotifications.getState().tabs.get(id)
  return {
    store,
    bridge,
    openTab,
    tab,
    tail: useNotifications.getState,
    payloads: (id: string) => tab(id)?.messages.map(({ seq, payload }) => `${seq} ${payload}`),
    stopped: () => bridge.calls.filter(({ name }) => name === 'pgListen.stop').length,
    notify: (channel: string, payload: string, pid = 7) =>
      tell({ channel, payload, pid, timestamp: 0 }),
  }
}

const LOST = 'The listener connection was lost. Start listening again to resume.'

test('a tab keeps the newest of its own channels, and counts what it lost', async () => {
  const { openTab, tail, tab, payloads, notify } = await openTail()
  const [orders, other] = [openTab(), openTab()]
  await tail().listen(orders, ' orders ')
  await tail().listen(other, 'other')
  notify('orders', 'a')
  // Process 0 makes this the application's own notice, so both tabs show it and add 12,345 to
  // their losses. The next one has pid 7 and is ignored.
  notify('(ketrel)', '12,345 notifications were dropped: the channel is faster.', 0)
  notify('(ketrel)', '9 notifications were dropped, says somebody else')
  tail().patch(orders, { isPaused: true }) // what came before counts
  notify('orders', 'unheard')
  expect(payloads(orders)).toEqual([expect.stringContaining('2 12,345'), '1 a'])
  expect(payloads(other)).toHaveLength(1)
  // "unheard" and the first 1,999 of these fill the gathering limit of 2,000 and are delivered at
  // once; the last 6 wait for the timer. With the notice, "other" has then heard 2,006 messages
  // and pushed out 6.
  for (let more = 0; more < 2_005; more++) notify('other', 'more')
  await vi.waitFor(() => expect(tab(other)).toMatchObject({ seq: 2_006, dropped: 12_345 + 6 }))
  expect(payloads(other)).toHaveLength(2_000)
  expect(payloads(orders)).toHaveLength(2)
})

test('the server is told once that nobody listens any more', async () => {
  const { openTab, tail, store, tab, stopped, bridge } = await openTail()
  const [first, second] = [openTab(), openTab()]
  await tail().listen(first, 'orders')
  await tail().listen(second, 'orders')
  // The second tab still listens to the channel, so closing the first must not send a stop.
  store().closeTab(first)
  expect([tab(first), stopped()]).toEqual([undefined, 0])
  tail().unlisten(second, 'orders')
  expect([tab(second)?.channels, stopped()]).toEqual([[], 1])

  const [third, fourth] = [openTab(), openTab()]
  await tail().listen(third, 'orders')
  // Without a scripted answer the start call stays open, which leaves "orders" in `awaited` while
  // the third tab lets go of it.
  delete bridge.answers['pgListen.start']
  const listening = tail().listen(fourth, 'orders')
  const start = await bridge.held('pgListen.start')
  tail().unlisten(third, 'orders') // must not end what the other tab has just asked for
  start.answer()
  await listening
  expect([tab(fourth)?.channels, stopped()]).toEqual([['orders'], 1])
})

test('a lost listener is noticed while paused too, and goes on at a word', async () => {
  const { openTab, tail, tab, notify, payloads } = await openTail()
  const id = openTab()
  for (const channel of ['a', 'b']) await tail().listen(id, channel)
  notify('a', 'kept')
  tail().patch(id, { isPaused: true })
  notify('(ketrel)', LOST, 0)
  await vi.waitFor(() => expect(tab(id)).toMatchObject({ channels: [], lostChannels: ['a', 'b'] }))
  // "a" is listened to by hand but still stands among the lost channels, so `resume` has to skip
  // it and start only "b".
  await tail().listen(id, 'a')
  await tail().resume(id)
  expect(tab(id)).toMatchObject({ channels: ['a', 'b'], lostChannels: [], error: null })
  expect(payloads(id)).toEqual(['1 kept'])
})

test('a reconnect keeps the messages and stops the listening, another connection ends both', async () => {
  const { openTab, tail, tab, store, notify, payloads, bridge } = await openTail()
  const id = openTab()
  await tail().listen(id, 'a')
  notify('a', 'kept')
  const recovered = { serverVersion: '18', engine: 'postgres', attempts: 1 } as const
  // The connection is the same but its generation differs, which moves the channels to
  // `lostChannels` and leaves the messages.
  store().handleConnectionRecovered({ ...recovered, connectionGen: 99 })
  expect(tab(id)).toMatchObject({ channels: [], error: expect.stringContaining('re-established') })
  expect(payloads(id)).toEqual(['1 kept'])

  // A failed start hands back the channels from the failure on, here "a", so that a later `resume`
  // can try them again.
  bridge.answers['pgListen.start'] = () => Promise.reject(new Error('too many channels'))
  await tail().resume(id)
  expect(tab(id)).toMatchObject({ lostChannels: ['a'], error: 'too many channels', isBusy: false })
  await store().connectSaved('b')
  expect(tail().tabs.size).toBe(0)
})
