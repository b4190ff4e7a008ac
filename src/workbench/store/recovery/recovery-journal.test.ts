import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { ChangedCell } from '../session/pending-edit'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the journal follows the work, and forgets it when the user leaves', async () => {
  const { session } = await openSessionStore()
  const { installRecoveryJournal, flushRecoveryJournal } = await import('./recovery-journal')
  const save = vi.fn()
  const flush = vi.fn(async () => true)
  installRecoveryJournal(session, {
    save: (sent, ...more) => save(typeof sent === 'string' ? JSON.parse(sent) : sent, ...more),
    flush,
  })
  await session.getState().connectSaved('a')
  await flushRecoveryJournal() // what connecting has changed
  vi.useFakeTimers()

  const tabId = session.getState().openSqlInNewTab('select 1', { title: 'work' })
  const edit: ChangedCell = {
    id: 'e',
    tabId,
    schema: 'public',
    table: 't',
    connectionGen: 1,
    kind: 'update',
    pkValues: { id: '1' },
    rowKey: '[["id","1"]]',
    column: 'a',
    oldValue: 'a',
    newValue: 'b',
  }
  session.setState({
    pendingEditsByTab: new Map([[tabId, [edit]]]),
    commitInFlightIds: ['e'],
  })
  vi.advanceTimersByTime(200)
  session.setState(({ tabs }) => ({ tabs: [...tabs] })) // no pause for those who never make one
  vi.advanceTimersByTime(50)
  expect(save).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      connectionId: 'a',
      savedAt: Date.now(),
      strip: expect.objectContaining({ activeIndex: 1 }),
      edits: [expect.objectContaining({ tabIndex: 1, newValue: 'b', maybeCommitted: true })],
    }),
    false,
  )
  window.dispatchEvent(new Event('blur'))
  expect(save).toHaveBeenCalledOnce() // nothing new

  session.setState({ pendingEditsByTab: new Map() })
  expect(await flushRecoveryJournal()).toBe(true)
  await session.getState().disconnect()
  expect(save).toHaveBeenLastCalledWith(null)
  session.getState().openSqlInNewTab('select 2')
  vi.advanceTimersByTime(9_000)
  expect(save).toHaveBeenCalledTimes(2)
  expect(await flushRecoveryJournal()).toBe(false)
})
