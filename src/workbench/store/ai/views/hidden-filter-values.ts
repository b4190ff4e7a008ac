// Hides the values of filters from a model that may not see data. The model reads a placeholder instead, and
// repeats it for a filter that is to stay. The real value is then put back here.

import type { TableFilter } from '../../session/workbench-tab'

export const HIDDEN_FILTER_VALUE = '<hidden>'

type Filter = Pick<TableFilter, 'column' | 'op' | 'value'>

export type MergedFilters =
  | { readonly ok: true; readonly filters: readonly Filter[] }
  | { readonly ok: false; readonly error: string }

/** Puts the current values in place of the placeholders. Each current filter replaces one placeholder at most. */
export function mergeHiddenFilterValues(
  proposed: readonly Filter[],
  current: readonly Filter[],
): MergedFilters {
  const unused = [...current]
  const filters: Filter[] = []
  for (const filter of proposed) {
    if (!isHiddenValue(filter.value)) {
      filters.push(filter)
      continue
    }
    const { column, op } = filter
    const index = unused.findIndex((other) => other.column === column && other.op === op)
    const [match] = index < 0 ? [] : unused.splice(index, 1)
    if (!match) {
      const error =
        `The filter on "${column}" used the hidden-value placeholder, but no current filter on that ` +
        'column and operator exists.'
      return { ok: false, error }
    }
    filters.push({ ...filter, value: match.value })
  }
  return { ok: true, filters }
}

export function isHiddenValue(value: string): boolean {
  return value.trim() === HIDDEN_FILTER_VALUE
}
