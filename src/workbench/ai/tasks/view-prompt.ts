// What a model reads of a table before it proposes another view of it: columns and settings, and no rows.

import { needsValue } from '../../store/tables/filter-operators'
import { HIDDEN_FILTER_VALUE } from '../../store/ai/views/hidden-filter-values'
import type { ViewColumn } from '../../store/session/agent-card'
import { clipped } from '../../store/ai/clipped'
import type { CurrentView } from './current-view'

const MOST_COLUMNS = 80
const MOST_REQUEST_CHARS = 500

export interface ViewRequest {
  readonly request: string
  readonly table: string
  readonly columns: readonly ViewColumn[]
  readonly current: CurrentView
  readonly showValues: boolean // of the filters
}

export function viewPrompt({ request, table, columns, current, showValues }: ViewRequest): string {
  const sort = current.sort.map(({ column, direction }) => `${column} ${direction}`)
  const filters = current.filters.map(({ column, op, value }) =>
    needsValue(op)
      ? `${column} ${op} ${showValues ? value : HIDDEN_FILTER_VALUE}`
      : `${column} ${op}`,
  )
  return [
    `Table: ${table}`,
    `Today: ${today()}`,
    'Columns:',
    ...columns.slice(0, MOST_COLUMNS).map(({ name, dataType }) => `- ${name} (${dataType})`),
    '',
    'Current view:',
    `- Visible columns: ${current.columns.join(', ') || '(all)'}`,
    `- Sort: ${sort.join(', ') || 'none'}`,
    `- Filters: ${filters.join('; ') || 'none'}`,
    `- Page size: ${current.limit}`,
    '',
    `Request: ${clipped(request.trim(), MOST_REQUEST_CHARS)}`,
  ].join('\n')
}

/** The date in the user's time zone, such as 2026-05-04. */
function today(): string {
  return new Date().toLocaleDateString('sv')
}
