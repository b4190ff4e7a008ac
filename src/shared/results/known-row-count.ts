// How many rows did a statement return or change? Servers send a zero with statements that they do not count, and it
// would read as if nothing had changed.

import type { QueryResult } from './query-result'

export function knownRowCount(
  { columns, command, rowCount }: Pick<QueryResult, 'columns' | 'command' | 'rowCount'>,
  engine: string | undefined,
): number | undefined {
  if (rowCount > 0 || columns.length > 0) return rowCount
  return countsRows(command, engine) ? rowCount : undefined
}

export function countsRows(command = '', engine?: string): boolean {
  const counted = engine === 'clickhouse' ? COUNTED_BY_CLICKHOUSE : COUNTED
  return counted.has(command.trim().toUpperCase())
}

const COUNTED = new Set(['INSERT', 'UPDATE', 'DELETE', 'MERGE', 'COPY', 'MOVE', 'FETCH', 'SELECT'])

/** It changes rows in the background, after its answer. */
const COUNTED_BY_CLICKHOUSE = new Set(['INSERT', 'SELECT'])
