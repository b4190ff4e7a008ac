/*
 * Drives a session store over a scripted bridge to pin down what happens when connects,
 * disconnects and lost sessions overlap, and what becomes of staged edits when a connection is
 * left. Each test opens its own store, whose calls are answered from bridge.answers by channel
 * name and recorded in bridge.calls. Deleting an answer leaves the next call on that channel open;
 * bridge.held waits for that call and hands it over, to be answered or failed later. This fixes
 * the order of overlapping steps without timers. The assertions then read the state of the store
 * and count the recorded calls.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'
import { connectErrorMessage } from '../../../shared/connections/connect-error'
import type { PendingEdit } from '../session/pending-edit'

// Globals stubbed through vi outlast the test that stubbed them, so they are put back before the
// next store opens.
afterEach(() => vi.unstubAllGlobals())

/**
 * Generation 1 is that of the first connect in a store. Tests that reconnect expect 2 on the same
 * edit, which proves that it was stamped anew and not merely kept.
 */
const edit = { id: 'e1', connectionGen: 1, pkValues: {} } as unknown as PendingEdit

test('what a connection still loads cannot disturb the one that was opened after it', async () => {
  const { session, bridge } = await openSessionStore()
  const introspect = bridge.answers['conn.introspect']!
  delete bridge.answers['conn.introspect']
  const first = session.getState().connectSaved('a')
  // Waiting here ensures that the connect to a has reached its introspection before the normal
  // answer is put back. Put back earlier, that answer would serve a as well, and nothing would be
  // late.
  const slow = await bridge.held('conn.introspect')

  bridge.answers['conn.introspect'] = introspect
  await session.getState().connectSaved('b')
  const id = session.getState().openSqlInNewTab('select 1')
  // The schema of a arrives when b is open and already has a tab. If it were applied,
  // currentSchema would not stay public and the new tab might not stay active.
  slow.answer(schemaOf('elsewhere'))
  await first

  expect(session.getState()).toMatchObject({
    activeConfig: { id: 'b' },
    connectionState: 'connected',
    tabsConnectionId: 'b',
    activeTabId: id,
    currentSchema: 'public',
    schemaError: null,
  })
})

test('after a disconnect another connect begins at once, and no late answer disturbs it', async () => {
  const { session, bridge } = await openSessionStore()
  const connectById = bridge.answers['vault.connectById']!
  delete bridge.answers['vault.connectById']
  delete bridge.answers['conn.disconnect']
  const first = session.getState().connectSaved('a')
  const slowConnect = await bridge.held('vault.connectById')
  // Not awaited, since the answer to conn.disconnect is held as well: the connect to b must finish
  // while both older calls are still open.
  const leaving = session.getState().disconnect()
  const slowDisconnect = await bridge.held('conn.disconnect')

  bridge.answers['vault.connectById'] = connectById
  await session.getState().connectSaved('b')
  // Both late answers come after b is connected. The failure belongs to the abandoned connect to
  // a, so connectionError must stay null, and the end of the disconnect must not reset the state
  // to idle.
  slowConnect.fail('connection refused')
  slowDisconnect.answer()
  await Promise.all([first, leaving])
  expect(session.getState()).toMatchObject({
    activeConfig: { id: 'b' },
    connectionState: 'connected',
    connectionError: null,
  })
})

test('a connect gives way to the choice of another one, and pressing twice changes nothing', async () => {
  const { session, bridge } = await openSessionStore()
  const connectById = bridge.answers['vault.connectById']!
  delete bridge.answers['vault.connectById']
  const first = session.getState().connectSaved('a')
  const silent = await bridge.held('vault.connectById')
  // The second press for the same id joins the connect under way: one vault.connectById call is
  // recorded, not two. Its promise must still settle, which is why it is awaited at the end
  // together with the first.
  const second = session.getState().connectSaved('a')
  expect(bridge.calls.filter(({ name }) => name === 'vault.connectById')).toHaveLength(1)

  bridge.answers['vault.connectById'] = connectById
  await session.getState().connectSaved('b')
  // A connect that gave way ends by rejection. That is no error for the user, who has b open by
  // now.
  silent.fail('The connect was cancelled.')
  await Promise.all([first, second])
  expect(session.getState()).toMatchObject({
    activeConfig: { id: 'b' },
    connectionState: 'connected',
    connectionError: null,
  })
})

test('a session lost while it loads keeps the tabs, and is asked for nothing more', async () => {
  const { session, bridge } = await openSessionStore()
  await session.getState().connectSaved('a')
  session.getState().openSqlInNewTab('select 1')
  delete bridge.answers['conn.introspect']
  const again = session.getState().connectSaved('a')
  const slow = await bridge.held('conn.introspect')
  // The loss comes before the introspection fails, so the failure meets a state that is already
  // idle and must not turn it into an error.
  session.getState().handleWorkerReset()
  slow.fail('worker exited')
  await again
  expect(session.getState()).toMatchObject({ connectionState: 'idle', tabsConnectionId: 'a' })
  expect(session.getState().tabs).toHaveLength(2)
  // Two connects were begun, but the one call stems from the first. The second lost its session
  // during introspection and must not go on to its later requests.
  expect(bridge.calls.filter(({ name }) => name === 'query.sideband')).toHaveLength(1)
})

