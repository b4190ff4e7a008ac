// Runs a command by its name, wherever it was called from: keys, the application menu, the
// palette, the editor or a button.

import { engineCaps } from '../../shared/engines/engine-caps'
import type { CommandId } from '../../shared/keymap/command-id'
import { keyeventPattern } from '../../shared/redis/keyevent-pattern'
import type { Session } from '../store/session/session'
import { activeTab } from '../store/tabs/patch-tab'
import { editsOf } from '../store/edits/edits-by-tab'
import { finishOpenEditor } from '../store/tables/open-editor'
import { pickAndOpenDataFiles, useDataFiles } from '../store/data-files/use-data-files'
import { useStructureDialogs, type StructureDialog } from '../store/structure/use-structure-dialogs'
import { isSplit } from '../store/tabs/pane-layout'
import { usePanes } from '../store/panes/use-panes'
import { useMigrationDialog } from '../store/structure/use-migration-dialog'
import { useSupportBundle } from '../store/support/use-support-bundle'
import { useSession } from '../store/use-session'
import { ask, chooseWorkspace } from '../store/workspace/use-workspace'
import { useWorkbench, type Overlay } from '../store/use-workbench'
import { openViewWithKeys } from '../ui/focus-work'
import { askAboutSql, toggleAssistant } from './assistant-commands'
import { commandAvailable, engineOf } from './command-available'
import { commandFacts } from './command-facts'
import { openSqlFileInTab, saveActiveSqlTab } from './sql-file-commands'
import { tellNothingToExport } from './tell-why-not'
import { cycleTab, overviewTab, selectTabAt } from './visible-tabs'

const DEFAULT_FONT_SIZE = 13

/** Whether the command may run now. It may still find nothing to do. */
export function offersCommand(id: CommandId): boolean {
  const engine = engineOf()
  if (!commandAvailable(id, engine, engine !== undefined)) return false
  const { canvasMode, activeTabId } = useSession.getState()
  const { seesTab, ofSplit } = commandFacts[id]
  if (seesTab && canvasMode !== 'database') return false
  if (id === 'closeTab' && overviewTab()?.id === activeTabId) return false
  return !ofSplit || isSplit(usePanes.getState())
}

/**
 * Whether the command was performed, or at least begun: it may be unavailable now, or have nothing to do. The
 * operation itself reports what fails later.
 */
export function runCommand(id: CommandId): boolean {
  if (!offersCommand(id)) return false
  // Finishes what is being typed into a cell: it is part of what is saved, and would be lost with its tab.
  if (!finishOpenEditor() && id === 'commitEdits') return true
  const outcome = commands[id](useSession.getState())
  if (outcome instanceof Promise) {
    outcome.catch((error) => console.error(`[ketrel] command ${id} failed`, error))
  }
  return outcome !== false
}

/** Returns false when there was nothing to do. The caller does not wait for a promise. */
type Command = (session: Session) => unknown

