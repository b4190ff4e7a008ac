// Runs the statements of a notebook cell one after the other, up to the first that fails.

import type { PgNotice, QueryResult } from '../../../shared/results/query-result'
import { errorText } from '../../../shared/errors/error-text'
import { noticesOf } from '../../../shared/errors/failure-notices'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { scriptRefusal } from '../../../shared/sql/unsupported-statement-reason'

export interface ScriptOutcome {
  readonly results: readonly QueryResult[]
  readonly error: string | null // with the statement's place, where there are several
  readonly notices: readonly PgNotice[] // of all statements, the failed one included
}

export interface ScriptRun {
  readonly engine: string | undefined
  readonly run: (sql: string) => Promise<QueryResult>
  /** Called before each statement but the first. Returns the reason to go no further, or null. */
  readonly stopReason: () => string | null
}

export async function runScript(
  script: string,
  { engine, run, stopReason }: ScriptRun,
): Promise<ScriptOutcome> {
  const statements = splitSqlStatements(script, engine)
  const unsupported = scriptRefusal(script, engine)
  if (unsupported) return { results: [], notices: [], error: unsupported.message }
  const results: QueryResult[] = []
  const notices: PgNotice[] = []
  for (const [index, sql] of statements.entries()) {
    const place = statements.length > 1 ? ` (statement ${index + 1} of ${statements.length})` : ''
    const refusal = index > 0 ? stopReason() : null
    if (refusal !== null) return { results, notices, error: refusal + place }
    try {
      const { further = [], ...result } = await run(sql)
      notices.push(...(result.notices ?? []))
      results.push(result, ...further.map((next) => ({ ...next, durationMs: 0 })))
    } catch (error) {
      notices.push(...noticesOf(error))
      return { results, notices, error: errorText(error) + place }
    }
  }
  return { results, notices, error: null }
}

/** The last result with rows to show; without one, the last. */
export function resultToShow(results: readonly QueryResult[]): QueryResult | undefined {
  return results.findLast(({ columns }) => columns.length > 0) ?? results.at(-1)
}
