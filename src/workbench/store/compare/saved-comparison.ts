// A comparison to be made again: both queries and how their rows are matched, never the rows themselves. What
// lies in the settings may be old or written by hand, so each entry is checked by itself.

import { isRecord } from '../../../shared/is-record'
import type { Session } from '../session/session'
import { DEFAULT_COMPARE_OPTIONS, type CompareOptions } from './compare-records'

export interface SavedComparison {
  readonly id: string
  readonly name: string
  readonly a: SavedSide
  readonly b: SavedSide
  readonly options: CompareOptions
  /**
   * 0 when the entry had no number here.
   */
  readonly savedAt: number
}

export interface SavedSide {
  readonly connectionId: string | null // null: the open connection
  readonly connectionName?: string
  readonly sql: string
}

/**
 * Keeps the order of the settings. An entry that can't be read is left out, and the others stay.
 */
export function savedList({ settings }: Pick<Session, 'settings'>): SavedComparison[] {
  const { savedComparisons } = settings
  if (!Array.isArray(savedComparisons)) return []
  return savedComparisons.flatMap((entry) => parseSavedComparison(entry) ?? [])
}

/**
 * Without an id, a name or two usable sides the whole entry is refused, while bad options or a bad
 * time only fall back to defaults. The result is built anew, so unknown fields are dropped.
 */
export function parseSavedComparison(entry: unknown): SavedComparison | undefined {
  if (!isRecord(entry)) return undefined
  const { id, name, savedAt, options } = entry
  const [a, b] = [sideOf(entry.a), sideOf(entry.b)]
  if (!a || !b || typeof id !== 'string' || typeof name !== 'string') return undefined
  return {
    id,
    name,
    a,
    b,
    options: optionsOf(options),
    savedAt: typeof savedAt === 'number' ? savedAt : 0,
  }
}

function sideOf(side: unknown): SavedSide | undefined {
  if (!isRecord(side)) return undefined
  const { connectionId, connectionName, sql } = side
  if (typeof sql !== 'string' || sql.trim() === '') return undefined
  // Null is a valid choice, but a missing id is not: it refuses the side, and with it the entry.
  if (connectionId !== null && typeof connectionId !== 'string') return undefined
  // Spreading false adds nothing, so the name is absent rather than undefined.
  return { connectionId, sql, ...(typeof connectionName === 'string' && { connectionName }) }
}

/**
 * Each option is checked alone. A tolerance of -1, NaN or Infinity becomes 0, and a switch is on
 * only for a real true, not for the text "true".
 */
function optionsOf(options: unknown): CompareOptions {
  if (!isRecord(options)) return DEFAULT_COMPARE_OPTIONS
  const { tolerance } = options
  return {
    keys: textsOf(options.keys),
    ignore: textsOf(options.ignore),
    tolerance:
      typeof tolerance === 'number' && tolerance >= 0 && tolerance < Infinity ? tolerance : 0,
    ignoreCase: options.ignoreCase === true,
    trimWhitespace: options.trimWhitespace === true,
  }
}

/**
 * Drops what is not text and keeps the rest: ['id', 3] becomes ['id'].
 */
function textsOf(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : []
}
