// The statements that were run. Only the newest are kept.

import type { Database } from 'better-sqlite3'
import type { HistoryEntry, HistoryListOpts } from '../../shared/history/query-history'
import { beginningOf } from '../../shared/redaction/beginning-of'
import { redactErrorText, redactSqlSecrets } from '../../shared/redaction/redact-error-text'
import { markSecrets } from '../../shared/redaction/secret-to-fill-in'
import { containsPattern } from './contains-pattern'
import { createSideWriter } from './side-writer'
import type { QueryHistory } from './store'

const MAX_HISTORY_ROWS = 5_000
const TRIMMED_AT_ONCE = 1_000
const USUAL_LIMIT = 500

const COLUMNS = `id, connection_id AS connectionId, sql, row_count AS rowCount,
  duration_ms AS durationMs, error, executed_at AS executedAt, hides_secrets AS hidesSecrets`

export function createQueryHistory(database: Database): QueryHistory {
  const insert = database.prepare(
    `INSERT INTO query_history (connection_id, sql, row_count, duration_ms, error, executed_at, hides_secrets)
     VALUES (:connectionId, :sql, :rowCount, :durationMs, :error, :executedAt, :hidesSecrets)`,
  )
  // In the index's own order: sorting ties as well would cost every statement most of a millisecond.
  const deleteSurplus = database.prepare(
    `DELETE FROM query_history WHERE id IN
       (SELECT id FROM query_history ORDER BY executed_at DESC
        LIMIT ${TRIMMED_AT_ONCE} OFFSET ${MAX_HISTORY_ROWS})`,
  )
  const deleteOne = database.prepare('DELETE FROM query_history WHERE id = ?')
  const deleteAll = database.prepare('DELETE FROM query_history')

  const listHistory = (options: HistoryListOpts = {}) => {
    const { sql, values } = buildHistoryListQuery(options)
    return database
      .prepare<unknown[], StoredEntry>(sql)
      .all(...values)
      .map(listedEntry)
  }

  const writeAside = createSideWriter(database, 'history')

  /** A history that is far too long goes in steps, with other work in between. */
  function trim(): void {
    if (deleteSurplus.run().changes < TRIMMED_AT_ONCE) return
    setImmediate(() => database.open && writeAside(trim))
  }

  return {
    recordHistory: ({ sql, durationMs, error, ...entry }) =>
      writeAside(() => {
        const stored = redactSqlSecrets(sql)
        insert.run({
          ...entry,
          sql: stored,
          hidesSecrets: stored === sql ? 0 : 1,
          durationMs: durationMs === null ? null : Math.round(durationMs),
          error: error ? redactErrorText(beginningOf(error)) : null,
        })
        trim()
      }),
    listHistory,
    latestHistory: (connectionId) => {
      const [succeeded] = listHistory({ connectionId, status: 'ok', limit: 1 })
      return succeeded ?? listHistory({ connectionId, limit: 1 })[0] ?? null
    },
    clearHistory: () => {
      deleteAll.run()
    },
    deleteHistoryEntry: (id) => Number.isInteger(id) && deleteOne.run(id).changes > 0,
  }
}

interface StoredEntry extends HistoryEntry {
  readonly hidesSecrets: 0 | 1 | null // null: recorded by an earlier version
}

/** Whoever takes the statement up again finds its hidden secrets marked; stars of its own stay as they are. */
function listedEntry({ hidesSecrets, ...entry }: StoredEntry): HistoryEntry {
  if (hidesSecrets === 0 || !entry.sql.includes('***')) return entry
  return { ...entry, sql: markSecrets(entry.sql) }
}

function buildHistoryListQuery({
  limit = USUAL_LIMIT,
  connectionId,
  search = '',
  status = 'all',
  duration = 'all',
}: HistoryListOpts): { sql: string; values: unknown[] } {
  const conditions: string[] = []
  const values: unknown[] = []
  if (connectionId) {
    conditions.push('connection_id = ?')
    values.push(connectionId)
  }
  if (search.trim()) {
    conditions.push("sql LIKE ? ESCAPE '\\'")
    values.push(containsPattern(search.trim()))
  }
  if (status !== 'all') conditions.push(status === 'ok' ? 'error IS NULL' : 'error IS NOT NULL')
  if (duration !== 'all') conditions.push(`duration_ms ${DURATION[duration]}`)
  const where = conditions.length > 0 ? `WHERE ${conditions.join(' AND ')}` : ''
  values.push(Math.min(Math.max(limit, 1), MAX_HISTORY_ROWS))
  return {
    sql: `SELECT ${COLUMNS} FROM query_history ${where} ORDER BY executed_at DESC, id DESC LIMIT ?`,
    values,
  }
}

const DURATION = { fast: '< 100', medium: 'BETWEEN 100 AND 1000', slow: '> 1000' }
