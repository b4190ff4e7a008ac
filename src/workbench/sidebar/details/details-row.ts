// The row that the details show: the one under the cursor of the tab in front, with what is staged for it.

import { useMemo } from 'react'
import type { QueryResult, Row } from '../../../shared/results/query-result'
import { editsOf } from '../../store/edits/edits-by-tab'
import { isChangedCell } from '../../store/session/pending-edit'
import { pkValuesFromRow, rowKeyOf } from '../../store/tables/row-key-of'
import type { CellText } from '../../grid/cell-display'
import { useSession } from '../../store/use-session'
import type { InspectedRow } from '../../store/use-workbench'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { cellToText } from '../../store/tables/cell-to-text'
import { tablePkNames } from '../../store/tables/table-key'

export interface DetailsRow extends InspectedRow {
  readonly id: string // stays the same for the same row, even after the table was read again
  readonly isNew: boolean // staged, and not yet in the table
  readonly staged: ReadonlyMap<string, string | null> // by column name
  readonly texts: readonly CellText[] // staged ones included; never masked
  readonly stored: StoredRow | undefined // undefined when it cannot be found again in its table
}

export interface StoredRow {
  readonly result: QueryResult
  readonly index: number // in the result
  readonly row: Row // as the server sent it
}

const NOTHING_STAGED: DetailsRow['staged'] = new Map()

export function useDetailsRow(
  tab: WorkbenchTab | undefined,
  inspected: InspectedRow | null,
): DetailsRow | null {
  const schema = useSession((session) => session.schema)
  const edits = useSession((session) => editsOf(session.pendingEditsByTab, tab?.id))
  const isTable = tab?.kind === 'table'
  const { id: tabId, queryResult: result, tableSchema = '', tableName = '' } = tab ?? {}
  return useMemo(() => {
    if (!inspected || inspected.tabId !== tabId) return null
    const { columns, row, resultRowIndex: index = -1 } = inspected
    // The table may just have been read again, before the grid has reported the new place of the row.
    const loaded = isTable && result?.columns === columns ? result.rows[index] : undefined
    const key =
      loaded && pkValuesFromRow(columns, loaded, tablePkNames(schema, tableSchema, tableName))
    const rowKey = key && rowKeyOf(key)
    const staged = rowKey
      ? new Map(
          edits
            .filter(isChangedCell)
            .filter((edit) => edit.rowKey === rowKey)
            .map((edit) => [edit.column, edit.newValue]),
        )
      : NOTHING_STAGED
    const isNew = isTable && index < 0
    return {
      ...inspected,
      isNew,
      staged,
      id: `${tabId} ${rowKey ?? inspected.rowNumber}`,
      texts: columns.map(({ name }, col) => {
        if (isNew) return row[col] as CellText
        return staged.has(name) ? staged.get(name) : cellToText(row[col])
      }),
      stored:
        rowKey && loaded && result && !result.deletedRows?.has(index)
          ? { result, index, row: loaded }
          : undefined,
    }
  }, [inspected, tabId, isTable, result, schema, tableSchema, tableName, edits])
}
