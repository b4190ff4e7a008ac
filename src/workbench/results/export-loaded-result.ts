// Writes the rows that a tab has loaded to a file, for the export commands of menu and keyboard.

import { ipc } from '../ipc'
import { errorText } from '../store/error-text'
import { useUpdateToasts } from '../store/use-update-toasts'
import type { WorkbenchTab } from '../store/workbench-tab'

export function exportLoadedResult(
  { title, queryResult }: Pick<WorkbenchTab, 'title' | 'queryResult'>,
  format: 'csv' | 'json',
): void {
  if (!queryResult) return
  const { columns, rows } = queryResult
  ipc.export
    .save({ format, defaultPath: exportName(title), columns, rows })
    .catch((error: unknown) => {
      const detail = errorText(error)
      useUpdateToasts
        .getState()
        .push({ tone: 'warn', title: 'The result was not exported', detail, actions: [] })
    })
}

export function exportName(title: string): string {
  return title.replace(/\.sql$/i, '')
}