test('a lost session stays on screen until the user leaves it, and Run brings it back', async () => {
  const { session, bridge } = await openSessionStore({
    'query.run': () => ({ columns: [], rows: [[1]], rowCount: 1, durationMs: 1 }),
  })
  await session.getState().connectSaved('a')
  const { activeConfig } = session.getState()
  session.getState().setSql('select 1')
  session.getState().handleWorkerReset()
  // A lost session keeps its activeConfig, unlike one that was left. Run needs it to know what to
  // reopen.
  expect(session.getState()).toMatchObject({ isLostScreenKept: true, activeConfig })
  await session.getState().runQuery()
  expect(session.getState()).toMatchObject({ connectionState: 'connected', activeConfig })
  expect(bridge.calls.filter(({ name }) => name === 'query.run')).toHaveLength(1)
  const opened = bridge.calls.filter(({ name }) => name === 'vault.connectById')
  expect(opened.map(({ args }) => args)).toEqual([
    ['a', false],
    ['a', true], // with the role that was chosen
  ])

  session.getState().handleWorkerReset()
  delete bridge.answers['vault.connectById']
  // Starts a reconnect of the lost session and lets the user choose while it is unanswered. The
  // choice is awaited before the connect fails, so it has to take effect without waiting for that
  // answer.
  const duringConnect = async (choose: () => Promise<void>) => {
    const again = session.getState().connectSaved('a')
    const silent = await bridge.held('vault.connectById')
    await choose()
    silent.fail('The connect was cancelled.')
    await again
  }
  // Stopping gives up the attempt alone, so the screen of the lost session stays. The disconnect
  // below interrupts the same kind of attempt but also clears the screen and activeConfig.
  await duringConnect(session.getState().stopConnect)
  expect(session.getState()).toMatchObject({ connectionState: 'idle', isLostScreenKept: true })
  expect(bridge.calls.at(-1)).toMatchObject({ name: 'conn.disconnect', args: [true] })
  await duringConnect(session.getState().disconnect)
  expect(session.getState()).toMatchObject({
    connectionState: 'idle',
    isLostScreenKept: false,
    activeConfig: null,
  })
})

test('a table is read again once its lost connection is back, also if the user went on meanwhile', async () => {
  const result = { columns: [], rows: [[1]], rowCount: 1, durationMs: 1 }
  const { session, bridge } = await openSessionStore({ 'query.run': () => result })
  await session.getState().connectSaved('a')
  await session.getState().openTable('public', 't')
  // Counts the reads of table rows by the LIMIT in their SQL, which leaves out other traffic on
  // the bridge.
  const reads = () => bridge.calls.filter(({ args }) => /LIMIT/.test(String(args[0]))).length
  // Polled, because the read may be sent after openTable has resolved.
  await expect.poll(reads).toBe(1)
  const { reopenLost } = session.getState()
  // The connection really comes back, but the caller is told false, as if the user had moved on.
  // The table must be read again all the same: one read from opening it and one after the
  // reconnect make 2. The original function is taken out beforehand, or the wrapper would call
  // itself.
  session.setState({ reopenLost: () => reopenLost().then(() => false) }) // after another key
  session.getState().handleWorkerReset()
  await session.getState().runQuery()
  expect(reads()).toBe(2)
  expect(session.getState().tabs.at(-1)).toMatchObject({ kind: 'table', queryError: null })
})

test('a failed connect tells its cause', async () => {
  const words = { title: 'Wrong password', detail: 'me was refused.' }
  const diagnosis = { cause: 'auth', ...words, fixes: [], raw: '' }
  // The diagnosis travels inside the message of an ordinary Error. The store has to recover the
  // whole object from it, and joins title and detail into the sentence shown: "Wrong password."
  // and "me was refused."
  const { session } = await openSessionStore({
    'vault.connectById': () => Promise.reject(new Error(connectErrorMessage(diagnosis))),
  })
  await session.getState().connectSaved('a')
  expect(session.getState()).toMatchObject({
    connectionState: 'error',
    connectionError: 'Wrong password. me was refused.',
    connectionDiagnosis: diagnosis,
    activeConfig: null,
  })
})

