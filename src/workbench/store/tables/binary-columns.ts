// In which columns does \x00ff stand for two bytes? PostgreSQL reads that text itself. MySQL and SQLite
// would store its six characters, and DuckDB reads other bytes from it, so there they are written as a literal.

import { isJson } from '../../../shared/json-text'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { columnTypes, type ColumnTypes } from './table-key'

export function binaryColumns(
  schema: SchemaInfo | null,
  engine: string | undefined,
  table: { readonly schema: string; readonly table: string },
): ColumnTypes {
  return columnTypes(schema, table, bytesTypes[engine ?? ''])
}

/**
 * Writes a value as a literal of bytes. Undefined for a value that is not written as bytes, such as a text
 * that someone typed into a binary column.
 */
export function bytesLiteral(engine: string, value: unknown, type = ''): string | undefined {
  // In a BIT column 5 is meant as the number; the text '5' would be its character's, 53.
  const isNumber = /^bit\b/i.test(type) && typeof value === 'string' && /^\d+$/.test(value)
  if (isNumber && engine === 'mysql') return value
  if (/^vector\b/i.test(type) && typeof value === 'string') {
    const numbers = isJson(value) ? (JSON.parse(value) as unknown) : undefined
    if (Array.isArray(numbers)) return `0x${hexOfFloats(numbers)}`
  }
  const hex = typeof value === 'string' ? /^\\x((?:[0-9a-f]{2})*)$/i.exec(value)?.[1] : undefined
  if (hex === undefined) return undefined
  // MariaDB compares a BIT column only with a literal that begins with 0x.
  return engine === 'mysql' && hex !== '' ? `0x${hex}` : `X'${hex}'`
}

function hexOfFloats(numbers: readonly unknown[]): string {
  const bytes = new DataView(new ArrayBuffer(numbers.length * 4))
  numbers.forEach((number, index) => bytes.setFloat32(index * 4, Number(number), true))
  return Array.from(new Uint8Array(bytes.buffer), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join('')
}

const isMysqlBinary = (type: string) =>
  /^(?:\w*binary|\w*blob|bit|vector|geom\w*|point|linestring|polygon|multi\w+)\b/i.test(type)

/** A SQLite column takes bytes whatever its type; only in a text column might they be meant as text. */
const isNoText = (type: string) => !/char|clob|text/i.test(type)

const bytesTypes: Record<string, ((type: string) => boolean) | undefined> = {
  mysql: isMysqlBinary,
  sqlite: isNoText,
  duckdb: (type) => type === 'blob',
}
