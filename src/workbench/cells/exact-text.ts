// The text from which a change of a cell starts. A document was taken apart on its way here, which changed
// long numbers in it, so its own text is read from the server.

import { readExactRow } from '../edits/read-exact-row'
import { pkValuesFromRow } from '../edits/row-key-of'
import type { CellText } from '../grid/cell-display'
import type { GridModel } from '../grid/grid-model'
import type { GridCell } from '../grid/selection-range'
import { useSession } from '../store/use-session'
import { tableColumns, tablePkNames } from '../tables/table-key'
import { baseType } from './type-name'

/** Whether `exactTextAt` has to ask the server. */
export function isLoadedInexactly({ rows, result, textAt }: GridModel, cell: GridCell): boolean {
  const row = rows[cell.row]
  const isLoaded = row?.status !== 'inserted' && !row?.editedCols.has(cell.col)
  const type = baseType(result.columns[cell.col]?.dataTypeName)
  return isLoaded && /^jsonb?$/.test(type) && typeof textAt(cell.row, cell.col) === 'string'
}

export async function exactTextAt(grid: GridModel, cell: GridCell): Promise<CellText> {
  const { rows, result, tab, textAt } = grid
  if (!isLoadedInexactly(grid, cell)) return textAt(cell.row, cell.col)
  const { tableSchema: schema = '', tableName: table = '' } = tab
  const { schema: info } = useSession.getState()
  const name = result.columns[cell.col]?.name
  const column = tableColumns(info, schema, table).find((entry) => entry.name === name)
  const loaded = result.rows[rows[cell.row]?.originalIndex ?? -1]
  const pkValues =
    loaded && pkValuesFromRow(result.columns, loaded, tablePkNames(info, schema, table))
  if (!column || !pkValues) throw new Error('the key of this row is not loaded — show its columns')
  const row = await readExactRow(useSession.getState, { schema, table, pkValues }, [column])
  if (!row) throw new Error('this row no longer exists — refresh the table')
  return row[column.name]
}
