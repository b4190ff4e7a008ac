// The record of what was done on important connections: written once, listed, verified, and pruned
// from its oldest end.

import { setImmediate } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import type { AuditEntry } from '../../shared/audit/audit-log'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { beginningOf } from '../../shared/redaction/beginning-of'
import { redactErrorText } from '../../shared/redaction/redact-error-text'
import { logger } from '../log/logger'
import { computeAuditHash, GENESIS_HASH, verifyChain } from './audit-chain'
import { writeAuditExport } from './audit-export'
import { auditPages, listAudit } from './audit-reader'
import type { SettingsRows } from './settings-rows'
import { createSideWriter } from './side-writer'
import type { AuditInput, AuditLog, StatementRedaction } from './store'

const DEFAULT_RETENTION_DAYS = 90
const DAY_MS = 86_400_000
const PRUNED_AT_ONCE = 500 // other work happens in between

export function createAuditLog(
  database: Database,
  settings: SettingsRows,
  { redactStatement }: StatementRedaction,
  mayRemoveOld: () => boolean,
): AuditLog {
  // Pluck returns the bare hash instead of a row, and undefined while the log is empty.
  const lastHash = database
    .prepare<[], string>('SELECT hash FROM audit_log ORDER BY id DESC LIMIT 1')
    .pluck()
  // Takes up to 500 rows with the oldest times and returns the highest id among them. Without such
  // a row max gives null, not undefined, which is why the loop in pruneAudit tests for a number.
  const someOldId = database
    .prepare<[number], number | null>(
      `SELECT max(id) FROM
         (SELECT id FROM audit_log WHERE ts < ? ORDER BY ts LIMIT ${PRUNED_AT_ONCE})`,
    )
    .pluck()
  // A plain delete is refused as append-only. This flag lifts that for the deletions in
  // deleteUpTo.
  const markPruning = database.prepare("UPDATE audit_meta SET value = ? WHERE key = 'pruning'")
  const deleteOldest = database.prepare(`DELETE FROM audit_log WHERE id IN
       (SELECT id FROM audit_log WHERE id <= ? ORDER BY id LIMIT ${PRUNED_AT_ONCE})`)
  const exists = database.prepare('SELECT 1 FROM audit_log WHERE id = ?')
  const insert = database.prepare(
    `INSERT INTO audit_log
       (ts, connection_id, connection_name, db_user, statement, outcome, error, affected_rows,
        duration_ms, source, prev_hash, hash)
     VALUES
       (:ts, :connectionId, :connectionName, :dbUser, :statement, :outcome, :error, :affectedRows,
        :durationMs, :source, :prevHash, :hash)`,
  )

  const writeAside = createSideWriter(database, 'audit')

  /** Adds a row. Only to be called within a transaction, or two rows could follow the same one. */
  function append(input: AuditInput): AuditEntry {
    // These values are both hashed and stored, so each change to a text, such as redaction, has to
    // happen here, before the hash. Changed afterwards, the row would fail its verification.
    const fields = {
      ts: input.ts ?? Date.now(),
      connectionId: input.connectionId,
      connectionName: storable(input.connectionName),
      dbUser: storable(input.dbUser),
      statement: storable(redactStatement(input.connectionId, input.statement)),
      outcome: input.error ? ('error' as const) : ('ok' as const),
      error: input.error ? storable(redactErrorText(beginningOf(input.error))) : null,
      affectedRows: input.affectedRows ?? null,
      durationMs: input.durationMs === undefined ? null : Math.round(input.durationMs),
      source: input.source,
      prevHash: lastHash.get() ?? GENESIS_HASH,
    }
    // The id is not part of the hash, as it is known only after the insert.
    const hash = computeAuditHash(fields)
    const { lastInsertRowid } = insert.run({ ...fields, hash })
    return { id: Number(lastInsertRowid), ...fields, hash }
  }

  /** Deletes by id and not by time: only the oldest rows without a gap can go without breaking the chain. */
  const deleteUpTo = database.transaction((id: number): number => {
    // Flag, deletion and flag again share one transaction. If the deletion throws, the flag is
    // rolled back too and cannot stay at 1.
    markPruning.run('1')
    const { changes } = deleteOldest.run(id)
    markPruning.run('0')
    return changes
  })

  async function pruneAudit(cutoff: number): Promise<number> {
    let removed = 0
    // Asks again after each batch. With old rows 1 to 1,200 in order of time, the ids are 500,
    // 1,000 and 1,200, then null. If row 1,200 alone is old, the id stays 1,200 for three rounds
    // while the rows before it go, 500 at a time.
    for (let id = someOldId.get(cutoff); typeof id === 'number'; id = someOldId.get(cutoff)) {
      removed += deleteUpTo(id)
      await setImmediate()
    }
    return removed
  }

  return {
    appendAudit: database.transaction(append).immediate,
    recordAuditStatements: (origin, statements) => {
      if (!origin || !isSqlEngine(origin.engine) || statements.length === 0) return
      const { connectionId, connectionName, user: dbUser, tag } = origin
      try {
        // Production connections are recorded whatever the setting says. For others it must be
        // exactly true.
        if (tag !== 'prod' && settings.get('auditAllConnections') !== true) return
      } catch (error) {
        return logger.error('[ketrel] audit write failed (non-fatal):', error)
      }
      // The statements are appended in their order, each linked to the one before. Outcome details
      // such as an error come along in the rest of the fields.
      writeAside(() => {
        for (const { sql: statement, ...details } of statements) {
          append({ connectionId, connectionName, dbUser, statement, ...details })
        }
      })
    },
    listAudit: (options) => listAudit(database, options),
    exportAudit: (path, { format, filter }) =>
      writeAuditExport(path, format, auditPages(database, filter)),
    // A link that does not fit is forgiven if the row before it no longer exists, since pruning
    // may have removed it during the reading.
    verifyAudit: () => verifyChain(auditPages(database), (id) => exists.get(id) === undefined),
    runAuditRetention: async () => {
      try {
        const days = settings.get('auditRetentionDays') ?? DEFAULT_RETENTION_DAYS
        // A number that makes no sense to us, as a newer version may write, removes nothing.
        if (typeof days !== 'number' || days < 1 || !mayRemoveOld()) return 0
        // The await keeps a failed deletion inside this try. Returned as a bare promise, it would
        // reject past the catch.
        return await pruneAudit(Date.now() - days * DAY_MS)
      } catch (error) {
        logger.error('[ketrel] audit retention failed (non-fatal):', error)
        return 0
      }
    },
  }
}

/** Half a character pair is stored as another character, and the row's hash would no longer fit. */
function storable(text: string): string {
  // With the u flag a complete pair counts as one character and is not matched, so an emoji stays
  // and a lone half is replaced.
  return text.replace(/\p{Surrogate}/gu, '\uFFFD')
}
