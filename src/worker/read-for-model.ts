// Runs a read whose rows may go to a model. A view or a function may give a column another name. So their
// definitions are read too, to mask each column as in its table.

import { modelReadRefusal } from '../shared/ai/model-read-refusal'
import type { SqlEngine } from '../shared/engines/engine-caps'
import { objectsUsedBy } from '../shared/masking/definitions-used-by'
import { withSourceNames } from '../shared/masking/source-names-in-sql'
import { redactListedStatements } from '../shared/redaction/redact-listed-statements'
import { redactPlan } from '../shared/redaction/redact-unwritten-literals'
import type { QueryResult } from '../shared/results/query-result'
import { leadingKeyword } from '../shared/sql/sql-skeleton'
import type { AiReadOptions, SqlEngineDriver } from './driver'
import { ONLY_READS_HERE } from './statement-refusals'

export async function readForModel(
  driver: SqlEngineDriver,
  engine: SqlEngine,
  { sql, params, ...options }: AiReadOptions & { sql: string; params?: unknown[] | undefined },
): Promise<QueryResult> {
  // The definitions come first, as both the refusal and the masking below depend on them.
  const used = await objectsUsedBy(sql, engine, async (definitionsSql) => {
    const limits = { timeoutMs: TIMEOUT_MS, followsPath: true }
    const { rows, truncated } = await driver.sidebandQuery(definitionsSql, undefined, limits)
    // A list that was cut short could lack the very view that hides a column's source, so nothing
    // is run.
    if (truncated) throw new Error('The views of this statement are too long to be checked.')
    return rows
  })
  // The statement may look harmless while a view or function it uses is not. The first refusal
  // throws before `aiQuery` is reached.
  if (options.reader === 'model') {
    for (const { name, text = '' } of used.definitions) {
      const refusal = modelReadRefusal(text, engine)
      if (refusal !== undefined) throw new Error(`${ONLY_READS_HERE} (in ${name}: ${refusal})`)
    }
  }
  // The reads of definitions aren't given the signal, so a stop during them takes effect here,
  // before the query starts.
  options.signal?.throwIfAborted()
  const result = await driver.aiQuery(sql, params, options)
  if (leadingKeyword(sql, engine) !== 'explain') {
    const rows = redactListedStatements(result, sql, engine, used)
    return withSourceNames(sql, { ...result, rows }, engine, used)
  }
  // A plan's cells are text rather than values of columns, so each is redacted by the statement's
  // own text. Cells that aren't strings stay as they are.
  const rows = result.rows.map((row) =>
    row.map((cell) => (typeof cell === 'string' ? redactPlan(cell, sql) : cell)),
  )
  return { ...result, rows }
}

/**
 * Holds for each read of definitions, not for the query itself.
 */
const TIMEOUT_MS = 10_000
