/*
 * Checks which commands are offered on each engine, what `runCommand` answers, and what some
 * commands do to tabs, overlays and files. Each test starts from a store connected through
 * `openCommands`, which can put another engine in place. Commands do not hand back their promises,
 * so the tests of saving poll for the result.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../tests/support/session-store'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { CommandId } from '../../shared/keymap/command-id'
import { SchemaInfo } from '../../shared/schema/schema-info'

afterEach(() => vi.unstubAllGlobals())

async function openCommands(engine?: ConnectionEngine) {
  const { session, bridge } = await openSessionStore()
  const { runCommand } = await import('./run-command')
  const { commandAvailable } = await import('./command-available')
  await session.getState().connectSaved('a')
  // Only the engine in the configuration changes; the connection stays the one made above.
  session.setState(({ activeConfig }) => ({
    ...(engine && activeConfig && { activeConfig: { ...activeConfig, engine } }),
  }))
  // Without an engine this asks as if nothing were connected, although the store is.
  const available = (id: CommandId) => commandAvailable(id, engine, engine !== undefined)
  return { session, bridge, runCommand, available }
}

/**
 * Filtering keeps this order, so the expected lists below must follow it.
 */
const commands = [
  ...(['palette', 'refresh', 'runQuery', 'erDiagram', 'safeRun', 'sqliteBackup'] as const),
  ...(['redisKeyspace', 'attachPostgres'] as const),
]

// `attachPostgres` is in no list: the engine `duckdb` alone does not make a data file session.
test.each([
  [undefined, ['palette']],
  ['postgres', ['palette', 'refresh', 'runQuery', 'erDiagram', 'safeRun']],
  ['sqlite', ['palette', 'refresh', 'runQuery', 'erDiagram', 'sqliteBackup']],
  ['duckdb', ['palette', 'refresh', 'runQuery']],
  ['redis', ['palette', 'refresh', 'redisKeyspace']],
  ['opensearch', ['palette', 'refresh']],
] as const)('what is offered on %s', async (engine, expected) => {
  const { available } = await openCommands(engine)
  expect(commands.filter(available)).toEqual(expected)
})

test('a command tells whether it had anything to do', async () => {
  const { session, runCommand } = await openCommands('postgres')
  const { setCanvasMode, openTable } = session.getState()
  expect(runCommand('toggleRightSidebar')).toBe(true)
  expect(session.getState().rightPanelMode).toBeNull()
  setCanvasMode('settings')
  // This command itself returns false outside the database view; the next two are refused before
  // they start, because of `seesTab`.
  expect(runCommand('toggleRightSidebar')).toBe(false)
  expect(runCommand('runQuery')).toBe(false) // its tab is out of sight
  expect(runCommand('closeTab')).toBe(false)

  // Not awaited: the checks below need only the active table tab, not its rows. `saveFileAs` is
  // for SQL tabs and so has nothing to do.
  void openTable('public', 'orders')
  expect(runCommand('commitEdits')).toBe(false) // no staged edits
  expect(runCommand('saveFileAs')).toBe(false)

  await session.getState().disconnect()
  const connectionOnly = ['runQuery', 'closeTab', 'disconnect'] as const
  expect(connectionOnly.map((id) => runCommand(id))).toEqual([false, false, false])
})

test('a diagram shows the database that was connected to', async () => {
  const { session, runCommand } = await openCommands('mysql')
  // There is no `public` schema and no open table, so the current schema decides. Taking the first
  // one would show `archive`.
  const schema = SchemaInfo.parse(schemaOf('archive', 'shop'))
  session.setState({ schema, currentSchema: 'shop' })
  runCommand('erDiagram')
  expect(session.getState().tabs.at(-1)?.title).toBe('Diagram · shop')
})

test('the menu closes no dialog that may be at work', async () => {
  const { runCommand } = await openCommands('postgres')
  const { useWorkbench } = await import('../store/use-workbench')
  const openAfterTwo = (id: CommandId) => {
    runCommand(id)
    runCommand(id)
    return useWorkbench.getState().overlay
  }
  // `backup` only ever opens, so the second call leaves it there.
  expect(openAfterTwo('backup')).toBe('backup')
  // The first call replaces the backup overlay, the second finds the cheat sheet open and closes
  // it.
  expect(openAfterTwo('cheatSheet')).toBeNull()
})

test('a tab is chosen by its place among those that can be seen', async () => {
  const { session, runCommand } = await openCommands('postgres')
  const { selectTabAt } = await import('./visible-tabs')
  const { openSqlInNewTab } = session.getState()
  const first = session.getState().activeTabId
  const [second, third] = [openSqlInNewTab('b'), openSqlInNewTab('c')]
  const active = () => session.getState().activeTabId

  // Places count from 0. With three tabs, 1 is the second, 4 is past the end and changes nothing,
  // and 8 stands for the last tab however many there are.
  selectTabAt(1)
  expect(active()).toBe(second)
  selectTabAt(4)
  expect(active()).toBe(second)
  selectTabAt(8)
  expect(active()).toBe(third)
  // Cycling wraps round: after the third tab comes the first, and before the first the third.
  runCommand('nextTab')
  expect(active()).toBe(first)
  runCommand('prevTab')
  expect(active()).toBe(third)

  // Redis shows one SQL tab, its overview.
  session.setState(({ activeConfig }) => ({ activeConfig: { ...activeConfig!, engine: 'redis' } }))
  // The other two tabs still exist but are not counted, so the last visible one is the first tab.
  selectTabAt(8)
  expect(active()).toBe(first)
  // Without it, the way back to the server's figures would be gone.
  expect(runCommand('closeTab')).toBe(false)
  expect(session.getState().tabs.map(({ id }) => id)).toContain(first)
})

test('what is typed while a file is being written stays modified', async () => {
  const { session, runCommand } = await openCommands('postgres')
  const { isTabDirty } = await import('../store/tabs/is-tab-dirty')
  const { useUpdateToasts } = await import('../store/use-update-toasts')
  // Stands for typing during the write: the save began with `select 1`, but the editor holds
  // `select 12` when it ends. Marking the tab as saved then would hide the difference.
  const write = vi.fn(async () => session.getState().setSql('select 12'))
  const file = { write, close: async () => {}, abort: async () => {} }
  const handle = { name: 'work.sql', createWritable: async () => file }
  Object.assign(window, { showSaveFilePicker: async () => handle })
  const tab = () => session.getState().tabs.find(({ id }) => id === session.getState().activeTabId)!

  session.getState().setSql('select 1')
  runCommand('commitEdits')
  await vi.waitFor(() => expect(tab().title).toBe('work.sql'))
  expect(isTabDirty(tab())).toBe(true)

  // Fails once, and without changing the text. The failure has to arrive as a toast, since
  // `runCommand` has already returned.
  write.mockRejectedValueOnce(new Error('The disk is full.'))
  runCommand('commitEdits')
  await vi.waitFor(() =>
    expect(useUpdateToasts.getState().toasts).toMatchObject([
      { title: 'work.sql was not saved', detail: 'The disk is full.' },
    ]),
  )
  expect(isTabDirty(tab())).toBe(true)
})
