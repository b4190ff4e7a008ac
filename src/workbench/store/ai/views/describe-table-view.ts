// A view of a table in short phrases, one for each thing that it changes.

import { counted } from '../../../../shared/plural'
import { needsValue } from '../../tables/filter-operators'
import type { TableView, ViewColumn } from '../../session/agent-card'
import type { TableFilter, TableSort } from '../../session/workbench-tab'

const MAX_COLUMNS = 8

export function describeTableView(
  { columns, sort, filters, limit }: TableView,
  known: readonly ViewColumn[] = [],
): string[] {
  return [
    ...(columns ? [`Columns: ${listed(columns)}`] : []),
    ...(sort ? [`Sort: ${sort.map((key) => sortPhrase(key, known)).join(', ') || 'none'}`] : []),
    ...(filters?.length === 0 ? ['Filters: none'] : []),
    ...(filters ?? []).map((filter) => `Filter: ${filterPhrase(filter)}`),
    ...(limit ? [`Limit: ${counted(limit, 'row')}`] : []),
  ]
}

function listed(names: readonly string[]): string {
  const more = names.length - MAX_COLUMNS
  return names.slice(0, MAX_COLUMNS).join(', ') + (more > 0 ? ` +${more} more` : '')
}

function sortPhrase({ column, direction }: TableSort, known: readonly ViewColumn[]): string {
  const type = known.find(({ name }) => name === column)?.dataType ?? ''
  const [down, up] = TEMPORAL.test(type)
    ? ['newest first', 'oldest first']
    : ['descending', 'ascending']
  return `${column} ${direction === 'desc' ? down : up}`
}

const TEMPORAL = /^\s*(?:date|timestamp|time\b)/i

function filterPhrase({ column, op, value }: Omit<TableFilter, 'id' | 'enabled'>): string {
  return needsValue(op) ? `${column} ${op} ${value}` : `${column} ${op}`
}
