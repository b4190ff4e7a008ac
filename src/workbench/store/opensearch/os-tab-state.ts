// The state of an OpenSearch tab besides its text: its run, its result and how the result is looked at.

import type { OpenedRawResponse } from '../../../shared/opensearch/open-raw-response'
import type {
  OsFieldStats,
  OsMappingNode,
  OsSearchResult,
  OsSqlResult,
} from '../../../shared/opensearch/records'
import type { OS_HTTP_METHODS } from '../../../shared/opensearch/read-policy'

const DEFAULT_TIMEOUT_MS = 30_000

/** Where a page of hits begins; empty for the first one. */
export interface PageCursor {
  readonly from?: number
  readonly searchAfter?: readonly unknown[] // in place of an offset, where those end
  readonly tied?: readonly string[] // hits of earlier pages that the place does not tell from the next ones
}

interface OsRun {
  readonly running: boolean
  readonly requestId: string | null // of the running request; answers to any other are dropped
  readonly isWriting: boolean // the running request changes the cluster: no other takes its place
  readonly error: string | null
  readonly timeoutMs: number
}

export interface OsSearchTabState extends OsRun {
  readonly view: 'discover' | 'dsl'
  readonly mapping: OsMappingNode | null
  readonly mappingError: string | null
  readonly size: number // hits a page, from the next run on
  readonly pageSize: number // of the result
  readonly result: OsSearchResult | null
  readonly baseBody: string | null // of the first page; the later ones are made from it
  readonly searchedAt: number // when the first page was asked for
  readonly page: number // from 0
  readonly cursors: readonly PageCursor[] // of each page so far
  readonly mode: 'data' | 'json' | 'aggs'
  readonly selectedCols: readonly string[] | null // null for the default ones
  readonly fieldStats: ReadonlyMap<string, OsFieldStats>
  readonly statsKey: string // the base body that the statistics belong to
  readonly statsLoads: number // under way
  readonly ran: string | null // the body that the user searched for last: the result or the error is its answer
  readonly asked: string | null // the page that was asked for last, and of which search
  readonly selected: string | null // the hit's key
  readonly fieldPaneOpen: boolean
  readonly fieldPaneWidth: number
  readonly sort: { readonly field: string; readonly dir: 'asc' | 'desc' } | null
  readonly timeRange: string | null
  readonly notice: string | null // what became of the last copy or deletion
}

export interface OsSqlTabState extends OsRun {
  readonly result: OsSqlResult | null
  readonly mode: 'data' | 'json'
  readonly ran: string | null // the statement that the outcome is of
  readonly selected: OsSqlResult['rows'][number] | null // the row itself
  readonly fetchSize: number
  readonly loadingCursor: string | null // of the further rows that are on their way
  readonly explain: unknown // the cluster's last plan
}

export interface OsConsoleRequest {
  readonly method: (typeof OS_HTTP_METHODS)[number]
  readonly path: string
  readonly body: string
}

export interface OsConsoleTabState extends OsRun, OsConsoleRequest {
  readonly sent: OsConsoleRequest | null // the request that the outcome is of
  readonly response: OpenedRawResponse | null
}

const noRun: OsRun = {
  running: false,
  requestId: null,
  isWriting: false,
  error: null,
  timeoutMs: DEFAULT_TIMEOUT_MS,
}

export function defaultSearchState(): OsSearchTabState {
  return {
    ...noRun,
    view: 'discover',
    mapping: null,
    mappingError: null,
    size: 50,
    pageSize: 50,
    result: null,
    baseBody: null,
    searchedAt: 0,
    page: 0,
    cursors: [{}],
    mode: 'data',
    selectedCols: null,
    fieldStats: new Map(),
    statsKey: '',
    statsLoads: 0,
    ran: null,
    asked: null,
    selected: null,
    fieldPaneOpen: true,
    fieldPaneWidth: 240,
    sort: null,
    timeRange: null,
    notice: null,
  }
}

export function defaultSqlState(): OsSqlTabState {
  return {
    ...noRun,
    result: null,
    mode: 'data',
    ran: null,
    selected: null,
    fetchSize: 200,
    loadingCursor: null,
    explain: null,
  }
}

export function defaultConsoleState(): OsConsoleTabState {
  return { ...noRun, method: 'GET', path: '/_cluster/health', body: '', sent: null, response: null }
}
