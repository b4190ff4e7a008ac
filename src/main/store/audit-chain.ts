// What makes the audit log trustworthy: each row carries a hash of its own fields and of the hash
// before it, so that a change anywhere shows.

import { hash } from 'node:crypto'
import type { AuditEntry, AuditVerification } from '../../shared/audit/audit-log'

/** Stands for the hash before the very first row. */
export const GENESIS_HASH = '0'.repeat(64)

export function computeAuditHash(entry: Omit<AuditEntry, 'id' | 'hash'>): string {
  const chained = JSON.stringify([
    entry.ts,
    entry.connectionId,
    entry.connectionName,
    entry.dbUser,
    entry.statement,
    entry.outcome,
    entry.error,
    entry.affectedRows,
    entry.durationMs,
    entry.source,
    entry.prevHash,
  ])
  return hash('sha256', chained, 'hex')
}

/**
 * The first row is not compared with the one before it, which may have been pruned, earlier or while
 * we read.
 */
export async function verifyChain(
  pages: AsyncIterable<readonly AuditEntry[]>,
  wasPruned: (id: number) => boolean,
): Promise<AuditVerification> {
  let checked = 0
  let previous: AuditEntry | undefined
  const bad = ({ id }: AuditEntry, reason: string) => ({ ok: false, checked, badId: id, reason })
  for await (const page of pages) {
    for (const entry of page) {
      if (previous && entry.prevHash !== previous.hash && !wasPruned(previous.id)) {
        const link = `Row ${entry.id} does not link to row ${previous.id}`
        return bad(entry, `${link}: a row before it was changed or removed.`)
      }
      if (computeAuditHash(entry) !== entry.hash) {
        return bad(entry, `Row ${entry.id} was modified after it was written.`)
      }
      previous = entry
      checked++
    }
  }
  return { ok: true, checked, badId: null, reason: null }
}
