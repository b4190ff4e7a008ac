import { useMemo } from 'react'
import type { ColumnMeta } from '../../../shared/results/query-result'
import { useSession } from '../../store/use-session'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { cellTypesOf, type CellType } from './cell-type'

/** Returns the types of a table's columns, in the order of the result; none for a SQL result, which nobody edits. */
export function useCellTypes(
  { kind, tableSchema, tableName }: WorkbenchTab,
  columns: readonly ColumnMeta[],
): readonly CellType[] {
  const isTable = kind === 'table'
  const schema = useSession((session) => (isTable ? session.schema : null))
  const engine = useSession((session) => session.activeConfig?.engine)
  return useMemo(
    () => (isTable ? cellTypesOf(columns, { engine, schema, tableSchema, tableName }) : []),
    [isTable, columns, engine, schema, tableSchema, tableName],
  )
}
