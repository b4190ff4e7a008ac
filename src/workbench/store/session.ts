// What the page knows of the open connection and what it can do with it: the shape of the session store.
// Each slice is built in the file of its name; a field or an action is declared here once.

import type { StoreApi } from 'zustand'
import type {
  ConnectDiagnosisSchema,
  ConnectTestResult,
} from '../../shared/connections/connect-test'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { ConnectionRecovered } from '../../shared/connections/connection-recovered'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import type { HistoryEntry } from '../../shared/history/query-history'
import type { TxnState } from '../../shared/history/txn-state'
import type { PgNotice } from '../../shared/results/query-result'
import type { SchemaInfo } from '../../shared/schema/schema-info'
import type { SettingsPatch } from '../../shared/settings/settings-patch'
import type { ConnectionTag, SettingsShape } from '../../shared/settings/settings-shape'
import type { EditConflictReview, PendingEdits, PendingEditsError } from './edits/pending-edit'
import type { SafeRunState } from './safe-run/safe-run-state'
import type { TableFilter, TabViewMode, WorkbenchTab } from './tabs/workbench-tab'

export type Session = ConnectionSlice &
  SchemaSlice &
  QuerySlice &
  TableSlice &
  TabsSlice &
  RolesSlice &
  SavedQueriesSlice &
  SettingsSlice &
  HistorySlice &
  ProdGateSlice &
  SafeRunSlice &
  UiSlice

/** Merges at the top level; listeners run at once, with the new and the previous record. */
export type SessionSet = StoreApi<Session>['setState']
export type SessionGet = StoreApi<Session>['getState']
export type SessionStore = StoreApi<Session>

/** Makes a slice; `store` is for slices that listen to changes. */
export type SliceOf<Slice> = (set: SessionSet, get: SessionGet, store: SessionStore) => Slice

export interface ConnectionSlice {
  // Without its password. Every session has a record of its own, which a recovery keeps: an answer
  // belongs to the open session while this is the record that was there when it was asked for.
  activeConfig: ConnectionConfig | null
  connectionState: 'idle' | 'connecting' | 'connected' | 'error'
  tried: Pick<ConnectionConfig, 'id' | 'name'> | null // what a connect was last asked for
  connectionError: string | null
  connectionDiagnosis: ConnectDiagnosisSchema | null
  serverVersion: string | null
  connectionGen: number // 0 without a session
  /** Held back by staged edits or an open transaction. `refusal` tells why the edits cannot be committed on this way. */
  connectionActionGate:
    | (ConnectionActionGate & {
        readonly refusal?: string
        readonly endsTransaction?: true
        readonly reconnects?: boolean
      })
    | null
  savedConnections: readonly ConnectionConfig[] // most recently updated first

  testConnection(
    config: ConnectionConfig,
    ssh: ConnectionSshConfig | null | undefined,
  ): Promise<ConnectionTestOutcome>
  connect(config: ConnectionConfig): Promise<void>
  connectSaved(id: string): Promise<void>
  disconnect(): Promise<void>
  handleWorkerReset(): void
  handleConnectionRecovered(event: ConnectionRecovered): void
  loadSavedConnections(): Promise<void>
  saveConnectionOnly(config: ConnectionConfig): Promise<void>
  duplicateSaved(id: string): Promise<ConnectionConfig>
  deleteSaved(id: string): Promise<void>
  editConnection(id: string): Promise<void>
  resolveConnectionAction(choice: 'commit' | 'discard'): Promise<void>
  cancelConnectionAction(): void
}

/** A connect or disconnect that waits, because staged edits or an open transaction would be lost. */
export type ConnectionActionGate =
  | { readonly kind: 'connect'; readonly config: ConnectionConfig }
  | { readonly kind: 'connectSaved'; readonly id: string }
  | { readonly kind: 'disconnect' }

export interface ConnectionTestOutcome extends Pick<ConnectTestResult, 'ok' | 'stages'> {
  readonly message: string
  readonly warning?: ConnectDiagnosisSchema | undefined
  readonly diagnosis?: ConnectDiagnosisSchema | undefined
}

export interface SchemaSlice {
  schema: SchemaInfo | null
  schemaLoading: boolean
  schemaError: string | null
  columnSchemas: ReadonlySet<string> // schemas whose columns, keys and indexes are loaded
  expandedSchemas: ReadonlySet<string>
  activeTable: { readonly schema: string; readonly name: string } | null

  refreshSchema(): Promise<void>
  ensureSchemaColumns(schema: string): Promise<void>
  ensureAllSchemaColumns(): Promise<void>
  toggleSchema(schema: string): void
}

export interface RolesSlice {
  activeRole: string | null // null for the login role
  roleError: string | null
  availableRoles: readonly string[]

  loadAvailableRoles(): Promise<void>
  setActiveRole(role: string | null): Promise<void>
}

export interface QuerySlice {
  txnState: TxnState