test('what a pooler rules out is said once, and not offered', async () => {
  const { session, bridge } = await openSessionStore()
  // Imported once the store is open, since these modules must read the state of this very store.
  const { useUpdateToasts } = await import('../use-update-toasts')
  const { commandAvailable } = await import('../../commands/command-available')
  const { shownPanel } = await import('../../sidebar/right-rail/shown-panel')
  // Connects with the given pooling added to the answer and collects what the interface then
  // offers. The plain answer is put back afterwards, so that the wrappers of successive calls do
  // not nest.
  const open = async (id: string, pooling?: string) => {
    const direct = bridge.answers['vault.connectById'] as (id: string) => { info: object }
    bridge.answers['vault.connectById'] = (id: string) => {
      const answer = direct(id)
      return { ...answer, info: { ...answer.info, pooling } }
    }
    await session.getState().connectSaved(id)
    bridge.answers['vault.connectById'] = direct
    return {
      restores: commandAvailable('restore', 'postgres', true),
      panel: shownPanel('role', 'postgres', session.getState().pooling),
      toasts: useUpdateToasts.getState().toasts.map(({ title }) => title),
    }
  }
  const toasts = ['A pooler stands before this server']
  expect(await open('a', 'transaction')).toEqual({ restores: false, panel: 'details', toasts })
  // Without a pooler the restore command and the role panel return, and the notice about the
  // earlier connection is gone.
  expect(await open('b')).toEqual({ restores: true, panel: 'role', toasts: [] })
  // The limits apply again on the second visit to a, but the notice does not reappear.
  expect(await open('a', 'transaction')).toMatchObject({ restores: false, toasts: [] })
})

test('staged edits hold a connect until the user has decided', async () => {
  const { session, bridge } = await openSessionStore()
  await session.getState().connectSaved('a')
  session.setState({ pendingEditsByTab: new Map([['t', [edit]]]) })
  // Resolves without connecting: the request is parked in connectionActionGate until
  // resolveConnectionAction or cancelConnectionAction settles it.
  await session.getState().connectSaved('b')
  expect(session.getState()).toMatchObject({
    activeConfig: { id: 'a' },
    connectionActionGate: { kind: 'connectSaved', id: 'b' },
  })

  // Cancelled while the commit runs: it may end, but nothing follows.
  const commit = vi.fn(async () => {
    // The gate is withdrawn while the commit is still running. The edits are gone afterwards, so
    // nothing but the cancelled gate keeps the connect to b from going ahead.
    session.getState().cancelConnectionAction()
    session.setState({ pendingEditsByTab: new Map() })
  })
  session.setState({ commitPendingEdits: commit })
  await session.getState().resolveConnectionAction('commit')
  expect(session.getState().activeConfig?.id).toBe('a')

  session.setState({ pendingEditsByTab: new Map([['t', [edit]]]) })
  const [tab] = session.getState().tabs
  const running = { phase: 'running', since: 0, startedAt: 0 } as const
  // A running query is a second thing to lose, one that the gate did not mention when it was
  // opened for the edits.
  session.setState({ tabs: [{ ...tab!, kind: 'sql', queryLifecycle: running }] })
  const discard = () => session.getState().resolveConnectionAction('discard')
  await session.getState().connectSaved('b')
  // The first discard does not leave yet. It names the running query in loss and waits for a
  // further answer, with the edits still in place.
  await discard()
  expect(session.getState().connectionActionGate?.loss).toContain('a query that is still running')
  session.getState().cancelConnectionAction() // whoever stays keeps the edits
  expect(session.getState().pendingEditsByTab.size).toBe(1)
  await session.getState().connectSaved('b')
  // After the cancel the question starts afresh, so it again takes two discards: one that brings
  // up the running query and one that accepts losing it.
  await discard()
  await discard()
  expect(session.getState()).toMatchObject({
    activeConfig: { id: 'b' },
    connectionActionGate: null,
  })
  expect(session.getState().pendingEditsByTab.size).toBe(0)
  // One call opened a and one opened b. The attempts that were held or cancelled never reached the
  // bridge.
  expect(bridge.calls.filter(({ name }) => name === 'vault.connectById')).toHaveLength(2)
})

test('whoever leaves while the edits are being saved is only asked if some are left', async () => {
  const { session } = await openSessionStore()
  const { noteSave } = await import('../tabs/saves-of-tabs') // of this store
  await session.getState().connectSaved('a')
  session.setState({ pendingEditsByTab: new Map([['t', [edit]]]), committingTabs: ['t'] })
  let answer!: () => void
  // Registers a save that stays open until answer is called, so the connect to b arrives in the
  // middle of it.
  void noteSave('t', new Promise<void>((resolve) => (answer = resolve)))
  await session.getState().connectSaved('b')
  expect(session.getState().connectionActionGate).not.toBeNull()

  // The edits are cleared before the save settles, because what is left at that moment decides
  // whether the question remains. With none left, the connect to b goes on by itself, without
  // resolveConnectionAction.
  session.setState({ pendingEditsByTab: new Map(), committingTabs: [] })
  answer()
  await expect.poll(() => session.getState().activeConfig?.id).toBe('b')
  expect(session.getState().connectionActionGate).toBeNull()
})

