// A column of a snapshot as the DDL builder takes it.

import type { SchemaColumn } from '../../../shared/schema/schema-info'
import type { ColumnSpec } from '../../store/structure/structure-parts'
import { catalogDefault } from '../ddl/default-value'
import { usesColumn } from './column-use'
import { comment } from '../scripts/script-names'

const SERIAL_FOR: Readonly<Record<string, string>> = {
  smallint: 'smallserial',
  integer: 'serial',
  bigint: 'bigserial',
}

/** `siblings` are the names of all columns of its relation. */
export function columnSpecFor(column: SchemaColumn, siblings: ReadonlySet<string>): ColumnSpec {
  const { name, dataType: type, collation, isNullable: nullable } = column
  const { identity, defaultExpr, isVirtual } = column
  const plain = { name, type, collation, nullable }
  if (isComputed(column, siblings)) return { ...plain, generatedAs: defaultExpr!, isVirtual }
  if (identity) return { ...plain, identity }
  if (isSerial(column)) return { ...plain, type: SERIAL_FOR[type]! }
  return { ...plain, default: defaultExpr ? catalogDefault(defaultExpr) : null }
}

/** Names what the schema does not tell of the column, so that the script may write something else than it was. */
export function columnNotes(column: SchemaColumn, siblings: ReadonlySet<string>): string[] {
  if (column.isVirtual !== undefined || !isComputed(column, siblings)) return []
  return [
    comment(
      `Whether ${column.name} is stored or virtual is not in this snapshot. As STORED, which is written here,`,
    ),
    '-- it makes the server rewrite an existing table under a lock.',
  ]
}

/** Whether the column is a serial one, which the server makes NOT NULL in any case. */
export function isSerial(column: SchemaColumn): boolean {
  const sequence = sequenceOf(column)
  return sequence !== undefined && isOwn(sequence, column) && takesSerial(column)
}

/**
 * Returns the sequence from which the column takes its numbers, as SQL, unless it has one of its own. Other tables may
 * use it too, and with a new one the column would repeat their numbers.
 */
export function sharedSequence(column: SchemaColumn): string | undefined {
  return isSerial(column) ? undefined : sequenceOf(column)
}

function sequenceOf({ defaultExpr }: SchemaColumn): string | undefined {
  return NEXT_VALUE.exec(defaultExpr ?? '')?.[1]?.replaceAll("''", "'")
}

const NAME = '(?:"(?:[^"]|"")+"|[a-z_][a-z0-9_$]*)'
const NEXT_VALUE = new RegExp(String.raw`^nextval\('(${NAME}(?:\.${NAME})?)'::regclass\)$`)

/** Whether the server named the sequence after the column, as it does for a serial one. */
function isOwn(sequence: string, { schema, table, name }: SchemaColumn): boolean {
  const parts = sequence.match(new RegExp(NAME, 'g')) ?? []
  const [own = '', ownSchema = schema] = parts
    .map((part) => (part.startsWith('"') ? part.slice(1, -1).replaceAll('""', '"') : part))
    .reverse()
  let [ofTable, ofColumn] = [table, name]
  while (ofTable.length + ofColumn.length > LONGEST_TOGETHER) {
    if (ofTable.length > ofColumn.length) ofTable = ofTable.slice(0, -1)
    else ofColumn = ofColumn.slice(0, -1)
  }
  const given = `${ofTable}_${ofColumn}_seq`
  return ownSchema === schema && own.startsWith(given) && /^\d*$/.test(own.slice(given.length))
}

const LONGEST_TOGETHER = 58 // the server cuts the longer name until `_`, `_seq` and both fit into 63 letters

/** Whether the type is one that the server can number rows in. */
export function takesSerial({ dataType }: SchemaColumn): boolean {
  return Object.hasOwn(SERIAL_FOR, dataType)
}

/**
 * Whether the column is computed from others. Snapshots of earlier versions do not say so, but their
 * expression does.
 */
export function isComputed(
  { isGenerated, defaultExpr }: SchemaColumn,
  siblings: ReadonlySet<string>,
): boolean {
  return !!defaultExpr && (isGenerated === true || usesColumn(defaultExpr, siblings))
}