const commands: Readonly<Record<CommandId, Command>> = {
  palette: (session) => session.togglePalette(),
  cheatSheet: () => toggleOverlay('cheatSheet'),
  settings: (session) => toggleCanvas(session, 'settings'),
  supportBundle: () => useSupportBundle.getState().openDialog(),
  toggleTheme: (session) => session.toggleTheme(),
  toggleEditMode: (session) => session.toggleEditMode(),
  // At once, and not only when the disk has it: others may see the screen already.
  presentationMode: (session) =>
    session.changeSettings(({ presentationMode }) => ({ presentationMode: !presentationMode })),

  newConnection: (session) => session.openDialog(),
  openConnectionString: () => ask({ kind: 'connectionString' }),
  openWorkspace: () => chooseWorkspace(),
  openDataFile: () => pickAndOpenDataFiles(),
  attachPostgres: () => useDataFiles.setState({ attachOpen: true }),
  disconnect: (session) => session.disconnect(),

  runQuery: (session) => session.runQuery(),
  runQueryAll: (session) => session.runQuery({ all: true }),
  safeRun: (session) => session.runSafeRun(),
  cancelQuery: (session) => session.cancelQuery(),
  formatSql: (session) => session.formatActiveSql(),
  exportCsv: () => requestExport('csv'),
  exportJson: () => requestExport('json'),
  refresh,

  newTab: () => usePanes.getState().addTab(),
  closeTab: (session) => session.requestCloseTabs([session.activeTabId]),
  nextTab: () => cycleTab(1),
  prevTab: () => cycleTab(-1),
  selectTab: () => selectTabAt(0),
  openFile: () => openSqlFileInTab(),
  commitEdits,
  saveFileAs: (session) => activeTab(session)?.kind === 'sql' && saveActiveSqlTab(true),

  splitPane(session) {
    session.setCanvasMode('database')
    usePanes.getState().splitRight()
  },
  closePane: () => usePanes.getState().closePane(),
  nextPane: () => usePanes.getState().switchPane(),
  prevPane: () => usePanes.getState().switchPane(),

  toggleSidebar: (session) => session.toggleSidebar(),
  toggleEditor: (session) => session.toggleEditor(),
  toggleAi: toggleAssistant,
  askAi: askAboutSql,
  toggleRightSidebar: (session) =>
    session.canvasMode === 'database' &&
    session.setRightPanelMode(session.rightPanelMode === null ? 'details' : null),
  history: (session) => toggleCanvas(session, 'history'),
  monitor: (session) => toggleCanvas(session, 'monitor'),

  checkMigration: () => useMigrationDialog.getState().show(),
  async compareResults() {
    const { useCompare } = await import('../store/compare/use-compare')
    openViewWithKeys(() => useCompare.getState().open())
  },
  notebook: () => openOverlay('notebook'),
  dbSearch: () => toggleOverlay('dbSearch'),
  schemaDiff: () => openOverlay('schemaDiff'),
  codegen: () => openOverlay('codegen'),
  roles: () => openOverlay('roles'),
  backup: () => openOverlay('backup'),
  restore: () => openOverlay('restore'),
  sqliteBackup: () => openOverlay('sqliteBackup'),
  newTable: (session) => openStructureDialog(session, 'createTable'),
  newView: (session) => openStructureDialog(session, 'createView'),
  importData: (session) => openStructureDialog(session, 'import'),

  erDiagram(session) {
    session.setCanvasMode('database')
    openViewWithKeys(() => session.openErDiagram({ schema: diagramSchema(session) }))
  },

  pgListen(session) {
    session.setCanvasMode('database')
    openViewWithKeys(() => session.openPgListen())
  },

  redisKeyspace(session) {
    session.setCanvasMode('database')
    openViewWithKeys(() => session.openRedisPubsub(keyeventPattern(session.redisDb), true))
  },

  wordWrap() {
    const { wordWrap, setWordWrap } = useWorkbench.getState()
    setWordWrap(!wordWrap)
  },
  fontBigger: (session) => setFontSize(session, session.settings.editorFontSize + 1),
  fontSmaller: (session) => setFontSize(session, session.settings.editorFontSize - 1),
  fontReset: (session) => setFontSize(session, DEFAULT_FONT_SIZE),
}

function toggleCanvas(session: Session, mode: 'settings' | 'history' | 'monitor'): void {
  if (session.canvasMode === mode) session.closePage()
  else openViewWithKeys(() => session.setCanvasMode(mode))
}

/** Opens an overlay, but never closes it: the application menu can be used above a dialog whose work is under way. */
function openOverlay(overlay: Overlay): void {
  useWorkbench.getState().setOverlay(overlay)
}

function toggleOverlay(overlay: Overlay): void {
  const { overlay: open, setOverlay } = useWorkbench.getState()
  setOverlay(open === overlay ? null : overlay)
}

/** Asks the footer of the result that is shown to export it. It answers by taking the event for itself. */
function requestExport(kind: 'csv' | 'json'): void {
  const request = new CustomEvent('ketrel:export', { detail: { kind }, cancelable: true })
  if (window.dispatchEvent(request)) tellNothingToExport()
}

/** Saves what the active tab holds: an editor's text to its file, a table's staged edits to the database. */
function commitEdits(session: Session): boolean {
  const tab = activeTab(session)
  if (tab?.kind === 'sql') {
    void saveActiveSqlTab()
    return true
  }
  if (editsOf(session.pendingEditsByTab, tab?.id).length === 0) return false
  session.commitPendingEdits().catch(() => {}) // the failure is shown beside the edits
  return true
}

function refresh(session: Session): boolean {
  if (engineOf() === 'opensearch') {
    void session.refreshOsOverview()
    return true
  }
  if (engineOf() === 'redis') {
    void session.refreshRedisOverview()
    void session.scanRedisKeys()
    return true
  }
  if (!engineCaps(engineOf()).sql) return false
  if (activeTab(session)?.kind === 'table') session.refreshTable()
  else void session.refreshSchema()
  return true
}

function openStructureDialog(session: Session, kind: StructureDialog['kind']): void {
  const schema = session.currentSchema ?? session.schema?.schemas[0]?.name ?? 'public'
  const { open } = useStructureDialogs.getState()
  open(kind === 'import' ? { kind, schema, table: null } : { kind, schema })
}

function diagramSchema(session: Session): string {
  const { schema, activeTable, currentSchema } = session
  const schemas = schema?.schemas.map(({ name }) => name) ?? []
  const tab = activeTab(session)
  const chosen = (tab?.kind === 'table' ? tab.tableSchema : undefined) ?? activeTable?.schema
  if (chosen !== undefined) return chosen
  // The first one on MySQL is any database of the server, not the one that was connected to.
  return schemas.includes('public') ? 'public' : (currentSchema ?? schemas[0] ?? 'public')
}

function setFontSize({ settings, updateSettings }: Session, wanted: number): void {
  const editorFontSize = Math.min(24, Math.max(10, wanted))
  if (editorFontSize !== settings.editorFontSize) void updateSettings({ editorFontSize })
}
