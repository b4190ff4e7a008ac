/*
 * Runs the launch sequence against a session store with scripted bridge answers, and checks what
 * opens, which notices appear and which recovered work is resolved. Each test describes the
 * previous run to launchAfter, calls launch, and then reads the session, the toasts or the
 * recorded bridge calls. journalOf builds the recovered work, and press runs the action of a
 * toast. Anything that launch should find, such as changed answers or stored tabs, has to be in
 * place before it is called.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { LaunchRecoveryInfo, RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import type { PendingEdit } from '../../store/session/pending-edit'
import type { UpdateLaunchInfo } from '../../../shared/updates/update-status'

afterEach(() => vi.unstubAllGlobals())

/**
 * The answer after an ordinary start; launchAfter lays the fields that a test gives over it.
 */
const noUpdate = { resume: false, connectionId: null, outcome: 'none', version: null }

/**
 * Whatever a test leaves out stands for a quiet start: no update, no journals, a clean exit and no
 * workspace.
 */
interface PreviousRun {
  readonly update?: Partial<UpdateLaunchInfo>
  readonly journals?: RecoveryJournal[]
  readonly unclean?: boolean
  readonly settings?: object
  readonly workspace?: object
}

/** Two connections are saved, "a" and "b". */
async function launchAfter(previous: PreviousRun) {
  const { update, journals = [], unclean = false, settings, workspace = null } = previous
  // Each journal is announced, in the order given, and a cause is set only for an unclean exit.
  const crash: LaunchRecoveryInfo = {
    unclean,
    cause: unclean ? 'exit' : null,
    journals,
    hasLog: true,
    announce: journals.map(({ connectionId }) => connectionId),
  }
  const opened = await openSessionStore({
    'update.launchInfo': () => ({ ...noUpdate, ...update }),
    'recovery.launchInfo': () => crash,
    'recovery.resolve': () => undefined,
    'recovery.flush': () => true,
    'recovery.save': () => undefined,
    'workspace.current': () => workspace,
    'workspace.recents': () => [],
    'deepLink.takePending': () => [],
  })
  await opened.session.getState().updateSettings({ ...settings })
  // Imported once the store is open and the settings are in. An import at the top of the file
  // would run these modules before any of that exists.
  const { useUpdateToasts } = await import('../../store/use-update-toasts')
  const { launch } = await import('./launch')
  return {
    ...opened,
    launch: async () => {
      await launch()
      const { connectionState } = opened.session.getState()
      // launch may return while a connection is still being made. Waiting here lets the tests read
      // the tabs straight away; a launch that connects to nothing is not held up.
      if (connectionState === 'connecting') await connected(opened.session)
    },
    toasts: () => useUpdateToasts.getState().toasts,
    // Takes the first action with this label among all toasts. If there is none, the call throws
    // and the test fails.
    press: (label: string) =>
      useUpdateToasts
        .getState()
        .toasts.flatMap(({ actions }) => actions)
        .find((action) => action.label === label)!
        .run(),
  }
}

type Store = Awaited<ReturnType<typeof openSessionStore>>['session']
/**
 * The connection counts as ready when the tabs belong to it, which may be later than when
 * connecting began.
 */
const connected = (session: Store) =>
  vi.waitFor(() => expect(session.getState().tabsConnectionId).not.toBeNull())

/**
 * A strip of one SQL tab whose text names its connection, so that a test can tell whose work came
 * back. Of two journals, the one with the higher savedAt is the newer.
 */
function journalOf(connectionId: string, savedAt: number, sql = `from ${connectionId}`) {
  const tab = { kind: 'sql', title: 'work', sql }
  const strip = { v: 1, activeIndex: 0, tabs: [tab] } as const
  return {
    v: 1,
    savedAt,
    connectionId,
    connectionName: connectionId,
    txnActive: false,
    strip,
    edits: [],
  } as unknown as RecoveryJournal
}

// The third value is the id that must be active afterwards; undefined means that nothing may
// connect.
test.each([
  ['the last connection', { autoConnectOnLaunch: true, lastConnectionId: 'b' }, 'b'],
  ['none that was deleted', { autoConnectOnLaunch: true, lastConnectionId: 'gone' }, undefined],
  ['none without the setting', { autoConnectOnLaunch: false, lastConnectionId: 'b' }, undefined],
])('a launch opens %s', async (_which, settings, id) => {
  const { session, launch } = await launchAfter({ settings })
  await launch()
  expect(session.getState()).toMatchObject({ canvasMode: 'database' })
  expect(session.getState().activeConfig?.id).toBe(id)
})

test('the first launch shows the connection form', async () => {
  const { session, bridge, launch } = await launchAfter({})
  // Replaces the two saved connections after the store has opened but before launch runs.
  bridge.answers['vault.list'] = () => []
  await launch()
  expect(session.getState().canvasMode).toBe('connections')
})

