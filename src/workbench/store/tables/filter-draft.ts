// A filter while it is being written: what is still missing, and how a value of the table becomes one.

import type { TableFilter } from '../session/workbench-tab'
import { needsValue, type FilterOperator } from './filter-operators'
import { betweenBounds, splitFilterList } from './filter-values'

export type FilterDraft = Pick<TableFilter, 'column' | 'op' | 'value'>

/** Says what is missing in a filter, in the words that the user reads. Undefined when the filter can be saved. */
export function filterProblem({ column, op, value }: FilterDraft): string | undefined {
  if (column === '') return 'Pick a column'
  if (!needsValue(op)) return undefined
  if (value.trim() === '') return 'Enter a value'
  if (op === 'BETWEEN' && !betweenBounds(value)) return 'Enter two values: low, high'
  if ((op === 'IN' || op === 'NOT IN') && splitFilterList(value).length === 0) {
    return 'Enter one or more values, separated by commas'
  }
  return undefined
}

/** Finds the rows that hold this very value. A blank one would count as not typed yet, so it is quoted. */
export function filterForValue(
  column: string,
  value: string | null,
  op: FilterOperator = '=',
): FilterDraft {
  if (value === null) return { column, op: 'IS NULL', value: '' }
  if (value.trim() !== '') return { column, op, value }
  const isNegated = op === '!=' || op.startsWith('NOT')
  return { column, op: isNegated ? 'NOT IN' : 'IN', value: `'${value}'` }
}

/** An id for a new filter, which differs from the ids of filters of other origins. */
export function newFilterId(): string {
  const salt = Math.random().toString(36).slice(2, 6).padEnd(4, '0')
  return `f-${Date.now().toString(36)}-${salt}`
}
