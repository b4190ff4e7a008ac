// The record of what was done on important connections: written once, listed, verified, and pruned
// from its oldest end.

import { setImmediate } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import type { AuditEntry, AuditListOpts } from '../../shared/audit/audit-log'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { redactErrorText, redactSqlSecrets } from '../../shared/redaction/redact-error-text'
import { logger } from '../log/logger'
import { computeAuditHash, GENESIS_HASH, verifyChain } from './audit-chain'
import { writeAuditExport } from './audit-export'
import { containsPattern } from './contains-pattern'
import type { SettingsRows } from './settings-rows'
import type { AuditInput, AuditLog } from './store'

const DEFAULT_RETENTION_DAYS = 90
const DAY_MS = 86_400_000
const PAGE_ROWS = 2_000 // read or pruned at once; other work happens in between
const SEARCHED_ROWS = 20_000 // the same for a search, which only looks at them

type AuditFilter = Omit<AuditListOpts, 'limit' | 'offset'>

const COLUMNS = `id, ts, connection_id AS connectionId, connection_name AS connectionName,
  db_user AS dbUser, statement, iif(outcome = 'error', 'error', 'ok') AS outcome, error,
  affected_rows AS affectedRows, duration_ms AS durationMs, source, prev_hash AS prevHash, hash`

