import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test('the application hears of a change of what would be lost, and of nothing else', async () => {
  const { session, bridge } = await openSessionStore({ 'app.setUnsavedState': () => undefined })
  const { reportUnsavedState } = await import('./report-unsaved-state')
  await session.getState().connectSaved('a')
  reportUnsavedState(session)
  const reports = () =>
    bridge.calls.filter(({ name }) => name === 'app.setUnsavedState').map(({ args }) => args[0])
  const nothing = {
    openTransaction: false,
    pendingEdits: 0,
    runningQuery: false,
    safeRunPending: false,
    committing: false,
    importing: false,
    exporting: false,
    unsavedSqlTabs: 0,
  }

  session.getState().setSql('select 1')
  session.getState().setSql('select 12')
  expect(reports()).toEqual([nothing])

  session.setState({ txnState: 'error' })
  expect(reports()).toHaveLength(2)
  expect(reports()[1]).toEqual({ ...nothing, openTransaction: true })

  // The same text is at risk as soon as it would not come back.
  await session.getState().updateSettings({ restoreWorkspace: false })
  expect(reports()[2]).toEqual({
    ...nothing,
    openTransaction: true,
    unsavedSqlTabs: 1,
    unsavedSqlNames: ['query-1.sql'],
  })

  // Only the page knows of an import that waits for the connection.
  const { sendForTab } = await import('../store/query/primary-requests')
  void sendForTab(session.getState, 'a table', () => new Promise(() => {}))
  void sendForTab(session.getState, 'import', () => new Promise(() => {}), 'import')
  session.setState({ txnState: 'none' })
  expect(reports()[3]).toMatchObject({ runningQuery: false, importing: true })
})
