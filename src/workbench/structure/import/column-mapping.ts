// Which column of the table takes which column of the file, before the user has their say.

import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { columnNameFrom } from './column-names'

/** Each with an entry for every column of the file. */
export type ColumnMapping =
  | { readonly into: 'existing'; readonly targets: readonly (string | null)[] } // null: left out
  | { readonly into: 'new'; readonly columns: readonly NewColumn[] }

export interface NewColumn {
  readonly name: string
  readonly type: string
  readonly isImported: boolean
}

export function newColumnsFor({
  columns,
  types,
}: Pick<ImportPreviewResult, 'columns' | 'types'>): NewColumn[] {
  const taken = new Set<string>()
  return columns.map((label, position) => ({
    name: columnNameFrom(label, position, taken),
    type: types[position] ?? 'text',
    isImported: true,
  }))
}

/**
 * Finds the table's column for each column of the file by name, whatever its capitals and separators. If no
 * name fits, the columns are taken in the table's order, unless the format has no order.
 */
export function targetsFor(
  labels: readonly string[],
  columns: readonly string[],
  { hasOrder }: { hasOrder: boolean },
): (string | null)[] {
  const free = new Map(columns.map((name) => [name, loose(name)]))
  const targets = labels.map((label) => {
    const wanted = loose(label)
    const found = [...free].find(([name, looseName]) => name === label || looseName === wanted)?.[0]
    if (found !== undefined) free.delete(found)
    return found ?? null
  })
  const isNamed = targets.some((target) => target !== null)
  return isNamed || !hasOrder ? targets : labels.map((_, position) => columns[position] ?? null)
}

function loose(name: string): string {
  return name.toLowerCase().replace(/[\s_-]+/g, '')
}
