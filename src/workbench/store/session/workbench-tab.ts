// One tab of the strip: an editor, a table, a diagram, or a screen of Redis or OpenSearch.
// A changed tab is always a new record, so a view that reads one tab is drawn again only for it.

import type { TxnState } from '../../../shared/history/txn-state'
import type { ErrorCode } from '../../../shared/errors/error-code'
import type { PgNotice, QueryResult } from '../../../shared/results/query-result'
import type { SavedTableFilter, SavedTableSort } from '../../../shared/settings/saved-query'
import type { SavedVariableValue } from '../../../shared/settings/variable-values'
import { IDLE_LIFECYCLE, type QueryLifecycle } from './query-lifecycle'
import type { RunMode } from './query'
import type { StructureEdits } from '../structure/structure-edits'

/** What the values of variables were asked for, and waits for them. Without `as`, it is a run. */
export interface VariablesAskedFor {
  readonly mode: RunMode
  readonly as?: 'safeRun' | 'plan'
}

export type TabKind =
  | 'sql'
  | 'table'
  | 'er-diagram'
  | 'pg-listen'
  | 'result-compare'
  | 'redis-key'
  | 'redis-cli'
  | 'redis-pubsub'
  | 'redis-analyze'
  | 'redis-slowlog'
  | 'redis-server'
  | 'os-index'
  | 'os-search'
  | 'os-sql'
  | 'os-console'

export type TableFilter = SavedTableFilter
export type TableSort = SavedTableSort
export type TabViewMode = 'data' | 'structure' | 'definition'

/** Character offsets into the tab's `sql`; the end is exclusive. */
export interface TextRange {
  readonly start: number
  readonly end: number
}

export interface StreamedNotice {
  readonly statementIndex: number // of the statement that ran when the notice arrived
  readonly notice: PgNotice
}

/** The parts of a table's view that the server may refuse, such as an order by documents. */
export type AcceptedView = Pick<WorkbenchTab, 'filters' | 'tableSort' | 'hiddenColumns'>

/** Where a script failed, and what that means for the statements before. */
export interface FailedIn {
  readonly linesBefore: number // in the editor, above the statement
  readonly txnState: TxnState // right after the failure
}

export interface WorkbenchTab {
  readonly id: string
  readonly title: string
  readonly kind: TabKind
  readonly sql: string // of a table tab: the last data query it ran
  readonly queryRunState: 'idle' | 'running' // 'running' exactly while the lifecycle is busy
  readonly queryLifecycle: QueryLifecycle
  readonly queryResult: QueryResult | null // the one of `queryResults` that is shown
  readonly queryResults: readonly QueryResult[] // one for each statement that completed
  readonly activeResultIndex: number
  readonly queryError: string | null
  readonly queryErrorCode?: ErrorCode | undefined // where the page must know which error it is
  readonly queryErrorSql: string | null
  readonly queryErrorRange: TextRange | null
  readonly queryFailedIn?: FailedIn | undefined
  readonly queryRunningRange: TextRange | null
  readonly queryGeneration: number // raised when a run starts; answers to older runs are dropped
  readonly queryNotices: readonly StreamedNotice[]
  readonly page: number
  readonly pageSize: number
  readonly sortColumn: { readonly index: number; readonly direction: 'asc' | 'desc' } | null
  readonly selectedCell: { readonly row: number; readonly col: number } | null
  readonly selectedRows: ReadonlySet<number>
  readonly columnWidths: ReadonlyMap<number, number> // by position in the result
  readonly tableSort: readonly TableSort[]
  readonly filters: readonly TableFilter[]
  readonly hiddenColumns: ReadonlySet<string>
  readonly stickyColumns: ReadonlySet<string>
  readonly totalRowCount: number | null
  readonly totalRowCountIsEstimate: boolean
  readonly countLoading: boolean
  readonly viewMode: TabViewMode
  readonly rlsPolicyCount: number | null

