// The statements that were run.

import type { HistoryEntry } from '../../../shared/history/query-history'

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
