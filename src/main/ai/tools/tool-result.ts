// The answers to the model's reads, kept small enough for it to read. Where values are masked, an answer says what that
// means, or the model would calculate with what is left of them.

import type { Row } from '../../../shared/results/query-result'

export const AI_TOOL_MAX_ROWS = 50
const AI_TOOL_MAX_BYTES = 32_768

export interface ToolRows {
  readonly columns: readonly string[]
  readonly rows: readonly Row[]
  readonly rowCount: number
  readonly isCut?: boolean | undefined // there are more rows than were read
  readonly extra?: Record<string, unknown> // written first
  readonly maxRows?: number
  readonly maxBytes?: number
}

/** Returns as many of the rows as fit, as JSON. */
export function serializeAiToolRows({
  columns,
  rows,
  rowCount,
  isCut = false,
  extra,
  maxRows = AI_TOOL_MAX_ROWS,
  maxBytes = AI_TOOL_MAX_BYTES,
}: ToolRows): string {
  const capped = { maxRows, maxBytes }
  for (let taken = Math.min(rows.length, maxRows); ; taken = Math.floor(taken / 2)) {
    const truncated = isCut || taken < rows.length || taken < rowCount
    const shown = rows.slice(0, taken).map((row) => rowRecord(columns, row))
    // Without an error the model would take the table for an empty one.
    const isTooLong = taken === 0 && (isCut || rows.length > 0)
    const text = isTooLong
      ? JSON.stringify({ ...extra, error: ROW_TOO_LONG, columns, capped, truncated })
      : withMaskNote({ ...extra, rowCount, columns, rows: shown, truncated, capped })
    if (Buffer.byteLength(text) <= maxBytes) return text
    if (taken === 0) return JSON.stringify({ error: TOO_LONG, capped, truncated: true })
  }
}

/** The JSON text of any other answer, or its beginning when it is too long. */
export function capAiToolJson(answer: object, maxBytes = AI_TOOL_MAX_BYTES): string {
  const text = withMaskNote(answer)
  if (Buffer.byteLength(text) <= maxBytes) return text
  const preview = text.slice(0, Math.min(PREVIEW_LENGTH, maxBytes))
  return withMaskNote({ error: TOO_LONG, capped: { maxBytes }, truncated: true, preview })
}

function withMaskNote(answer: object): string {
  const text = JSON.stringify(answer)
  return text.includes('•••') ? JSON.stringify({ ...answer, masked: MASKED }) : text
}

const MASKED =
  '••• hides private values from you. Letters and digits beside it are only a part of a value: never calculate with ' +
  'them or repeat them as the value. Counts, sums and conditions such as WHERE see the real values.'

const ROW_TOO_LONG =
  'there are rows, but the first one is too long to be read: select fewer columns, or the beginning of long texts'
const TOO_LONG = 'tool result exceeded byte cap'
const PREVIEW_LENGTH = 512

export function rowRecord(columns: readonly string[], row: Row): Record<string, unknown> {
  return Object.fromEntries(
    columns.map((column, index) => {
      const cell = row[index]
      const isSpecial = typeof cell === 'number' && !Number.isFinite(cell)
      return [column, isSpecial ? String(cell) : cell] // JSON would make null of NaN
    }),
  )
}
