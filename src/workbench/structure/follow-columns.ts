// Keeps the open tabs of a table working after its columns were renamed or dropped here: sorting, filters and
// staged edits name their columns, and the server refuses a name that is gone.

import { rowKeyOf } from '../store/tables/row-key-of'
import { isNewRow, type PendingEdit } from '../store/session/pending-edit'
import { useSession } from '../store/use-session'

export interface ColumnChanges {
  /**
   * From the old name to the new one. The names in dropped are old ones as well.
   */
  readonly renamed: ReadonlyMap<string, string>
  readonly dropped?: readonly string[]
}

/**
 * Tabs and staged edits are replaced in a single setState, so no subscriber sees renamed tabs
 * beside edits that still have the old names.
 */
export function followColumns(
  schema: string,
  table: string,
  { renamed, dropped = [] }: ColumnChanges,
): void {
  // Without a change of names the state keeps its identity and nothing renders again.
  if (renamed.size === 0 && dropped.length === 0) return
  // Looks a name up once and doesn't follow chains, which is what makes a swap work: with a to b
  // and b to a, the column a becomes b and stays so.
  const nameNow = (column: string) => renamed.get(column) ?? column
  // Filters by the old names before renaming. If a is dropped and b renamed to a, the entry for b
  // survives as a; the other way round it would be taken for the dropped one.
  const follow = <Item extends { readonly column: string }>(items: readonly Item[]) =>
    items
      .filter(({ column }) => !dropped.includes(column))
      .map((item) => ({ ...item, column: nameNow(item.column) }))
  const followAll = (columns: ReadonlySet<string>) => new Set([...columns].map(nameNow))

  useSession.setState(({ tabs, pendingEditsByTab }) => ({
    tabs: tabs.map((tab) =>
      tab.kind === 'table' && tab.tableSchema === schema && tab.tableName === table
        ? {
            ...tab,
            tableSort: follow(tab.tableSort),
            filters: follow(tab.filters),
            hiddenColumns: followAll(tab.hiddenColumns),
            stickyColumns: followAll(tab.stickyColumns),
          }
        : tab,
    ),
    pendingEditsByTab: new Map(
      [...pendingEditsByTab].flatMap(([tabId, edits]) => {
        // An edit is matched by its own schema and table, not by those of the tab. Each yields a
        // list of one, or an empty list when it goes.
        const followed = edits.flatMap((edit) => {
          if (edit.schema !== schema || edit.table !== table) return [edit]
          // The value goes with its column, as the saved ones did.
          if (edit.kind === 'update' && dropped.includes(edit.column)) return []
          // Dropped columns are taken out first, since they are given by their old names and a
          // renamed column may have taken one of these.
          return [renameInEdit(withoutColumns(edit, dropped), nameNow)]
        })
        // A tab with no edits left loses its entry in the map instead of keeping an empty list.
        return followed.length > 0 ? [[tabId, followed] as const] : []
      }),
    ),
  }))
}

/** Without what would be written to these columns or compared with them, which the server would refuse. */
function withoutColumns(edit: PendingEdit, dropped: readonly string[]): PendingEdit {
  if (dropped.length === 0) return edit
  // A new row keeps its data in records by column name, the other kinds keep the original row as a
  // list of cells.
  if (isNewRow(edit)) {
    const left = <Value>(record: Readonly<Record<string, Value>>) =>
      Object.fromEntries(Object.entries(record).filter(([column]) => !dropped.includes(column)))
    const { values, copied } = edit
    return { ...edit, values: left(values), ...(copied && { copied: left(copied) }) }
  }
  // An edit may have no original row. The key is then left out and not set to undefined.
  const left = edit.originalRow?.filter(({ column }) => !dropped.includes(column))
  return { ...edit, ...(left && { originalRow: left }) }
}

function renameInEdit(edit: PendingEdit, nameNow: (column: string) => string): PendingEdit {
  // Builds a new record instead of moving keys within the old one, so swapped names don't
  // overwrite each other: a 8 and b new become b 8 and a new.
  const keys = <Value>(record: Readonly<Record<string, Value>>) =>
    Object.fromEntries(Object.entries(record).map(([column, value]) => [nameNow(column), value]))
  if (isNewRow(edit)) {
    const { values, copied } = edit
    return { ...edit, values: keys(values), ...(copied && { copied: keys(copied) }) }
  }
  const pkValues = keys(edit.pkValues)
  // The row key is derived from the primary key values and would no longer match its row if only
  // these were renamed. With a now called b, the key [["a","7"]] becomes [["b","7"]].
  const row = { pkValues, rowKey: rowKeyOf(pkValues) }
  const renamed = <Named extends { readonly column: string }>(item: Named) => ({
    ...item,
    column: nameNow(item.column),
  })
  // A deletion concerns the whole row and has no column of its own to rename.
  if (edit.kind === 'delete') {
    return { ...edit, ...row, originalRow: edit.originalRow.map(renamed) }
  }
  const { originalRow } = edit
  return {
    ...renamed(edit),
    ...row,
    ...(originalRow && { originalRow: originalRow.map(renamed) }),
  }
}
