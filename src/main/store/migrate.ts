// Brings a store of any earlier version to the tables of this one. Every step can be interrupted
// and run again. A store that is up to date is only read, so that no lock of another program delays
// the start.

import type { Database } from 'better-sqlite3'
import { logger } from '../log/logger'

export const SCHEMA_VERSION = 3

interface MigrationSteps {
  /** Moves secrets out of the settings table, where the first versions kept them in the clear. */
  readonly moveSecrets: () => void
  /** Moves schema snapshots out of the settings table. Returns how many there were. */
  readonly moveSchemaSnapshots: () => number
}

export function migrate(database: Database, steps: MigrationSteps): void {
  const version = schemaVersion(database)
  if (version < 1) {
    logger.info('[ketrel] migrating to schema version 1')
    database.transaction(() => {
      database.exec(VERSION_1)
      database.pragma('user_version = 1')
    })()
  }
  if (version < 2) {
    logger.info('[ketrel] migrating to schema version 2 (engine column)')
    database.transaction(() => {
      addColumn(database, 'connections', 'engine', "TEXT NOT NULL DEFAULT 'postgres'")
      database.pragma('user_version = 2')
    })()
  }
  addColumn(database, 'connections', 'read_only', 'INTEGER NOT NULL DEFAULT 0')
  addColumn(database, 'connections', 'tls_json', 'TEXT')
  addColumn(database, 'connections', 'extra_json', 'TEXT')
  addColumn(database, 'query_history', 'hides_secrets', 'INTEGER') // null: not known
  database.exec(CURRENT_TABLES)
  if (!database.prepare("SELECT 1 FROM audit_meta WHERE key = 'pruning'").get()) {
    database.exec("INSERT INTO audit_meta (key, value) VALUES ('pruning', '0')")
  }
  if (version < 3) encryptSecrets(database, steps.moveSecrets)
  const moved = steps.moveSchemaSnapshots()
  if (moved > 0) logger.info('[ketrel] moved', moved, 'schema snapshots out of settings')
}

export function schemaVersion(database: Database): number {
  return database.pragma('user_version', { simple: true }) as number
}

/** Rewrites the file, so that no copy of what was removed stays in the log or in free pages. */
export function wipeFreedPages(database: Database): void {
  database.pragma('wal_checkpoint(TRUNCATE)')
  database.exec('VACUUM')
  database.pragma('wal_checkpoint(TRUNCATE)')
}

function encryptSecrets(database: Database, moveSecrets: () => void): void {
  logger.info('[ketrel] migrating to schema version 3 (encrypted secrets vault)')
  try {
    moveSecrets()
    wipeFreedPages(database)
  } catch (error) {
    // Next time the keyring may be there, or the disk have room. Nothing is lost until then.
    logger.error('[ketrel] the secrets of an older version could not be encrypted yet:', error)
    return
  }
  database.pragma('user_version = 3')
  logger.info(
    '[ketrel] schema v3 migration complete (secrets encrypted, WAL checkpointed, vacuumed)',
  )
}

function addColumn(database: Database, table: string, name: string, type: string): void {
  const columns = database.pragma(`table_info(${table})`) as { name: string }[]
  if (columns.some((column) => column.name === name)) return
  database.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}`)
}

const VERSION_1 = `
  CREATE TABLE IF NOT EXISTS connections (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    host TEXT NOT NULL,
    port INTEGER NOT NULL,
    database TEXT NOT NULL,
    user TEXT NOT NULL,
    ssl INTEGER NOT NULL DEFAULT 0,
    password_ciphertext BLOB NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS query_history (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    connection_id TEXT,
    sql TEXT NOT NULL,
    row_count INTEGER,
    duration_ms INTEGER,
    error TEXT,
    executed_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_history_executed_at ON query_history (executed_at DESC);
  CREATE INDEX IF NOT EXISTS idx_history_connection
    ON query_history (connection_id, executed_at DESC);
  CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL);`

// The audit log may only grow, and lose its oldest rows while the pruning mark is set.
const CURRENT_TABLES = `
  CREATE TABLE IF NOT EXISTS secrets (
    key TEXT PRIMARY KEY,
    ciphertext BLOB NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS schema_snapshots (
    id TEXT PRIMARY KEY,
    connection_id TEXT,
    connection_name TEXT NOT NULL,
    name TEXT NOT NULL,
    schema_json TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_schema_snapshots_created ON schema_snapshots (created_at DESC);
  CREATE TABLE IF NOT EXISTS audit_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    ts INTEGER NOT NULL,
    connection_id TEXT,
    connection_name TEXT NOT NULL,
    db_user TEXT NOT NULL,
    statement TEXT NOT NULL,
    outcome TEXT NOT NULL,
    error TEXT,
    affected_rows INTEGER,
    duration_ms INTEGER,
    source TEXT NOT NULL,
    prev_hash TEXT NOT NULL,
    hash TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_audit_ts ON audit_log (ts DESC);
  CREATE INDEX IF NOT EXISTS idx_audit_connection ON audit_log (connection_id, ts DESC);
  CREATE TABLE IF NOT EXISTS audit_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TRIGGER IF NOT EXISTS audit_log_no_update BEFORE UPDATE ON audit_log
    BEGIN SELECT RAISE(ABORT, 'audit_log is append-only'); END;
  CREATE TRIGGER IF NOT EXISTS audit_log_no_delete BEFORE DELETE ON audit_log
    WHEN (SELECT value FROM audit_meta WHERE key = 'pruning') IS NOT '1'
    BEGIN SELECT RAISE(ABORT, 'audit_log is append-only'); END;
  CREATE TABLE IF NOT EXISTS ai_memory (
    id TEXT PRIMARY KEY,
    connection_id TEXT NOT NULL,
    text TEXT NOT NULL,
    source TEXT NOT NULL,
    created_at INTEGER,
    updated_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_ai_memory_connection ON ai_memory (connection_id);`
