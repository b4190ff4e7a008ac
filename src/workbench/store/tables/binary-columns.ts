// In which columns does \x00ff stand for two bytes? PostgreSQL reads that text itself. MySQL and SQLite
// would store its six characters, so there the bytes are written as a literal.

import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { tableColumns } from './table-key'

export function binaryColumns(
  schema: SchemaInfo | null,
  engine: string | undefined,
  { schema: name, table }: { readonly schema: string; readonly table: string },
): ReadonlySet<string> {
  const holdsBytes = engine === 'mysql' ? isMysqlBinary : engine === 'sqlite' ? isNoText : undefined
  if (!holdsBytes) return new Set()
  const columns = tableColumns(schema, name, table).filter(({ dataType }) => holdsBytes(dataType))
  return new Set(columns.map((column) => column.name))
}

/** Undefined for a value that is not written as bytes: someone typed a text into a binary column. */
export function bytesLiteral(engine: string, value: unknown): string | undefined {
  const hex = typeof value === 'string' ? /^\\x((?:[0-9a-f]{2})*)$/i.exec(value)?.[1] : undefined
  if (hex === undefined) return undefined
  // MariaDB compares a BIT column with this form alone.
  return engine === 'mysql' && hex !== '' ? `0x${hex}` : `X'${hex}'`
}

const isMysqlBinary = (type: string) =>
  /^(?:\w*binary|\w*blob|bit|geom\w*|point|linestring|polygon|multi\w+)\b/i.test(type)

/** A SQLite column takes bytes whatever its type; only in a text column might they be meant as text. */
const isNoText = (type: string) => !/char|clob|text/i.test(type)