  setSql(sql: string, tabId?: string): void // of the active tab, unless one is named
  runQuery(options?: RunQueryOptions): Promise<void>
  setActiveResultIndex(index: number): void
  cycleActiveResult(delta: 1 | -1): void
  appendPgNotice(notice: PgNotice): void
  cancelQuery(): Promise<void>
  beginTxn(): Promise<void>
  commitTxn(): Promise<void>
  rollbackTxn(): Promise<void>
  formatActiveSql(): Promise<void>
}

export interface RunQueryOptions {
  readonly sql?: string // run this text unchanged: it was confirmed
  readonly base?: number // where it begins in the tab's text
  readonly mode?: RunMode
  readonly all?: boolean // the same as mode 'buffer'
}

/** 'smart' runs the selection when there is one, else the statement at the caret. */
export type RunMode = 'smart' | 'selection' | 'current' | 'buffer'

export interface TableSlice {
  pendingEditsByTab: PendingEdits
  pendingEditsBusy: boolean
  pendingEditsError: PendingEditsError | null
  commitInFlightIds: readonly string[]
  editConflicts: EditConflictReview | null
  editConflictsOpen: boolean

  openTable(
    schema: string,
    table: string,
    options?: { newTab?: boolean; preview?: boolean },
  ): Promise<void>
  openForeignRow(
    schema: string,
    table: string,
    column: string,
    value: unknown,
    more?: readonly { column: string; value: unknown }[],
  ): Promise<void>
  setPage(page: number): void
  setPageSize(size: number): void
  setSort(columnIndex: number): void
  setSelectedCell(cell: WorkbenchTab['selectedCell']): void
  toggleRowSelected(row: number): void
  setSelectedRows(rows: ReadonlySet<number>): void
  clearSelectedRows(): void
  setColumnWidth(columnIndex: number, width: number): void
  addFilter(filter: TableFilter): void
  updateFilter(id: string, patch: Partial<Omit<TableFilter, 'id'>>): void
  removeFilter(id: string): void
  clearFilters(): void
  setHiddenColumns(columns: ReadonlySet<string>): void
  toggleColumnHidden(column: string): void
  showAllColumns(): void
  toggleStickyColumn(column: string): void
  clearStickyColumns(): void
  refreshTable(): void

  updateCell(rowIndex: number, columnIndex: number, value: string | null): void
  updateCells(cells: readonly CellChange[]): {
    queued: number
    unchanged: number
    skipped: number
  }
  insertRow(values: Readonly<Record<string, string | undefined>>): void
  insertRows(rows: readonly Readonly<Record<string, string | null>>[]): number
  deleteRow(rowIndex: number): void
  deleteRows(rowIndexes: readonly number[]): void
  duplicateRow(rowIndex: number): Promise<void>
  updatePendingInsert(editId: string, column: string, value: string | null): void
  updatePendingInserts(
    changes: readonly { id: string; column: string; value: string | null }[],
  ): void
  discardPendingEdit(editId: string): void
  commitPendingEdits(options?: { tabId?: string; confirmed?: boolean }): Promise<void>
  revertPendingEdits(options?: { tabId?: string }): void
  resolveEditConflict(itemId: string, choice: 'mine' | 'theirs'): void
  closeEditConflicts(): void
  openEditConflicts(): void
}

export interface CellChange {
  readonly rowIndex: number
  readonly columnIndex: number
  readonly value: string | null
}

/** The tabs of a connection that was left, when storage could not bring all of them back. */
export interface TabsSetAside {
  readonly tabs: readonly WorkbenchTab[]
  readonly activeTabId: string
  readonly unsavedCount: number // of texts that would be gone with the window
}

export interface TabsSlice {
  tabs: readonly WorkbenchTab[] // never empty
  activeTabId: string
  tabsConnectionId: string | null // whose strip this is
  tabStripStored: boolean // false after a write of the strip failed
  tabsSetAside: ReadonlyMap<string, TabsSetAside> // by connection
  closeTabsRequest: CloseTabsRequest | null

  addTab(): void
  openSqlInNewTab(
    sql: string,
    options?: { title?: string; clean?: boolean; fileName?: string },
  ): string
  openErDiagram(scope: { schema?: string; tables?: readonly string[] }): void
  openPgListen(): void
  closeTab(id: string): void
  closeTabsNow(ids: readonly string[]): void
  requestCloseTabs(ids: readonly string[]): void
  confirmCloseTabs(): void
  cancelCloseTabs(): void
  duplicateTab(id: string): void
  renameTab(id: string, title: string): void
  renameActiveTab(title: string): void
  pinTab(id: string): void
  moveTab(id: string, index: number): void
  /** `sql` is the text that was saved, when the tab may have gone on since. */
  markTabClean(id: string, patch?: { title?: string; fileName?: string; sql?: string }): void
  setActiveTab(id: string): void
  setTabViewMode(mode: TabViewMode): void
}

export interface CloseTabsRequest {
  readonly ids: readonly string[]
  readonly dirtyTitles: readonly string[]
  readonly editCount?: number
}

