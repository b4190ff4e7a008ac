// Keeps the open tabs of a table working after its columns were renamed or dropped here: sorting, filters and
// staged edits name their columns, and the server refuses a name that is gone.

import { rowKeyOf } from '../store/edits/row-key-of'
import type { PendingEdit } from '../store/edits/pending-edit'
import { useSession } from '../store/use-session'

export interface ColumnChanges {
  readonly renamed: ReadonlyMap<string, string>
  readonly dropped?: readonly string[]
}

export function followColumns(
  schema: string,
  table: string,
  { renamed, dropped = [] }: ColumnChanges,
): void {
  if (renamed.size === 0 && dropped.length === 0) return
  const nameNow = (column: string) => renamed.get(column) ?? column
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
      [...pendingEditsByTab].map(([tabId, edits]) => [
        tabId,
        edits.map((edit) =>
          edit.schema === schema && edit.table === table ? renameInEdit(edit, nameNow) : edit,
        ),
      ]),
    ),
  }))
}

function renameInEdit(edit: PendingEdit, nameNow: (column: string) => string): PendingEdit {
  const { pkValues, rowKey, originalRow, values, copied } = edit
  const keys = <Value>(record: Readonly<Record<string, Value>>) =>
    Object.fromEntries(Object.entries(record).map(([column, value]) => [nameNow(column), value]))
  return {
    ...edit,
    column: nameNow(edit.column),
    pkValues: keys(pkValues),
    ...(rowKey !== undefined &&
      rowKey === rowKeyOf(pkValues) && { rowKey: rowKeyOf(keys(pkValues)) }),
    ...(originalRow && {
      originalRow: originalRow.map((cell) => ({ ...cell, column: nameNow(cell.column) })),
    }),
    ...(values && { values: keys(values) }),
    ...(copied && { copied: keys(copied) }),
  }
}
