// Copies a result, or the chosen rows of one, to the clipboard. What the audience may not see stays masked.

import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { ExportFormat, InsertRules } from '../../../shared/exports/export-job'
import type { QueryResult } from '../../../shared/results/query-result'
import { maskResultForClipboard } from '../../store/presentation/mask-result-for-clipboard'
import { useSession } from '../../store/use-session'
import { pickRows } from './pick-rows'
import { formatResult, type CopyAsFormat } from './result-text'

export interface CopyOptions {
  readonly chosenRows?: ReadonlySet<number> | undefined
  readonly targetTable?: string | undefined
  readonly insertRules?: InsertRules | undefined
}

/** Copies a result in this format. Rejects when the browser does not allow it. */
export async function copyResult(
  result: QueryResult,
  format: ExportFormat | CopyAsFormat,
  { chosenRows, targetTable, insertRules }: CopyOptions = {},
): Promise<void> {
  const { settings, activeConfig } = useSession.getState()
  // Masked first: a few rows alone may not show what kind of column they come from.
  const masked = maskResultForClipboard(result)
  const text = formatResult(pickRows(masked, chosenRows), format, {
    targetTable,
    insertRules,
    csv: settings.csvExport,
    dialect: dialectFor(activeConfig?.engine),
  })
  await navigator.clipboard.writeText(text)
}
