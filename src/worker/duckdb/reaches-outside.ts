// Would a statement write a file, or run SQL that nobody has looked at? Its type does not tell: a SELECT may
// copy in its WITH, and some functions run a text. So the engine is asked for its plan, where macros, views
// and texts that were put together stand open.

import type { DuckDBConnection, DuckDBPreparedStatement } from '@duckdb/node-api'
import { sqlReading } from '../../shared/sql/sql-reading'
import { skeletonKeyword, skeletonOf } from '../../shared/sql/sql-skeleton'

export const REACHES_OUTSIDE =
  'rejected: this statement reaches outside the session (files, extensions, settings) and is not allowed. ' +
  'To write a file, use “Export…” below the rows.'

/** These functions run the text that they are given, the last two in an attached PostgreSQL. */
const RUNS_TEXT = /\b(?:json_execute_serialized_sql|postgres_query|postgres_execute)\b/i

/** A PRAGMA and a TRUNCATE cannot be explained, and hold no query of their own. */
const WITHOUT_PLAN = ['pragma', 'truncate']

export function namesOutsideFunction(sql: string): boolean {
  return RUNS_TEXT.test(skeletonOf(sql, sqlReading('duckdb'), 'unquoted'))
}

/**
 * Whether the text looks like a COPY. Then the refusal is ours, whatever the path: the engine has its own
 * words for other files.
 */
export function looksLikeCopy(sql: string): boolean {
  const copy = /^(?:copy|export)\b|\bas (?:(?:not )?materialized )?\( ?copy\b/
  return copy.test(skeletonOf(sql, sqlReading('duckdb')))
}

/**
 * Whether the statement's plan writes a file or runs hidden SQL. `bind` sets the statement's values, which
 * may decide what a table function runs.
 */
export async function planReachesOutside(
  connection: DuckDBConnection,
  sql: string,
  bind: (statement: DuckDBPreparedStatement) => void,
): Promise<boolean> {
  if (WITHOUT_PLAN.includes(skeletonKeyword(skeletonOf(sql, sqlReading('duckdb'))))) return false
  const explain = await connection.prepare(`EXPLAIN (FORMAT json) ${sql}`)
  try {
    bind(explain)
    const rows = (await explain.runAndReadAll()).getRowsJson()
    return rows.some(([, plan]) =>
      stepNames(JSON.parse(String(plan)) as PlanStep[]).some(isOutside),
    )
  } finally {
    explain.destroySync()
  }
}

interface PlanStep {
  readonly name: string
  readonly children: readonly PlanStep[]
}

function stepNames(steps: readonly PlanStep[]): string[] {
  return steps.flatMap(({ name, children }) => [name, ...stepNames(children)])
}

function isOutside(step: string): boolean {
  return /COPY|EXPORT/.test(step) || RUNS_TEXT.test(step)
}
