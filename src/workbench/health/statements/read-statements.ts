// Which statements cost this database the most time? The extension pg_stat_statements knows. Where it is not
// ready, the outcome says what is missing, and how to add it.

import { errorText } from '../../../shared/errors/error-text'
import type { ReadForCheck } from '../postgres/pg-check'
import type { StatementsOutcome, TrackedStatement } from '../postgres/pg-panels'
import { isTrue, numberOf, textOf, type CheckRow } from '../result/cell-values'
import { unavailableResult, type HealthFinding } from '../result/health-result'
import { judgeStatements } from './judge-statements'

// The library defines the setting when the server loads it. The view stands in whatever schema was chosen for
// the extension, and its older versions know only one kind of time.
const EXTENSION_SQL = `
SELECT current_setting('pg_stat_statements.max', true) IS NOT NULL AS is_loaded,
  extension.extnamespace::regnamespace::text || '.' || quote_ident(view.relname) AS view,
  EXISTS (
    SELECT FROM pg_attribute WHERE attrelid = view.oid AND attname = 'total_exec_time'
  ) AS has_exec_time
FROM (SELECT) AS always
LEFT JOIN (
  pg_extension extension
  JOIN pg_class view
    ON view.relnamespace = extension.extnamespace AND view.relname = 'pg_stat_statements'
) ON extension.extname = 'pg_stat_statements'`

export async function readStatements(read: ReadForCheck): Promise<StatementsOutcome> {
  try {
    const [extension = {}] = await read(EXTENSION_SQL)
    const view = textOf(extension.view)
    const isLoaded = isTrue(extension.is_loaded)
    if (view === '' || !isLoaded) {
      return notEnabled([...(isLoaded ? [] : [NOT_LOADED]), ...(view === '' ? [NOT_CREATED] : [])])
    }
    const kind = isTrue(extension.has_exec_time) ? 'exec_' : ''
    const rows = (await read(statementsSql(view, kind))).map(trackedStatement)
    return { state: 'ok', rows, result: judgeStatements(rows) }
  } catch (error) {
    // A configuration may hold settings of the library without loading it.
    if (/must be loaded/.test(errorText(error))) return notEnabled([NOT_LOADED])
    return { state: 'unavailable', rows: [], result: unavailableResult(error) }
  }
}

function statementsSql(view: string, kind: 'exec_' | ''): string {
  return `
SELECT queryid::text, query, calls, total_${kind}time AS total_ms, mean_${kind}time AS mean_ms, rows,
  shared_blks_hit, shared_blks_read
FROM ${view}
WHERE dbid = (SELECT oid FROM pg_database WHERE datname = current_database())
ORDER BY total_ms DESC
LIMIT 50`
}

function trackedStatement(row: CheckRow): TrackedStatement {
  const hits = numberOf(row.shared_blks_hit)
  const blocks = hits + numberOf(row.shared_blks_read)
  return {
    queryId: textOf(row.queryid),
    query: textOf(row.query),
    calls: numberOf(row.calls),
    totalMs: numberOf(row.total_ms),
    meanMs: numberOf(row.mean_ms),
    rows: numberOf(row.rows),
    hitPercent: blocks === 0 ? null : (hits / blocks) * 100,
  }
}

function notEnabled(findings: readonly HealthFinding[]): StatementsOutcome {
  const summary = 'pg_stat_statements not enabled'
  return { state: 'not-installed', rows: [], result: { status: 'unknown', summary, findings } }
}

const NOT_LOADED: HealthFinding = {
  id: 'library',
  status: 'unknown',
  title: 'The server has not loaded the library',
  evidence:
    "Add pg_stat_statements to shared_preload_libraries (for example shared_preload_libraries = 'pg_stat_statements' " +
    'in postgresql.conf, or ALTER SYSTEM) and restart Postgres. Managed services expose this as a ' +
    'parameter-group setting.',
}

const NOT_CREATED: HealthFinding = {
  id: 'extension',
  status: 'unknown',
  title: 'This database does not have the extension',
  evidence: 'Create it with a role that is allowed to create extensions.',
  action: { label: 'Create extension', sql: 'CREATE EXTENSION pg_stat_statements;' },
}
