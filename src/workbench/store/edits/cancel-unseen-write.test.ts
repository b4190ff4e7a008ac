import { expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { PendingEdit } from '../session/pending-edit'

test('a named change is cancelled, or never sent while it waits, and the one before it goes on', async () => {
  const { session, bridge } = await openSessionStore({ 'query.cancel': () => 'sent' })
  const { sendForTab } = await import('../query/primary-requests')
  const { cancelUnseenWrite } = await import('./cancel-unseen-write')
  const cancels = () => bridge.calls.filter(({ name }) => name === 'query.cancel').length
  await session.getState().connectSaved('a')
  vi.useFakeTimers()
  let endCommit = () => {}
  const commit = new Promise<void>((end) => (endCommit = end))
  const committed = sendForTab(session.getState, 'tab', () => commit, 'write')
  const sendRoles = vi.fn<() => Promise<void>>()
  const waiting = sendForTab(session.getState, 'roles', sendRoles, 'write').catch(String)
  void cancelUnseenWrite(session.getState, 'roles')
  expect(await waiting).toContain('Cancelled')
  endCommit()
  await committed
  await vi.advanceTimersByTimeAsync(1_000)
  expect([sendRoles.mock.calls, cancels()]).toEqual([[], 0])

  let endRoles = () => {}
  const roles = new Promise<void>((end) => (endRoles = end))
  const changed = sendForTab(session.getState, 'roles', () => roles, 'write')
  const cancelling = cancelUnseenWrite(session.getState, 'roles')
  await vi.advanceTimersByTimeAsync(0)
  expect(cancels()).toBe(1)
  await vi.advanceTimersByTimeAsync(1_500) // the first may have hit a question that came before
  expect(cancels()).toBe(2)
  endRoles()
  await changed
  await vi.advanceTimersByTimeAsync(2_000)
  await cancelling
  expect(cancels()).toBe(2)
  vi.useRealTimers()
})

test('a commit that is still being prepared is cancelled once it is sent', async () => {
  const { session, bridge } = await openSessionStore({ 'query.cancel': () => 'sent' })
  const { sendForTab } = await import('../query/primary-requests')
  const { cancelUnseenWrite } = await import('./cancel-unseen-write')
  const cancels = () => bridge.calls.filter(({ name }) => name === 'query.cancel').length
  const { commitInTurn } = await import('./commits-in-turn')
  await session.getState().connectSaved('a')
  const pendingEditsByTab = new Map([['tab', [{ id: 'e' } as PendingEdit]]])
  session.setState({ pendingEditsByTab })
  let endCommit = () => {}
  const store = { set: session.setState, get: session.getState }
  void commitInTurn(store, 'tab', () => new Promise((done) => (endCommit = done)))

  const cancelling = cancelUnseenWrite(session.getState)
  expect(cancels()).toBe(0)
  let end = () => {}
  void sendForTab(session.getState, 'tab', () => new Promise<void>((done) => (end = done)), 'write')
  await vi.waitFor(() => expect(cancels()).toBe(1))
  end()
  endCommit()
  await cancelling
})

test('rows that nobody waits for any more do not make the change of their table count as cancelled', async () => {
  const { session, bridge } = await openSessionStore()
  const { sendForTab, wasCancelled } = await import('../query/primary-requests')
  const { giveUpTable } = await import('../query/cancel-in-turn')
  await session.getState().connectSaved('a')
  vi.useFakeTimers()
  let endChange = () => {}
  const change = new Promise<void>((end) => (endChange = end))
  void sendForTab(session.getState, 'table', () => change, 'write')
  const rows = sendForTab(session.getState, 'table', () => change).catch(String)
  giveUpTable(session.getState, 'table')
  await vi.advanceTimersByTimeAsync(1_000)
  expect(wasCancelled('table')).toBe(false) // or the reason why it fails would not be shown
  endChange()
  await rows
  await vi.advanceTimersByTimeAsync(1_000)
  expect(bridge.calls.filter(({ name }) => name === 'query.cancel')).toEqual([])
  vi.useRealTimers()
})
