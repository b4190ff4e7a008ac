// Leads from a cell to the row that its foreign key refers to.

import type { ColumnMeta } from '../../../shared/results/query-result'
import { cellTextOf } from '../cell-display'
import type { DisplayRow } from '../display-rows'
import { useSession } from '../../store/use-session'
import type { ForeignKeyGroup } from './foreign-key-group'
import { lookupForRow, openArgs, type FkLookup, type OpenArgs } from './key-lookup'

/** Returns what identifies the referenced row, staged changes included. Undefined when a part of the key is missing. */
export function referencedBy(
  row: DisplayRow,
  columns: readonly ColumnMeta[],
  key: ForeignKeyGroup,
): FkLookup | undefined {
  return lookupForRow(key, 'outgoing', (name) => {
    const index = columns.findIndex((column) => column.name === name)
    return index < 0 ? undefined : cellTextOf(row, index)
  })
}

/** Opens the rows in a table tab of their own. */
export function openRelated({ schema, table, column, value, also }: OpenArgs): void {
  void useSession.getState().openForeignRow(schema, table, column, value, also)
}

export function openReferenced({ refSchema, refTable }: ForeignKeyGroup, lookup: FkLookup): void {
  openRelated(openArgs(refSchema, refTable, lookup))
}
