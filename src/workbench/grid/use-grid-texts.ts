// Collects what the rows draw in one record, which stays the same while its content does: a new one draws all anew.

import { useMemo } from 'react'
import { redactRowValues } from '../../shared/redaction/redact-row-values'
import type { QueryResult } from '../../shared/results/query-result'
import { valueFault } from './cells/check-draft'
import { useCellTypes } from './cells/use-cell-types'
import { editsOf } from '../store/edits/edits-by-tab'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { cellToText } from '../store/tables/cell-to-text'
import { cellTextOf, cellTitle, MAX_TITLE_CHARS } from './cell-display'
import { changeInView } from './change-in-view'
import { isStagedCell, isTypedCell } from './display-rows'
import type { GridMasking } from './grid-masking'
import type { GridTexts } from './grid-row'
import { useCellButton } from './use-cell-button'

export function useGridTexts(
  tab: WorkbenchTab,
  { columns, rows }: QueryResult,
  masking: GridMasking,
): GridTexts {
  const cellButton = useCellButton(masking)
  const types = useCellTypes(tab, columns)
  const edits = useSession((session) => editsOf(session.pendingEditsByTab, tab.id))
  const failure = useSession((session) => session.pendingEditsErrors.get(tab.id))
  const failed = useMemo(() => {
    const ids = new Set(failure?.editIds)
    const rowKeys = edits.flatMap((edit) =>
      edit.kind === 'delete' && ids.has(edit.id) ? [edit.rowKey] : [],
    )
    return { ids, rowKeys: new Set(rowKeys) }
  }, [failure, edits])

  return useMemo(() => {
    const fault: GridTexts['fault'] = (row, col) => {
      const type = isStagedCell(row, col) ? types[col] : undefined
      return type && valueFault(type, cellTextOf(row, col))
    }
    return {
      fault,
      shownText(row, col) {
        const text = cellTextOf(row, col)
        return isTypedCell(row, col) ? text : masking.show(text, row.originalIndex, col)
      },
      note(row, col) {
        const editId = row.editIdByCol.get(col)
        if (editId !== undefined && failed.ids.has(editId)) {
          const message = failure?.message ?? ''
          return `Commit failed: ${masking.active ? redactRowValues(message) : message}`
        }
        const refused = fault(row, col)
        if (refused !== undefined) return refused
        if (editId !== undefined) {
          const loaded = cellToText(rows[row.originalIndex]?.[col])
          const shown = masking.show(loaded, row.originalIndex, col)
          const [old] = changeInView(shown, cellTextOf(row, col), 2 * MAX_TITLE_CHARS)
          return `Pending change — was ${cellTitle(old)}`
        }
        const isMasked = !isTypedCell(row, col) && masking.isHidden(row.originalIndex, col)
        return isMasked ? 'Masked (presentation mode)' : undefined
      },
      hasFailed({ status, insert, rowKey }, editId) {
        if (editId !== undefined) return failed.ids.has(editId)
        if (status === 'inserted') return insert !== undefined && failed.ids.has(insert.id)
        return status === 'deleted' && rowKey !== null && failed.rowKeys.has(rowKey)
      },
      cellButton,
    }
  }, [rows, masking, failure, failed, cellButton, types])
}
