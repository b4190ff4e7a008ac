// Which staged edits use a column that somebody has dropped meanwhile? The server refuses the whole commit for one of
// them, and the grid does not show them any more once it has read the rows again.

import type { SessionGet } from '../session'
import { findTable, tableColumns } from '../tables/table-key'
import type { PendingEdit, PendingEditsError } from './pending-edit'

type GoneColumns = Pick<PendingEditsError, 'message' | 'editIds' | 'goneColumns'>

/** Reads the structure of the table again, so it is for a commit that has failed. */
export async function findGoneColumns(
  get: SessionGet,
  edits: readonly PendingEdit[],
): Promise<GoneColumns | undefined> {
  const [first] = edits // all are of one table
  if (!first) return undefined
  const { schema, table } = first
  await get().refreshSchema([table])
  const left = new Set(tableColumns(get().schema, schema, table).map(({ name }) => name))
  if (left.size === 0) return undefined // the table itself is gone, or may not be read
  left.add(findTable(get().schema, schema, table)?.implicitRowid ?? '')

  const isGone = (column: string) => !left.has(column)
  const writing = edits.filter((edit) => writtenColumns(edit).some(isGone))
  const compared = edits.flatMap((edit) => (edit.kind === 'delete' ? edit.originalRow : []))
  const gone = [...writing.flatMap(writtenColumns), ...compared.map(({ column }) => column)]
  const names = [...new Set(gone.filter(isGone))]
  if (names.length === 0) return undefined
  const problem = `The table no longer has ${names.length === 1 ? 'the column' : 'the columns'} ${names.join(', ')}.`
  return writing.length > 0
    ? {
        message: `${problem} Discard what was typed there to save the rest.`,
        editIds: writing.map(({ id }) => id),
        goneColumns: names,
      }
    : { message: `${problem} Commit again to go on without it.`, editIds: [] }
}

function writtenColumns(edit: PendingEdit): string[] {
  if (edit.kind === 'update') return [edit.column]
  return edit.kind === 'insert' ? Object.keys(edit.values) : []
}
