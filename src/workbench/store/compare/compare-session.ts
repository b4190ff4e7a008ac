// One comparison as its tab holds it: where the rows of both sides come from, and what came of laying them side
// by side.

import type { VariableValues } from '../../../shared/settings/variable-values'
import {
  DEFAULT_COMPARE_OPTIONS,
  DIFF_ONLY,
  type CompareDiff,
  type CompareOptions,
  type CompareSource,
  type DiffKind,
} from './compare-records'
import type { KeySuggestion } from './suggest-keys'

export type SideName = 'a' | 'b'

export interface CompareSide {
  readonly status: 'empty' | 'loading' | 'ready' | 'error'
  readonly origin: 'tab' | 'query' | null
  readonly connectionId: string | null // null: the open connection
  readonly connectionName: string
  readonly sql: string // without secrets: their variables stay in it
  readonly secretValues?: VariableValues | undefined // of those variables; never stored
  readonly tabTitle?: string | undefined
  readonly capturedAt: number | null
  readonly source: CompareSource | null
  readonly rowCount: number
  readonly truncated: boolean
  readonly primaryKeys: readonly (readonly string[])[]
  readonly runId?: string | undefined
  readonly startedAt?: number | undefined
  readonly error?: string | undefined
}

export interface CompareSession {
  readonly tabId: string
  readonly a: CompareSide
  readonly b: CompareSide
  readonly options: CompareOptions
  readonly keysChosen: boolean // by the user, so none is picked automatically
  readonly phase: 'idle' | 'comparing' | 'done' | 'error'
  readonly progress: number
  readonly result: CompareDiff | null
  readonly resultFor: { readonly a: CompareSource; readonly b: CompareSource } | null
  readonly error: string | null
  readonly show: readonly DiffKind[]
  readonly suggestions: readonly KeySuggestion[]
  readonly savedId: string | null
  readonly exportNote: string | null
}

/** Where the rows of a side are to come from. */
export type CompareSeed =
  | { readonly kind: 'tab'; readonly tabId: string }
  | {
      readonly kind: 'query'
      readonly connectionId: string | null
      readonly connectionName?: string | undefined // for a connection that no longer exists
      readonly sql: string
      readonly secretValues?: VariableValues | undefined
      readonly tabTitle?: string | undefined
    }

export const EMPTY_SIDE: CompareSide = {
  status: 'empty',
  origin: null,
  connectionId: null,
  connectionName: '',
  sql: '',
  capturedAt: null,
  source: null,
  rowCount: 0,
  truncated: false,
  primaryKeys: [],
}

export function newSession(tabId: string, options: Partial<CompareOptions> = {}): CompareSession {
  return {
    tabId,
    a: EMPTY_SIDE,
    b: EMPTY_SIDE,
    options: { ...DEFAULT_COMPARE_OPTIONS, ...options },
    keysChosen: (options.keys?.length ?? 0) > 0,
    phase: 'idle',
    progress: 0,
    result: null,
    resultFor: null,
    error: null,
    show: DIFF_ONLY,
    suggestions: [],
    savedId: null,
    exportNote: null,
  }
}
