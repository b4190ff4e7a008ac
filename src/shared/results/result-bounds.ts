// How much of a result a driver keeps. It reads in batches and stops at a cap of rows or of bytes,
// so that a forgotten LIMIT costs neither the memory nor the patience that a whole table would.

import type { Row } from './query-result'

export const MAX_RESULT_ROWS = 10_000
export const MAX_RESULT_BYTES = 32 * 1_024 * 1_024
export const MAX_RESULT_BYTES_CEILING = 256 * 1_024 * 1_024 // the most that a caller may ask for
export const FIRST_CURSOR_CHUNK = 100
export const RESULT_CURSOR_CHUNK = 500
export const TARGET_CHUNK_BYTES = 4 * 1_024 * 1_024

export interface BoundState {
  readonly rows: Row[]
  bytes: number // estimated, of all rows kept
  truncated: boolean // a row was refused
}

export function emptyBoundState(): BoundState {
  return { rows: [], bytes: 0, truncated: false }
}

/** Adds rows up to the caps. Returns true when reading should stop: a row was refused, or the batch was empty. */
export function appendBoundedRows(
  state: BoundState,
  batch: readonly Row[],
  maxRows: number = MAX_RESULT_ROWS,
  maxBytes: number = MAX_RESULT_BYTES,
): boolean {
  for (const row of batch) {
    const bytes = estimateRowBytes(row)
    if (state.rows.length >= maxRows || state.bytes + bytes > maxBytes) {
      state.truncated = true
      return true
    }
    state.rows.push(row)
    state.bytes += bytes
  }
  return batch.length === 0
}

/** How many rows to fetch next, judged by the size of those that came last. */
export function nextCursorChunk(
  lastRows: readonly Row[],
  maxRows: number = RESULT_CURSOR_CHUNK,
): number {
  if (lastRows.length === 0) return FIRST_CURSOR_CHUNK
  const bytes = lastRows.reduce((sum, row) => sum + estimateRowBytes(row), 0)
  const chunk = Math.floor(TARGET_CHUNK_BYTES / (bytes / lastRows.length))
  return Math.min(Math.max(chunk, 1), maxRows)
}

export function estimateRowBytes(row: Row): number {
  return row.reduce<number>((sum, cell) => sum + estimateCellBytes(cell), 8)
}

export function estimateCellBytes(cell: unknown): number {
  if (cell === null || cell === undefined) return 4
  switch (typeof cell) {
    case 'string':
      return 2 * cell.length
    case 'number':
    case 'boolean':
      return 8
    case 'bigint':
      return 24
    case 'object':
      if (cell instanceof Date) return 24
      if (ArrayBuffer.isView(cell)) return cell.byteLength
      return jsonBytes(cell)
    default:
      return 2 * String(cell).length
  }
}

function jsonBytes(cell: object): number {
  try {
    return 2 * JSON.stringify(cell).length
  } catch {
    return 64 // it holds a big integer or itself
  }
}
