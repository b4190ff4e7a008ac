// An audit log of years, and someone who tampers with it.
import { closeSync, openSync, readFileSync, writeSync } from 'node:fs'
import type { Database } from 'better-sqlite3'
import { computeAuditHash, GENESIS_HASH } from '../../src/main/store/audit-chain'

/**
 * Fills the log with rows like those of `appendAudit`, but faster. Every 10,000th is of the connection
 * "rare".
 */
export function fillAuditLog(database: Database, rows: number, timeOf: (id: number) => number) {
  const insert = database.prepare(
    `INSERT INTO audit_log
     VALUES (?, ?, ?, 'Prod', 'app', ?, 'ok', NULL, NULL, NULL, 'editor', ?, ?)`,
  )
  database.transaction(() => {
    let prevHash = GENESIS_HASH
    for (let id = 1; id <= rows; id++) {
      const ts = timeOf(id)
      const connectionId = id % 10_000 === 0 ? 'rare' : 'c1'
      const statement = `UPDATE orders SET state = 'shipped', changed = now() WHERE id = ${id}`
      const hash = computeAuditHash({
        ts,
        connectionId,
        connectionName: 'Prod',
        dbUser: 'app',
        statement,
        prevHash,
        outcome: 'ok',
        error: null,
        affectedRows: null,
        durationMs: null,
        source: 'editor',
      })
      insert.run(id, ts, connectionId, statement, prevHash, hash)
      prevHash = hash
    }
  })()
  database.pragma('wal_checkpoint(TRUNCATE)')
}

/** Changes the first byte of a text in a file. */
export function changeByte(file: string, text: string): void {
  const position = readFileSync(file).indexOf(text)
  const descriptor = openSync(file, 'r+')
  writeSync(descriptor, '#', position)
  closeSync(descriptor)
}
