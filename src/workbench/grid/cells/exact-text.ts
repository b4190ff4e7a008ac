// Reads the exact text of a cell, from which an edit starts. A JSON document is parsed on its way here and
// loses its original blanks, so its text is read from the server again.

import type { QueryResult } from '../../../shared/results/query-result'
import { readExactRow } from '../../store/edits/read-exact-row'
import { pkValuesFromRow } from '../../store/tables/row-key-of'
import type { CellText } from '../cell-display'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { useSession } from '../../store/use-session'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { tableColumns, tablePkNames } from '../../store/tables/table-key'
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
  return readExactText(tab, result, rows[cell.row]?.originalIndex ?? -1, cell.col)
}

/** Reads the text of a loaded cell from the server. */
export async function readExactText(
  { tableSchema: schema = '', tableName: table = '' }: WorkbenchTab,
  { columns, rows }: Pick<QueryResult, 'columns' | 'rows'>,
  rowIndex: number,
  columnIndex: number,
): Promise<CellText> {
  const { schema: info } = useSession.getState()
  const name = columns[columnIndex]?.name
  const column = tableColumns(info, schema, table).find((entry) => entry.name === name)
  const loaded = rows[rowIndex]
  const pkValues = loaded && pkValuesFromRow(columns, loaded, tablePkNames(info, schema, table))
  if (!column || !pkValues) throw new Error('the key of this row is not loaded — show its columns')
  const row = await readExactRow(useSession.getState, { schema, table, pkValues }, [column])
  if (!row) throw new Error('this row no longer exists — refresh the table')
  return row[column.name]?.text
}