export function createAuditLog(database: Database, settings: SettingsRows): AuditLog {
  const lastHash = database
    .prepare<[], string>('SELECT hash FROM audit_log ORDER BY id DESC LIMIT 1')
    .pluck()
  const oldest = database.prepare<[], number>('SELECT min(id) FROM audit_log').pluck()
  const newest = database.prepare<[], number>('SELECT max(id) FROM audit_log').pluck()
  const lastBefore = database
    .prepare<[number], number | null>('SELECT max(id) FROM audit_log WHERE ts < ?')
    .pluck()
  const markPruning = database.prepare("UPDATE audit_meta SET value = ? WHERE key = 'pruning'")
  const deleteOldest = database.prepare('DELETE FROM audit_log WHERE id <= ?')
  const exists = database.prepare('SELECT 1 FROM audit_log WHERE id = ?')
  const insert = database.prepare(
    `INSERT INTO audit_log
       (ts, connection_id, connection_name, db_user, statement, outcome, error, affected_rows,
        duration_ms, source, prev_hash, hash)
     VALUES
       (:ts, :connectionId, :connectionName, :dbUser, :statement, :outcome, :error, :affectedRows,
        :durationMs, :source, :prevHash, :hash)`,
  )

  const appendAudit = database.transaction((input: AuditInput): AuditEntry => {
    const fields = {
      ts: input.ts ?? Date.now(),
      connectionId: input.connectionId,
      connectionName: storable(input.connectionName),
      dbUser: storable(input.dbUser),
      statement: storable(redactSqlSecrets(input.statement)),
      outcome: input.error ? ('error' as const) : ('ok' as const),
      error: input.error ? storable(redactErrorText(input.error)) : null,
      affectedRows: input.affectedRows ?? null,
      durationMs: input.durationMs === undefined ? null : Math.round(input.durationMs),
      source: input.source,
      prevHash: lastHash.get() ?? GENESIS_HASH,
    }
    const hash = computeAuditHash(fields)
    const { lastInsertRowid } = insert.run({ ...fields, hash })
    return { id: Number(lastInsertRowid), ...fields, hash }
  })

  /** Oldest first. Rows that come in meanwhile are left out. */
  function* pages(filter: AuditFilter = {}): Generator<AuditEntry[]> {
    const { where, values } = whereOf(filter)
    const select = database.prepare<unknown[], AuditEntry>(
      `SELECT ${COLUMNS} FROM audit_log NOT INDEXED
       WHERE id > ? AND id <= ? AND ${where} ORDER BY id LIMIT ?`,
    )
    const last = newest.get()
    let after = 0
    for (;;) {
      const page = select.all(after, last, ...values, PAGE_ROWS)
      if (page.length > 0) yield page
      if (page.length < PAGE_ROWS) return
      after = page.at(-1)!.id
    }
  }

  /** No index helps here, and a search that finds little reads the whole log. */
  async function searchAudit(
    filter: AuditFilter,
    limit: number,
    offset: number,
  ): Promise<AuditEntry[]> {
    const { where, values } = whereOf(filter)
    const select = database.prepare<unknown[], AuditEntry>(
      `SELECT ${COLUMNS} FROM audit_log NOT INDEXED
       WHERE id > ? AND id <= ? AND ${where} ORDER BY id DESC LIMIT ?`,
    )
    const wanted = offset + limit
    const found: AuditEntry[] = []
    const first = oldest.get() ?? 0
    let to = newest.get() ?? -1
    while (to >= first && found.length < wanted) {
      found.push(...select.all(to - SEARCHED_ROWS, to, ...values, wanted - found.length))
      to -= SEARCHED_ROWS
      await setImmediate()
    }
    return found.slice(offset)
  }

  /** By id, not by time: only a whole beginning can go without breaking the chain. */
  const deleteUpTo = database.transaction((id: number): number => {
    markPruning.run('1')
    const { changes } = deleteOldest.run(id)
    markPruning.run('0')
    return changes
  })

  async function pruneAudit(cutoff: number): Promise<number> {
    const last = lastBefore.get(cutoff)
    if (!last) return 0
    let removed = 0
    for (let id = oldest.get()!; id <= last; id += PAGE_ROWS) {
      removed += deleteUpTo(Math.min(id + PAGE_ROWS - 1, last))
      await setImmediate()
    }
    return removed
  }

  return {
    appendAudit,
    recordAuditStatements: (origin, statements) => {
      if (!origin || !isSqlEngine(origin.engine)) return
      try {
        if (origin.tag !== 'prod' && settings.get('auditAllConnections') !== true) return
        const { connectionId, connectionName, user: dbUser } = origin
        for (const { sql: statement, ...details } of statements) {
          appendAudit({ connectionId, connectionName, dbUser, statement, ...details })
        }
      } catch (error) {
        logger.error('[ketrel] audit write failed (non-fatal):', error)
      }
    },
    listAudit: async ({ limit, offset, ...filter }) => {
      if (filter.text?.trim() || filter.outcome) return searchAudit(filter, limit, offset)
      const { where, values } = whereOf(filter)
      return database
        .prepare<unknown[], AuditEntry>(
          `SELECT ${COLUMNS} FROM audit_log WHERE ${where} ORDER BY id DESC LIMIT ? OFFSET ?`,
        )
        .all(...values, limit, offset)
    },
    exportAudit: (path, { format, filter }) => writeAuditExport(path, format, pages(filter)),
    verifyAudit: () => verifyChain(pages(), (id) => exists.get(id) === undefined),
    runAuditRetention: async () => {
      try {
        const stored = settings.get('auditRetentionDays')
        const days = typeof stored === 'number' ? stored : DEFAULT_RETENTION_DAYS
        return days > 0 ? await pruneAudit(Date.now() - days * DAY_MS) : 0
      } catch (error) {
        logger.error('[ketrel] audit retention failed (non-fatal):', error)
        return 0
      }
    },
  }
}

function whereOf({ connectionId, from, to, outcome, text = '' }: AuditFilter) {
  const conditions = ['true']
  const values: unknown[] = []
  const add = (condition: string, ...bound: unknown[]) => {
    conditions.push(condition)
    values.push(...bound)
  }
  if (connectionId) add('connection_id = ?', connectionId)
  if (from !== undefined) add('ts >= ?', from)
  if (to !== undefined) add('ts <= ?', to)
  if (outcome) add('outcome = ?', outcome)
  if (text.trim()) {
    const columns = ['statement', 'connection_name', 'db_user', "ifnull(error, '')"]
    const matches = columns.map((column) => `${column} LIKE ? ESCAPE '\\'`).join(' OR ')
    add(`(${matches})`, ...columns.map(() => containsPattern(text.trim())))
  }
  return { where: conditions.join(' AND '), values }
}

/** Half a character pair is stored as another character, and the row's hash would no longer fit. */
function storable(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\uFFFD')
}
