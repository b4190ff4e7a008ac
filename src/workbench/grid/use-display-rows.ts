/*
 * Turns a tab's result into the rows to display, along one of two paths: a table's rows are
 * combined with its key names and pending edits, while any other result is sorted here first and
 * then paged.
 */
import { useMemo } from 'react'
import type { QueryResult } from '../../shared/results/query-result'
import { editsOf } from '../store/edits/edits-by-tab'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { tablePkNames } from '../store/tables/table-key'
import { pageOfResult, rowsOfTable, type DisplayRow } from './display-rows'
import { sortRowsWithIndex } from './sort-rows'

export function useDisplayRows(tab: WorkbenchTab, result: QueryResult): readonly DisplayRow[] {
  const { id, kind, page, pageSize, sortColumn, tableSchema = '', tableName = '' } = tab
  const isTable = kind === 'table'
  const schema = useSession((session) => (isTable ? session.schema : null))
  const edits = useSession((session) => editsOf(session.pendingEditsByTab, id))

  // Sorting is memoized apart from paging, so that turning a page does not sort the whole result
  // again. Undefined means the result's own order, or a table, whose rows are not sorted here.
  const sorted = useMemo(
    () =>
      sortColumn && !isTable
        ? sortRowsWithIndex(result.rows, sortColumn, result.columns[sortColumn.index]?.dataTypeName)
        : undefined,
    [result, sortColumn, isTable],
  )
  return useMemo(() => {
    if (!isTable) return pageOfResult(result.rows, sorted, page, pageSize)
    const pkNames = tablePkNames(schema, tableSchema, tableName)
    return rowsOfTable(id, result, pkNames, new Map([[id, edits]]))
  }, [isTable, id, result, sorted, page, pageSize, schema, tableSchema, tableName, edits])
}
