// The rows of an action's outcome, cut down to what a model can use. The application masks them, or takes
// them out, before they leave.

import type { AiActionResult } from '../../../../shared/ai/agent-actions'
import { isSqlEngine } from '../../../../shared/engines/engine-caps'
import { objectsUsedBy } from '../../../../shared/masking/definitions-used-by'
import { nameRowFields } from '../../../../shared/masking/name-row-fields'
import { withSourceNames, type UsedObjects } from '../../../../shared/masking/source-names-in-sql'
import type { QueryResult } from '../../../../shared/results/query-result'
import { redactListedStatements } from '../../../../shared/redaction/redact-listed-statements'
import { plural } from '../../../../shared/plural'
import type { Session } from '../../session/session'
import { watchSession } from '../../watch-session'
import { run } from '../../../base/run-catalog-query'

const MAX_ROWS = 50
const MAX_CELL_CHARS = 500

export type ActionData = NonNullable<AiActionResult['data']>

/**
 * Returns the result of a tab's run for the model. Looks up the views that it read, since masking also goes
 * by the names of the columns behind them.
 */
export async function tabResultData(
  result: QueryResult,
  session: () => Session,
): Promise<ActionData> {
  const { sql = '' } = result
  const engine = session().activeConfig?.engine
  const isSameSession = watchSession(session)
  const ask = async (query: string) => {
    const rows = await run(query)
    // Another connection has views of its own. Without the right ones, more is masked.
    if (!isSameSession()) throw new Error('The connection was changed.')
    return rows
  }
  const used = isSqlEngine(engine) ? await objectsUsedBy(sql, engine, ask) : undefined
  return resultData(result, engine, used)
}

export function resultData(result: QueryResult, engine?: string, used?: UsedObjects): ActionData {
  const { rowCount, sql = '' } = result
  // What was read for a model comes with its sources, and without the values of others' statements.
  const { columns } = used ? withSourceNames(sql, result, engine, used) : result
  const rows = used ? redactListedStatements(result, sql, engine, used) : result.rows
  const isPivoted = columns.some(({ pivotedFrom }) => pivotedFrom !== undefined)
  return {
    columns: columns.map(({ name }) => name),
    dataTypes: columns.map(({ dataTypeName }) => dataTypeName),
    sources: columns.map(({ sourceName, sources = [] }) => [
      ...(sourceName === undefined ? [] : [{ name: sourceName }]),
      ...sources,
    ]),
    ...(isPivoted && { pivotedFrom: columns.map(({ pivotedFrom = null }) => pivotedFrom) }),
    rows: rows
      .slice(0, MAX_ROWS)
      .map((row) => row.map((cell, index) => safeCell(nameRowFields(cell, columns[index] ?? {})))),
    rowCount,
    ...(result.truncated && { isCut: true }),
  }
}

export function safeCell(value: unknown): unknown {
  if (typeof value === 'string') return clipped(value)
  if (typeof value === 'bigint') return value.toString()
  if (value == null) return null
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : value.toISOString()
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return '[binary]'
  try {
    const json = JSON.stringify(value) as string | undefined
    if (json === undefined) return null
    return json.length > MAX_CELL_CHARS ? clipped(json) : value
  } catch {
    return String(value).slice(0, MAX_CELL_CHARS)
  }
}

function clipped(text: string): string {
  return text.length > MAX_CELL_CHARS ? `${text.slice(0, MAX_CELL_CHARS)}…` : text
}

/** "3 rows", "The first 10000 rows; there are more", "2 rows affected" or "CREATE TABLE done". */
export function affectedNote({ columns, rowCount, command, truncated }: QueryResult): string {
  if (truncated && rowCount === 0) return 'The first row is too long to be shown'
  const rows = `${rowCount} ${plural(rowCount, 'row')}`
  if (columns.length > 0) return truncated ? `The first ${rows}; there are more` : rows
  return command && rowCount === 0 ? `${command} done` : `${rows} affected`
}
