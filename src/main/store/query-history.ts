// The statements that were run. Only the newest are kept, and a list has only the beginning of long ones: after
// a dump was run, every list would be hundreds of megabytes.

import type { Database } from 'better-sqlite3'
import type { HistoryEntry, HistoryListOpts } from '../../shared/history/query-history'
import { beginningOf } from '../../shared/redaction/beginning-of'
import { redactErrorText } from '../../shared/redaction/redact-error-text'
import { markSecrets } from '../../shared/redaction/secret-to-fill-in'
import { containsPattern } from './contains-pattern'
import { createSideWriter } from './side-writer'
import { shrinkFile } from './shrink-file'
import type { QueryHistory, StatementRedaction } from './store'

const MAX_HISTORY_ROWS = 5_000
const TRIMMED_AT_ONCE = 1_000
const USUAL_LIMIT = 500

// Long statements have a limit of their own, so that a dump never displaces what was written by hand.
const LONG_BYTES = 100_000
const MAX_HISTORY_BYTES = 32 * 1024 * 1024
const TRIMMED_EVERY_BYTES = 1024 * 1024

const LISTED_CHARACTERS = 2_500 // more than any list shows

const COLUMNS = `id, connection_id AS connectionId, substr(sql, 1, ${LISTED_CHARACTERS}) AS sql,
  octet_length(sql) AS bytes, row_count AS rowCount,
  duration_ms AS durationMs, error, executed_at AS executedAt, hides_secrets AS hidesSecrets`

export function createQueryHistory(
  database: Database,
  { redactStatement }: StatementRedaction,
): QueryHistory {
  const insert = database.prepare(
    `INSERT INTO query_history (connection_id, sql, row_count, duration_ms, error, executed_at, hides_secrets)
     VALUES (:connectionId, :sql, :rowCount, :durationMs, :error, :executedAt, :hidesSecrets)`,
  )
  // Sorted by time alone, as the index is: a second column would cost every statement most of a millisecond.
  const deleteSurplus = database.prepare(
    `DELETE FROM query_history WHERE id IN
       (SELECT id FROM query_history ORDER BY executed_at DESC
        LIMIT ${TRIMMED_AT_ONCE} OFFSET ${MAX_HISTORY_ROWS})`,
  )
  // Only sizes are read, which takes a millisecond. Within one statement SQLite would gather the texts too.
  const readSizes = database.prepare<[], { id: number; bytes: number }>(
    `SELECT id, octet_length(sql) AS bytes FROM query_history ORDER BY executed_at DESC, id DESC`,
  )
  const readText = database.prepare<[number], Pick<StoredEntry, 'sql' | 'hidesSecrets'>>(
    'SELECT sql, hides_secrets AS hidesSecrets FROM query_history WHERE id = ?',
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
  const historyText = (id: number) => {
    const entry = Number.isInteger(id) ? readText.get(id) : undefined
    return entry ? marked(entry) : null
  }

  const writeAside = createSideWriter(database, 'history')

  let bytesSinceTrim = Infinity // an earlier version may have left more

  /**
   * Deletes the oldest entries beyond the limits. When there are many, it goes in
   * steps, with other work in between.
   */
  function trim(): void {
    if (deleteSurplus.run().changes === TRIMMED_AT_ONCE) {
      setImmediate(() => database.open && writeAside(trim))
    } else if (bytesSinceTrim > TRIMMED_EVERY_BYTES) {
      for (const id of beyondRoom(readSizes.all())) deleteOne.run(id)
      bytesSinceTrim = 0
    }
  }

  return {
    recordHistory: ({ sql, durationMs, error, ...entry }) =>
      writeAside(() => {
        const stored = redactStatement(entry.connectionId, sql)
        insert.run({
          ...entry,
          sql: stored,
          hidesSecrets: stored === sql ? 0 : 1,
          durationMs: durationMs === null ? null : Math.round(durationMs),
          error: error ? redactErrorText(beginningOf(error)) : null,
        })
        bytesSinceTrim += stored.length
        trim()
      }),
    listHistory,
    historyText,
    latestHistory: (connectionId) => {
      const [succeeded] = listHistory({ connectionId, status: 'ok', limit: 1 })
      const latest = succeeded ?? listHistory({ connectionId, limit: 1 })[0]
      if (!latest?.isCut) return latest ?? null
      const { isCut: _, ...entry } = latest
      return { ...entry, sql: historyText(latest.id) ?? latest.sql }
    },
    clearHistory: () => {
      deleteAll.run()
      shrinkFile(database)
    },
    deleteHistoryEntry: (id) => Number.isInteger(id) && deleteOne.run(id).changes > 0,
  }
}

/** Returns the entries that exceed the room for their kind, long or short. The newest of each kind always stays. */
function beyondRoom(newestFirst: readonly { id: number; bytes: number }[]): number[] {
  const taken = { long: 0, short: 0 }
  return newestFirst.flatMap(({ id, bytes }) => {
    const kind = bytes > LONG_BYTES ? 'long' : 'short'
    const isFirst = taken[kind] === 0
    taken[kind] += bytes
    return taken[kind] > MAX_HISTORY_BYTES && !isFirst ? [id] : []
  })
}

interface StoredEntry extends HistoryEntry {
  readonly hidesSecrets: 0 | 1 | null // null: recorded by an earlier version
  readonly bytes: number // of the whole statement
}

function listedEntry({ hidesSecrets, bytes, ...entry }: StoredEntry): HistoryEntry {
  const isCut = Buffer.byteLength(entry.sql) < bytes
  return { ...entry, sql: marked({ sql: entry.sql, hidesSecrets }), ...(isCut && { isCut }) }
}

/**
 * Marks the secrets that were hidden in a statement, for a user who runs it again.
 * Stars of its own stay as they are.
 */
function marked({ sql, hidesSecrets }: Pick<StoredEntry, 'sql' | 'hidesSecrets'>): string {
  return hidesSecrets === 0 || !sql.includes('***') ? sql : markSecrets(sql)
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
