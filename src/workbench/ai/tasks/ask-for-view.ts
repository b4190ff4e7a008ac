// Turns a wish in plain words into a view of a table, or into a condition for the user to review. Nothing is
// applied here.

import { isAiRowDataAllowed } from '../../../shared/ai/ai-sharing'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { starOf, tableColumns } from '../../store/tables/table-key'
import type { TableView, ViewColumn } from '../../store/session/agent-card'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { useSession } from '../../store/use-session'
import { mergeHiddenFilterValues } from '../../store/ai/views/hidden-filter-values'
import { changedParts, currentView } from './current-view'
import { readViewAnswer } from './read-view-answer'
import { runAiTask } from './run-ai-task'
import { viewPrompt } from './view-prompt'

/**
 * The kind decides what can be offered: nothing, a view to apply, or a condition inside a complete
 * query. The explanation comes with each of them.
 */
export type ViewSuggestion = { readonly explanation: string } & (
  | { readonly kind: 'none' }
  | { readonly kind: 'view'; readonly view: TableView; readonly columns: readonly ViewColumn[] }
  | {
      readonly kind: 'where'
      readonly where: string // what the filters cannot express
      readonly sql: string // a query with it
    }
)

/**
 * The limit of the query built for a condition.
 */
const MOST_ROWS = 200

export async function askForView(
  request: string,
  tab: WorkbenchTab,
  signal: AbortSignal,
): Promise<ViewSuggestion> {
  const { tableSchema = '', tableName = '' } = tab
  // Read once, before the wait, so the answer is interpreted with the schema and connection for
  // which the prompt was written.
  const { schema, settings, activeConfig } = useSession.getState()
  const columns = tableColumns(schema, tableSchema, tableName)
  const current = currentView(tab, columns)
  const prompt = viewPrompt({
    request,
    columns,
    current,
    table: `${tableSchema}.${tableName}`,
    showValues: isAiRowDataAllowed(activeConfig?.id, settings.connectionAiRowData),
  })
  // A rejection is not caught here and reaches the caller.
  const answer = await runAiTask({ task: 'nl-view', prompt, signal })

  const engine = activeConfig?.engine
  const read = readViewAnswer(answer, columns, engine)
  const { kind, explanation } = read
  if (kind === 'none') return read
  if (kind === 'where') {
    const dialect = dialectFor(engine)
    const table = dialect.qualify(tableSchema, tableName)
    const star = starOf(schema, tableSchema, tableName, dialect)
    const sql = `SELECT ${star}\nFROM ${table}\nWHERE ${read.where}\nLIMIT ${MOST_ROWS};`
    return { ...read, sql }
  }
  // The prompt may show "<hidden>" for a filter's value. This puts the current values back, and
  // fails if the answer hides a value that no current filter has.
  const merged = mergeHiddenFilterValues(read.view.filters ?? [], current.filters)
  if (!merged.ok) return { kind: 'none', explanation: merged.error }
  const { filters } = merged
  // Filters are added only if the answer had some of its own. Otherwise the empty list from the
  // merge would read as a wish to remove the current ones. Parts equal to the current view then
  // drop out: a limit of 50 on a page size of 50 leaves no limit.
  const view = changedParts({ ...read.view, ...(read.view.filters && { filters }) }, current)
  return Object.keys(view).length === 0
    ? { kind: 'none', explanation: 'The table already looks like that. Nothing to change.' }
    : { kind, explanation, view, columns }
}