test('after a crash the newest work comes back, and what was discarded does not', async () => {
  // "b" is the newest and is restored at once. "a" is offered next, and "gone", which is not among
  // the saved connections, waits behind it.
  const journals = [journalOf('b', 2), journalOf('a', 1), journalOf('gone', 0)]
  const { session, bridge, launch, toasts, press } = await launchAfter({ journals, unclean: true })
  await launch()
  expect(session.getState().activeConfig?.id).toBe('b')
  expect(session.getState().tabs.map(({ sql }) => sql)).toEqual(['from b'])
  expect(toasts().map(({ title, detail }) => [title, detail])).toEqual([
    [
      'Unsaved work from an earlier session',
      '1 tab from connection “a”. It comes back when you connect to it. (1 more after this.)',
    ],
    ['Ketrel closed unexpectedly', 'Restored 1 tab.'],
  ])

  press('Discard')
  expect(toasts().at(-1)?.detail).toMatch(/“gone”\. That connection is not saved here, but its SQL/)
  // This puts off the work of "gone", so the one toast left is the notice of the crash.
  press('Keep for later')
  expect(toasts()).toHaveLength(1)
  await session.getState().connectSaved('a')
  expect(session.getState().tabs.map(({ sql }) => sql)).not.toContain('from a')
  const resolved = bridge.calls.filter(({ name }) => name === 'recovery.resolve')
  // "b" is resolved because it was restored, "a" because it was discarded. "gone" was merely put
  // off, so no call names it.
  expect(resolved.map(({ args }) => args)).toEqual([
    ['b', false],
    ['a', false],
  ])
})

test('the SQL of a connection that was never saved can be opened in any other', async () => {
  const { session, bridge, launch, toasts, press } = await launchAfter({
    journals: [journalOf('unsaved', 1)],
    settings: { autoConnectOnLaunch: false },
  })
  await launch()
  expect(toasts()[0]?.detail).toMatch(/Connect to any SQL database to open its SQL\.$/)
  // With no connection open there is nowhere to put the SQL, so the action that opens it is not
  // offered yet.
  expect(toasts()[0]?.actions.map(({ label }) => label)).toEqual(['Keep for later', 'Discard'])
  await session.getState().connectSaved('a')
  const resolved = () => bridge.calls.filter(({ name }) => name === 'recovery.resolve')
  // Connecting alone must not use up the journal; it is resolved once its SQL has been opened.
  expect(resolved()).toEqual([])
  press('Open its SQL')
  const { tabs, activeTabId } = session.getState()
  expect(tabs.find(({ id }) => id === activeTabId)?.sql).toBe('from unsaved')
  await vi.waitFor(() => expect(resolved()[0]?.args).toEqual(['unsaved', false]))
  expect(toasts()).toEqual([])
})

test('of restored edits only these are discarded, and the notice goes once one has changed', async () => {
  const restoredEdit = (id: string) => ({
    tabIndex: 0,
    kind: 'update',
    schema: 'public',
    table: 't',
    pkValues: { id },
    column: 'name',
    oldValue: 'old',
    newValue: 'restored',
  })
  const journal = { ...journalOf('a', 1), edits: [restoredEdit('1'), restoredEdit('2')] }
  const { session, launch, toasts, press } = await launchAfter({
    journals: [journal as unknown as RecoveryJournal],
  })
  const { connectSaved } = session.getState()
  const staged = () => [...session.getState().pendingEditsByTab.values()].flat()
  // Replaces the whole map of staged edits with one entry, for the active tab.
  const stage = (edits: PendingEdit[]) =>
    session.setState(({ activeTabId }) => ({ pendingEditsByTab: new Map([[activeTabId, edits]]) }))
  await launch()
  await connectSaved('a')
  const restored = staged()
  expect(restored).toHaveLength(2)
  // An edit of the same row but another column, made after the restore. Discarding must leave it
  // alone.
  const later = { ...restored[0]!, id: 'later', column: 'other' }
  stage([...restored, later])

  press('Discard edits')
  expect(staged()).toEqual([later])
  expect(toasts().map(({ title }) => title)).toEqual(['Discarded 2 changes.'])
  press('Undo')
  // The two discarded edits return beside the later one.
  expect(staged()).toHaveLength(3)

  // Makes the next imports load new modules, so the second launch does not share toasts or session
  // with the first.
  vi.resetModules()
  const again = await launchAfter({ journals: [journal as unknown as RecoveryJournal] })
  await again.launch()
  await again.session.getState().connectSaved('a')
  expect(again.toasts()).toHaveLength(1)
  // Changes the value of the first edit and leaves the other as restored: one change is enough to
  // remove the notice.
  again.session.setState(({ pendingEditsByTab }) => ({
    pendingEditsByTab: new Map(
      [...pendingEditsByTab].map(([id, [first, ...others]]) => [
        id,
        [{ ...first!, newValue: 'changed' }, ...others],
      ]),
    ),
  }))
  expect(again.toasts()).toEqual([])
})