  readonly tableSchema?: string
  readonly tableName?: string
  readonly structureEdits?: StructureEdits // staged and not yet applied
  readonly isOutdated?: boolean // the table was changed elsewhere since its rows were read
  /** What the next answer must bring: other rows, which the user has asked for, or also those that a change has added. */
  readonly awaitedRows?: 'others' | 'added' | undefined
  readonly acceptedView?: AcceptedView // with which the table was last read
  readonly isViewRefused?: boolean // the server reads the table only with another view

  readonly runStartedAt?: number
  readonly queryRunningSql?: string | undefined
  readonly queryVars?: Readonly<Record<string, SavedVariableValue>>
  readonly typedVars?: readonly string[] // whose values the user gave; the others follow the tab's file
  readonly varsReviewed?: boolean
  readonly varsBarOpen?: boolean
  readonly varsAskedFor?: VariablesAskedFor | undefined
  readonly varsAttention?: string | null // what is wrong with the values
  readonly cleanSql?: string // the text when it was last saved or opened
  readonly fileName?: string
  readonly workspaceFile?: WorkspaceFile | undefined // that the tab was opened from or last saved to
  readonly savedQueryId?: string
  readonly preview?: boolean
  readonly agentHiddenColumns?: ReadonlySet<string>
  readonly errorTabHiddenGen?: number
  readonly erScope?: { readonly schema: string; readonly tables: readonly string[] }
  readonly erScopeKey?: string
  readonly redisKey?: string
  readonly redisDb?: number
  readonly redisChannel?: string
  readonly redisPattern?: boolean
  readonly redisTyped?: string // into the tab's one field: commands not yet sent, a pattern or a filter
  readonly osIndex?: string
  readonly osBody?: string
  readonly osQueryString?: string
  readonly osView?: 'discover' | 'dsl' // of the two texts, the one that was typed last
  readonly osSql?: string
  readonly osRequest?: OsTypedRequest // in the console
}

/** A query file of a team's workspace, as the tab last read or wrote it. */
export interface WorkspaceFile {
  readonly workspaceId: string
  readonly root: string // the workspace's folder
  readonly path: string
  readonly rev: string
  readonly description?: string // of the query, as the next
  readonly connection?: string
}

export interface OsTypedRequest {
  readonly method: string
  readonly path: string
  readonly body: string
}

export type TabPatch = { readonly [Field in keyof WorkbenchTab]?: WorkbenchTab[Field] | undefined }

export function createEmptyTab(pageSize: number, title = 'query-1.sql'): WorkbenchTab {
  return {
    id: freshId(),
    title,
    kind: 'sql',
    sql: '',
    queryRunState: 'idle',
    queryLifecycle: IDLE_LIFECYCLE,
    queryResult: null,
    queryResults: [],
    activeResultIndex: 0,
    queryError: null,
    queryErrorSql: null,
    queryErrorRange: null,
    queryRunningRange: null,
    queryGeneration: 0,
    queryNotices: [],
    page: 0,
    pageSize,
    sortColumn: null,
    selectedCell: null,
    selectedRows: new Set(),
    columnWidths: new Map(),
    tableSort: [],
    filters: [],
    hiddenColumns: new Set(),
    stickyColumns: new Set(),
    totalRowCount: null,
    totalRowCountIsEstimate: false,
    countLoading: false,
    viewMode: 'data',
    rlsPolicyCount: null,
  }
}

export function createTableTab(
  pageSize: number,
  tableSchema: string,
  tableName: string,
): WorkbenchTab {
  const title = tableSchema === 'public' ? tableName : `${tableSchema}.${tableName}`
  return { ...createEmptyTab(pageSize, title), kind: 'table', tableSchema, tableName }
}

/**
 * The view to store for a tab. One that the server refused is not stored, or the table could
 * not be read after a restart.
 */
export function viewToRemember(tab: WorkbenchTab): AcceptedView {
  return (tab.isViewRefused && tab.acceptedView) || tab
}

export function freshId(): string {
  return (
    globalThis.crypto?.randomUUID?.() ??
    `t-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`
  )
}
