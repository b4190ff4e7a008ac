/*
 * Drives listenToApplication through a fake event bridge and checks the effect on the session
 * store, the toasts and the stored tabs. The steps build on each other: a menu command fails
 * before connecting and works after it, and the later events act on that same connection. The last
 * step ends the subscription and expects no listener to remain.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test('the page acts on what the application tells it, and answers before a restart', async () => {
  const { session, bridge, storage } = await openSessionStore({
    'update.prepared': () => undefined,
  })
  // Inherits the fake bridge and adds a platform, since listenToApplication registers nothing when
  // bridgePlatform finds none.
  vi.stubGlobal('ketrel', Object.assign(Object.create(globalThis.ketrel), { platform: 'linux' }))
  const listeners = new Map<string, (payload?: unknown) => void>()
  vi.stubGlobal('ketrelEvents', {
    on(channel: string, listener: () => void) {
      listeners.set(channel, listener)
      return () => listeners.delete(channel)
    },
  })
  const tell = (channel: string, payload?: unknown) => listeners.get(channel)!(payload)
  // Imported only after the globals are stubbed.
  const { listenToApplication } = await import('./listen-to-application')
  const end = listenToApplication()
  const { useUpdateToasts } = await import('../store/use-update-toasts')
  const toasts = () => useUpdateToasts.getState().toasts.map(({ title }) => title)
  tell('ketrel:menu:newTab')
  expect(toasts()).toEqual(['Connect first'])
  await session.getState().connectSaved('a')

  tell('ketrel:menu:newTab')
  expect(session.getState().tabs).toHaveLength(2)
  tell('ketrel:menu:exportCsv')
  expect(toasts()).toEqual(['Nothing to export'])

  // A connectionGen that is not a number fails the schema, so the session keeps generation 1; the
  // valid event then moves it to 5.
  tell('ketrel:conn:recovered', { serverVersion: '17', connectionGen: 'new' })
  expect(session.getState().connectionGen).toBe(1)
  tell('ketrel:conn:recovered', { serverVersion: '17', connectionGen: 5, attempts: 1 })
  expect(session.getState().connectionGen).toBe(5)

  session.getState().setSql('typed just now')
  tell('ketrel:update:prepare')
  // Checked directly after the event, without waiting: the typed text must be stored by the time
  // the page answers.
  expect(storage.items.get('ketrel.tabs.v1.a')).toContain('typed just now')
  expect(bridge.calls.at(-1)).toMatchObject({
    name: 'update.prepared',
    args: [{ connectionId: 'a' }],
  })

  tell('ketrel:worker:reset', null)
  expect(session.getState().connectionState).toBe('idle')
  // The online event calls retryAtOnce, which spares the test the delay.
  window.dispatchEvent(new Event('online')) // it would try again in two seconds
  await vi.waitFor(() => expect(session.getState().activeConfig?.id).toBe('a'))
  end()
  expect(listeners.size).toBe(0)
})