test('an offer goes when its work comes back', async () => {
  const journals = [journalOf('b', 2), journalOf('a', 1)]
  const { session, launch, toasts } = await launchAfter({ journals })
  await launch()
  await session.getState().connectSaved('b')
  // The offer for "b" has given way to the word that its tab was restored, and "a" is still on
  // offer.
  expect(toasts().map(({ detail }) => detail)).toEqual([
    '1 tab from connection “a”. It comes back when you connect to it.',
    'Restored 1 tab.',
  ])
})

test('work for another database than the connection now opens is not mixed into it', async () => {
  // The journal belongs to connection "a" but records another host than the saved connection has
  // now.
  const target = { engine: 'postgres', host: 'elsewhere', port: 1, database: 'a', user: 'me' }
  const journals = [{ ...journalOf('a', 1), target }]
  const { session, launch, toasts, press } = await launchAfter({ journals })
  await launch()
  await session.getState().connectSaved('a')
  expect(session.getState().tabs.map(({ sql }) => sql)).toEqual([''])
  expect(toasts().at(-1)?.title).toBe('Saved work belongs to a different database')
  press('Open its SQL')
  // The SQL opens in a tab of its own, and the blank tab stays as it was.
  expect(session.getState().tabs.map(({ title, sql }) => [title, sql])).toEqual([
    ['query-1.sql', ''],
    ['recovered-work', 'from a'],
  ])
})

test('a crash without any work is told, and leaves nothing behind', async () => {
  // A tab with nothing but a space does not count as work.
  const journals = [journalOf('a', 1, ' ')]
  const { bridge, launch, toasts } = await launchAfter({ journals, unclean: true })
  await launch()
  expect(toasts()).toMatchObject([{ detail: 'Nothing needed to be restored.' }])
  // The last call resolves without naming a connection, unlike the calls for a single journal.
  expect(bridge.calls.at(-1)).toMatchObject({ name: 'recovery.resolve', args: [] })
})

test('a restart for an update opens the connection and its tabs again, whatever crashed', async () => {
  const { session, storage, launch, toasts } = await launchAfter({
    update: { resume: true, connectionId: 'b', outcome: 'updated', version: '3.2.0' },
    journals: [journalOf('a', 1)],
    unclean: true,
    settings: { restoreWorkspace: false },
  })
  const strip = { v: 1, activeIndex: 0, tabs: [{ kind: 'sql', title: 'kept', sql: 'kept' }] }
  // The tabs of "b" are put in storage under its id. They must come back although restoring the
  // workspace is switched off, while the crashed work of "a" is merely offered.
  storage.items.set('ketrel.tabs.v1.b', JSON.stringify(strip))
  await launch()
  expect(session.getState().activeConfig?.id).toBe('b')
  expect(session.getState().tabs.map(({ sql }) => sql)).toEqual(['kept'])
  expect(toasts().map(({ title }) => title)).toEqual([
    'Updated to Ketrel 3.2.0',
    'Unsaved work from an earlier session',
  ])
})

test('nothing connects over a form that a link has just filled', async () => {
  const { session, launch, toasts } = await launchAfter({
    journals: [journalOf('a', 1)],
    unclean: true,
  })
  // Fills the form with "b" before launch, as a link would. The work of "a" may then be offered,
  // but must not open a connection.
  session.getState().openDialog(session.getState().savedConnections[1])
  await launch()
  expect(session.getState()).toMatchObject({ connectionState: 'idle', canvasMode: 'connections' })
  expect(session.getState().dialogPrefill?.id).toBe('b')
  expect(toasts()).toMatchObject([{ title: 'Unsaved work from an earlier session' }])
})

// The middle part of the id names the workspace, and the open one is 0123456789ab. The second case
// differs in that part alone.
test.each([
  ['of the open workspace', 'ws:0123456789ab:prod', 'ws:0123456789ab:prod'],
  ['but none of the same name in another one', 'ws:ffffffffffff:prod', undefined],
])('a restart for an update opens a connection %s again', async (_which, connectionId, opened) => {
  const { session, bridge, launch } = await launchAfter({
    update: { resume: true, connectionId, outcome: 'updated', version: '3.2.0' },
    workspace: { id: '0123456789ab', profiles: [{ id: 'prod', name: 'Production' }], queries: [] },
  })
  const config = { ...session.getState().savedConnections[0]!, id: 'ws:0123456789ab:prod' }
  bridge.answers['workspace.profileConfig'] = () => ({ config, needsPassword: false })
  bridge.answers['conn.connect'] = () => ({ serverVersion: '16', engine: 'postgres' })
  await launch()
  const isAsked = bridge.calls.some(({ name }) => name === 'workspace.profileConfig')
  // The final check would pass at once in the second case, where nothing is active to begin with.
  // This one shows that the profile was not even asked for.
  expect(isAsked).toBe(opened !== undefined)
  await vi.waitFor(() => expect(session.getState().activeConfig?.id).toBe(opened))
})
