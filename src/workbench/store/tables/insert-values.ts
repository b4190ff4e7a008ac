// Turns the fields of the insert form into the values of a new row.

import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { ownValue } from '../../base/own-value'

/** An empty field means the column's default, else NULL, and only where neither is allowed an empty text. */
export function insertValues(
  columns: readonly SchemaColumn[],
  entered: Readonly<Record<string, string | undefined>>,
): Record<string, string | null> {
  const values: Record<string, string | null> = {}
  for (const { name, hasDefault, isNullable } of columns) {
    const text = ownValue(entered, name)
    if (text === undefined || (text === '' && hasDefault)) continue
    values[name] = text === '' && isNullable ? null : text
  }
  return values
}