export interface SavedQueriesSlice {
  saveCurrentTab(name: string): Promise<void>
  updateSavedQueryFromTab(id: string): Promise<void>
  updateSavedQuery(
    id: string,
    patch: { name?: string; folder?: string | null; favorite?: boolean },
  ): Promise<void>
  /** False when it was not stored. */
  saveSqlAsQuery(name: string, sql: string): Promise<boolean>
  deleteSavedQuery(id: string): Promise<void>
  openSavedQuery(id: string): void
}

export interface SettingsSlice {
  settings: SettingsShape // secrets are never in it

  loadSettings(): Promise<void>
  /** Sends new values and shows them once they are stored. Gives why they were not, or null. */
  updateSettings(patch: SettingsPatch): Promise<string | null>
  /** Shows new values at once and then stores them. For maps and lists, which grow from the present ones. */
  changeSettings(change: (settings: SettingsShape) => SettingsPatch): Promise<string | null>
  clearAiApiKey(): Promise<void>
  setSidebarWidth(width: number): void
  setRightSidebarWidth(width: number): void
  toggleSidebar(): Promise<void>
  toggleTheme(): Promise<void>
  toggleFavoriteSchema(connectionId: string, schema: string): Promise<void>
  toggleFavoriteTable(connectionId: string, schema: string, table: string): Promise<void>
  setConnectionTag(connectionId: string, tag: ConnectionTag | null): Promise<void>
}

export interface HistorySlice {
  history: readonly HistoryEntry[] // newest first
  historyFilter: HistoryFilter

  loadHistory(options?: Partial<HistoryFilter>): Promise<void>
  setHistoryFilter(patch: Partial<HistoryFilter>): void
  clearHistory(): Promise<void>
  deleteHistoryEntry(id: number): Promise<void>
  reuseHistoryQuery(sql: string): void
  saveHistoryAsSnippet(sql: string, name: string, connectionId?: string): Promise<boolean>
}

export interface HistoryFilter {
  readonly status: 'all' | 'ok' | 'error'
  readonly duration: 'all' | 'fast' | 'medium' | 'slow'
  readonly limit?: number
  readonly search?: string
  readonly connectionId?: string // absent: the open connection; empty: all
}

export interface ProdGateSlice {
  prodGate: ProdGate | null

  confirmProdGate(): void
  cancelProdGate(): void
  /** Resolves to true when the caller may run the text. */
  confirmUserSql(sql: string, options?: ConfirmOptions): Promise<boolean>
  confirmUserSqlDetailed(sql: string, options?: ConfirmOptions): Promise<ConfirmOutcome>
}

/** The one statement that waits for the user's confirmation. */
export interface ProdGate {
  readonly sql: string
  readonly tabId: string
  readonly kind?: 'commitEdits' | 'external' // absent for a run from the editor
  readonly reason: 'prod' | 'safe-mode'
  readonly summary?: string
  readonly base?: number // where the text begins in its tab
  readonly safe?: boolean // run it as a Safe Run
  readonly connectionGen: number
}

export interface ConfirmOptions {
  readonly force?: boolean // a write, whatever the text says
  readonly summary?: string
}

export type ConfirmOutcome =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: 'refused' | 'declined'; readonly message: string }

export interface SafeRunSlice {
  safeRun: SafeRunState | null

  noteSafeRunBlocked(tabId: string): void
  runSafeRun(options?: { sql?: string; base?: number; gated?: boolean }): Promise<void>
  commitSafeRun(): Promise<void>
  commitSafeRunPartial(): Promise<void>
  undoSafeRun(): Promise<void>
  rollbackSafeRun(reason?: 'user' | 'timeout' | 'tab'): Promise<void>
  dismissSafeRun(): Promise<void>
}

export interface UiSlice {
  canvasMode: CanvasMode
  currentSchema: string | null
  entityFilter: ReadonlySet<EntityKind>
  rightPanelMode: RightPanelMode | null // null hides the rail
  editMode: boolean // rows of table tabs may be edited
  dialogOpen: boolean // the connection editor
  dialogPrefill: ConnectionConfig | null
  dialogNonce: number // raised at each opening, which resets the form
  canvasModeBeforeConnections: CanvasMode
  paletteOpen: boolean
  deleteConfirmConnectionId: string | null

  openDialog(prefill?: ConnectionConfig): void
  closeDialog(): void
  setCanvasMode(mode: CanvasMode): void
  setPaletteOpen(open: boolean): void
  togglePalette(): void
  toggleEditMode(): void
  requestDeleteConnection(id: string | null): void
  setRightPanelMode(mode: RightPanelMode | null): void
  setCurrentSchema(schema: string | null): void
  toggleEntityFilter(kind: EntityKind): void
  toggleEditor(): void
  setEditorExpanded(expanded: boolean): void
}

export type CanvasMode = 'database' | 'connections' | 'history' | 'settings' | 'monitor'
export type RightPanelMode = 'details' | 'ai' | 'query' | 'role' | 'rls'
export type EntityKind =
  | 'table'
  | 'view'
  | 'matview'
  | 'foreign'
  | 'partitioned'
  | 'function'
  | 'procedure'
  | 'sequence'
  | 'type'
  | 'extension'