test('the edits of a lost session come back with their connection, and only another one is asked about', async () => {
  const { session } = await openSessionStore()
  await session.getState().connectSaved('a')
  const { activeTabId, tabs } = session.getState()
  session.setState({ pendingEditsByTab: new Map([[activeTabId, [edit]]]) })
  session.getState().handleWorkerReset()
  await session.getState().connectSaved('b')
  expect(session.getState()).toMatchObject({
    connectionState: 'idle',
    connectionActionGate: { kind: 'connectSaved', id: 'b' },
  })
  session.getState().cancelConnectionAction()

  // The same connection is no loss for the edits, so no gate opens. The connect to b was never
  // carried out, hence this is the second generation: the edit moves from 1 to 2 and stays under
  // its old tab id.
  await session.getState().connectSaved('a')
  expect(session.getState()).toMatchObject({
    connectionState: 'connected',
    connectionActionGate: null,
    activeTabId,
    pendingEditsByTab: new Map([[activeTabId, [{ ...edit, connectionGen: 2 }]]]),
  })
  expect(session.getState().tabs.map(({ id }) => id)).toEqual(tabs.map(({ id }) => id))
})

test('edits of a lost session are not committed to another database under the same name', async () => {
  const { session } = await openSessionStore()
  await session.getState().connectSaved('a')
  session.setState({ pendingEditsByTab: new Map([['t', [edit]]]) })
  session.getState().handleWorkerReset()
  const [a] = session.getState().savedConnections
  // The id and name stay the same while the database differs, so comparing ids would not be enough
  // to recognise the place where the edits belong.
  session.setState({ savedConnections: [{ ...a!, database: 'elsewhere' }] })
  await session.getState().connectSaved('a')

  const commit = vi.fn(async () => {})
  session.setState({ commitPendingEdits: commit })
  // The gate stays open with a refusal instead of running the commit, which would write the edits
  // into the wrong database.
  await session.getState().resolveConnectionAction('commit')
  expect(commit).not.toHaveBeenCalled()
  expect(session.getState()).toMatchObject({
    connectionState: 'idle',
    connectionActionGate: { id: 'a', refusal: expect.stringContaining('Connect to a again') },
  })
})

test('discarded edits come back after a reconnect, but never on another server', async () => {
  const { session } = await openSessionStore({
    'conn.connect': () => ({ serverVersion: '16', engine: 'postgres', connectionGen: 3 }),
  })
  const { discardEdits } = await import('../../grid/cells/discard-edits')
  const { useUpdateToasts } = await import('../use-update-toasts')
  // Looks the action up anew at each call, since the toast may have been replaced or dismissed in
  // between.
  const undo = () => useUpdateToasts.getState().toasts[0]?.actions[0]
  await session.getState().connectSaved('a')
  const tabId = session.getState().activeTabId
  session.setState({ pendingEditsByTab: new Map([[tabId, [edit]]]) })
  discardEdits()
  await session.getState().connectSaved('a')
  // The edits were discarded under generation 1 but return with 2, that of the connection now
  // open.
  undo()!.run()
  expect(session.getState().pendingEditsByTab.get(tabId)).toMatchObject([{ connectionGen: 2 }])

  discardEdits()
  await session.getState().disconnect()
  const [a] = session.getState().savedConnections
  // Same id, other host: the offer to undo must disappear, or the edits could be restored against
  // a server they were not made on.
  await session.getState().connect({ ...a!, host: 'elsewhere' })
  expect(session.getState().activeConfig?.host).toBe('elsewhere')
  expect(undo()).toBeUndefined()
})

test('edits that were committed into an open transaction are not lost by leaving', async () => {
  const { session, bridge } = await openSessionStore()
  await session.getState().connectSaved('a')
  session.setState({
    txnState: 'active',
    pendingEditsByTab: new Map([['t', [edit]]]),
    // Stands for a commit that empties the staged edits but leaves the transaction open, as
    // txnState stays active.
    commitPendingEdits: async () => session.setState({ pendingEditsByTab: new Map() }),
  })
  await session.getState().disconnect()
  // A database rolls back an open transaction when its session ends, so leaving now would undo
  // what was just committed. The disconnect is therefore dropped, the gate closes, and a toast
  // tells the user about the transaction.
  await session.getState().resolveConnectionAction('commit')
  expect(bridge.calls.map(({ name }) => name)).not.toContain('conn.disconnect')
  expect(session.getState()).toMatchObject({ txnState: 'active', connectionActionGate: null })
  const { useUpdateToasts } = await import('../use-update-toasts')
  expect(useUpdateToasts.getState().toasts[0]?.detail).toContain('transaction')
})
