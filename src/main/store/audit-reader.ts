// Reads the audit log on the thread that also carries every query. So it never looks at many rows at
// once, however few of them a filter lets through.

import { setImmediate } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import type { AuditEntry, AuditListOpts } from '../../shared/audit/audit-log'
import { containsPattern } from './contains-pattern'

type AuditFilter = Omit<AuditListOpts, 'limit' | 'offset'>

const PAGE_ROWS = 1_000
const FEW_ROWS = 5_000 // as many as can be searched and sorted at once
const FEW_INDEXED_ROWS = 100_000 // the same, where the index alone decides

const ENTRIES = `SELECT id, ts, connection_id AS connectionId, connection_name AS connectionName,
  db_user AS dbUser, statement, iif(outcome = 'error', 'error', 'ok') AS outcome, error,
  affected_rows AS affectedRows, duration_ms AS durationMs, source, prev_hash AS prevHash, hash
  FROM audit_log`

/** Newest first. */
export async function listAudit(
  database: Database,
  { limit, offset, ...filter }: AuditListOpts,
): Promise<AuditEntry[]> {
  if (indexFindsFew(database, filter)) {
    const { where, values } = whereOf(filter)
    // The plus keeps SQLite from walking through all rows for the sake of their order.
    const sql = `${ENTRIES} WHERE ${where} ORDER BY +id DESC LIMIT ? OFFSET ?`
    return database.prepare<unknown[], AuditEntry>(sql).all(...values, limit, offset)
  }
  const found: AuditEntry[] = []
  let passed = 0
  for await (const page of auditPages(database, filter, 'DESC')) {
    found.push(...page.slice(Math.max(0, offset - passed), offset + limit - passed))
    passed += page.length
    if (found.length === limit) break
  }
  return found
}

/** Reads the matching rows page by page. No page is empty, and rows added meanwhile are left out. */
export async function* auditPages(
  database: Database,
  filter: AuditFilter = {},
  order: 'ASC' | 'DESC' = 'ASC',
): AsyncGenerator<AuditEntry[]> {
  const { where, values } = whereOf(filter)
  const select = database.prepare<unknown[], AuditEntry>(
    `${ENTRIES} NOT INDEXED WHERE id BETWEEN ? AND ? AND ${where} ORDER BY id ${order}`,
  )
  const nextId = database
    .prepare<[number, number], number>(
      `SELECT id FROM audit_log WHERE id > ? AND id < ? ORDER BY id ${order} LIMIT 1`,
    )
    .pluck()
  let after = -Infinity
  let before = database.prepare<[], number>('SELECT max(id) + 1 FROM audit_log').pluck().get()!
  for (;;) {
    const next = nextId.get(after, before)
    if (next === undefined) return
    const low = order === 'ASC' ? next : next - PAGE_ROWS + 1
    const high = Math.min(low + PAGE_ROWS, before) - 1
    const page = select.all(low, high, ...values)
    if (page.length > 0) yield page
    if (order === 'ASC') after = high
    else before = low
    await setImmediate()
  }
}

function indexFindsFew(database: Database, filter: AuditFilter): boolean {
  const { connectionId, from, to, outcome, text } = filter
  const { where, values } = whereOf({ connectionId, from, to })
  const few = values.length > 0 && !outcome && !text ? FEW_INDEXED_ROWS : FEW_ROWS
  const beyond = `SELECT 1 FROM audit_log WHERE ${where} LIMIT 1 OFFSET ${few}`
  return database.prepare(beyond).get(...values) === undefined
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
