// Which row does a staged edit belong to? The values of the key say it as text, so that a row is found again
// on any page, in any order and after a reload.

import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { cellToText } from './cell-to-text'
import type { KeyValues } from '../session/pending-edit'

export interface RowPlace {
  readonly schema: string
  readonly table: string
  readonly pkValues: KeyValues
}

export function rowKeyOf(pkValues: KeyValues): string {
  const pairs = Object.keys(pkValues)
    .sort()
    .map((column) => [column, pkValues[column] ?? null])
  return JSON.stringify(pairs)
}

/** Undefined when there is no key, or when the result lacks a part of it. */
export function pkValuesFromRow(
  columns: readonly ColumnMeta[],
  row: Row,
  pkNames: readonly string[],
): KeyValues | undefined {
  const values: Record<string, string | null> = {}
  for (const name of pkNames) {
    const index = columns.findIndex((column) => column.name === name)
    if (index < 0) return undefined
    values[name] = cellToText(row[index])
  }
  return pkNames.length > 0 ? values : undefined
}
