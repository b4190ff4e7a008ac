// How does a click on a column change the order of the rows? First ascending, then descending, then not sorted by it.

import type { TableSort, WorkbenchTab } from '../store/session/workbench-tab'

type SqlSort = WorkbenchTab['sortColumn']

/** Tables sort by several columns, the first one first. */
export function cycleTableSort(keys: readonly TableSort[], column: string): TableSort[] {
  const key = keys.find((candidate) => candidate.column === column)
  if (!key) return [...keys, { column, direction: 'asc' }]
  return key.direction === 'asc' ? flipKey(keys, column) : removeKey(keys, column)
}

/** Loaded rows sort by one column at a time. */
export function cycleSqlSort(sort: SqlSort, index: number): SqlSort {
  if (sort?.index !== index) return { index, direction: 'asc' }
  return sort.direction === 'asc' ? { index, direction: 'desc' } : null
}

export function flipKey(keys: readonly TableSort[], column: string): TableSort[] {
  return keys.map((key) =>
    key.column === column ? { column, direction: opposite(key.direction) } : key,
  )
}

export function removeKey(keys: readonly TableSort[], column: string): TableSort[] {
  return keys.filter((key) => key.column !== column)
}

export function opposite(direction: 'asc' | 'desc'): 'asc' | 'desc' {
  return direction === 'asc' ? 'desc' : 'asc'
}
