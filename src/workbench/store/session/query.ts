// Running SQL, and the transaction that it runs in.

import type { TxnState } from '../../../shared/history/txn-state'
import type { PgNotice } from '../../../shared/results/query-result'

export interface QuerySlice {
  txnState: TxnState
  isCommittingTxn: boolean // a COMMIT may wait for long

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
  readonly foreignKeysOff?: boolean // of SQLite, while it runs
  readonly mode?: RunMode
  readonly all?: boolean // the same as mode 'buffer'
}

/** 'smart' runs the selection when there is one, else the statement at the caret. */
export type RunMode = 'smart' | 'selection' | 'current' | 'buffer'
