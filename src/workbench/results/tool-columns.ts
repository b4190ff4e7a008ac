import { useMemo } from 'react'
import { useSession } from '../store/use-session'
import { shownColumns } from '../store/tables/table-key'
import type { ToolProps } from './tool-props'

export interface ToolColumn {
  readonly name: string
  readonly type: string
  readonly index: number
}

/** The columns that a tool offers: those of the table, hidden ones too, or those of the result. */
export function useToolColumns({ tab, result }: ToolProps): readonly ToolColumn[] {
  const { kind, tableSchema = '', tableName = '' } = tab
  const schema = useSession((session) => (kind === 'table' ? session.schema : null))
  return useMemo(() => {
    const columns =
      kind === 'table'
        ? shownColumns(schema, tableSchema, tableName).map(({ name, dataType }) => [name, dataType])
        : result.columns.map(({ name, dataTypeName }) => [name, dataTypeName])
    return columns.map(([name = '', type = ''], index) => ({ name, type, index }))
  }, [kind, schema, tableSchema, tableName, result.columns])
}

/** Returns the name to show for a column. A SELECT without AS may return one without a name. */
export function shownName(column: { readonly name: string } | undefined): string {
  return column?.name || '?column?'
}
