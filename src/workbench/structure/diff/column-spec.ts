// A column of a snapshot as the DDL builder takes it.

import type { SchemaColumn } from '../../../shared/schema/schema-info'
import type { ColumnSpec } from '../../store/structure/structure-parts'
import { catalogDefault } from '../ddl/default-value'
import { usesColumn } from './column-use'

const SERIAL_FOR: Readonly<Record<string, string>> = {
  smallint: 'smallserial',
  integer: 'serial',
  bigint: 'bigserial',
}

/** `siblings` are the names of all columns of its relation. */
export function columnSpecFor(column: SchemaColumn, siblings: ReadonlySet<string>): ColumnSpec {
  const { name, dataType: type, isNullable: nullable, identity, defaultExpr } = column
  const plain = { name, type, nullable }
  if (isComputed(column, siblings)) return { ...plain, generatedAs: defaultExpr! }
  if (identity) return { ...plain, identity }
  if (isSerial(column)) return { ...plain, type: SERIAL_FOR[type]! }
  return { ...plain, default: defaultExpr ? catalogDefault(defaultExpr) : null }
}

/** Whether the column is a serial one, which the server makes NOT NULL in any case. */
export function isSerial(column: SchemaColumn): boolean {
  return /^nextval\(/i.test(column.defaultExpr ?? '') && takesSerial(column)
}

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
