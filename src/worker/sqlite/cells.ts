// How values travel between SQLite and the rest of Ketrel.

import { jsonText } from '../../shared/engines/cell-text'

/** Takes a cell as SQLite gave it, integers as bigint. */
export function normalizeSqliteCell(value: unknown): unknown {
  if (typeof value === 'bigint') {
    const number = Number(value)
    return Number.isSafeInteger(number) ? number : value.toString()
  }
  return value instanceof Uint8Array ? `\\x${Buffer.from(value).toString('hex')}` : value
}

/**
 * The same for a file. SQLite keeps bytes in a column of texts too, where only the bytes themselves tell them
 * from a text such as \x00ff.
 */
export function exportedSqliteCell(value: unknown, typeName: string): unknown {
  return typeName === 'text' && value instanceof Uint8Array ? value : normalizeSqliteCell(value)
}

/** The type of a column that was declared without one, such as an expression, told by its first value. */
export function sqliteValueTypeName(value: unknown): string {
  if (typeof value === 'bigint' || Number.isInteger(value)) return 'integer'
  if (typeof value === 'number') return 'real'
  if (typeof value === 'string') return 'text'
  return value instanceof Uint8Array ? 'bytea' : ''
}

export function toSqliteBinding(value: unknown): unknown {
  switch (typeof value) {
    case 'boolean':
      return value ? 1n : 0n
    case 'number':
      // A plain number arrives as REAL, and 5 would be kept as 5.0 in a text column.
      return Number.isSafeInteger(value) ? BigInt(value) : value
    case 'object':
      return value === null || value instanceof Uint8Array ? value : jsonText(value)
    default:
      return value ?? null
  }
}
