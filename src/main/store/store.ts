// What the application keeps between starts, as the rest of the process sees it: saved connections
// and their secrets, settings, the audit log, the history and the schema snapshots. All changes are
// synchronous, so that no two of them interleave.

import type { Database } from 'better-sqlite3'
import type {
  AuditEntry,
  AuditExportRequest,
  AuditListOpts,
  AuditSource,
  AuditVerification,
} from '../../shared/audit/audit-log'
import type { SavedConnection } from '../../shared/bridge/bridge-methods'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import type { HistoryEntry, HistoryListOpts } from '../../shared/history/query-history'
import type { SchemaColumn, SchemaInfo } from '../../shared/schema/schema-info'
import type {
  SchemaSnapshotMeta,
  SchemaSnapshotSaveRequest,
} from '../../shared/schema/schema-snapshot'
import type { SettingsPatch } from '../../shared/settings/settings-patch'
import type { SettingsShape } from '../../shared/settings/settings-shape'
import type { StatementOrigin } from '../session/statement-origin'

export interface Store {
  readonly vault: Vault
  readonly settings: SettingsStore
  readonly history: QueryHistory
  readonly snapshots: SchemaSnapshots
  readonly audit: AuditLog
  readonly redaction: StatementRedaction
  /** For features with a table of their own, such as the assistant's notes. */
  readonly database: Database
  close(): void
}

export type SshConnections = SettingsShape['connectionSsh']

export interface Vault {
  /** May ask the user, when the machine has no real keyring; with one, protects all secrets by it. */
  confirmWeakSecretStorage(): Promise<void>
  /** Returns whether it moved anything. */
  migrateLingeringPlaintextSecrets(): boolean

  listConnections(): SavedConnection[]
  /**
   * Returns the connection with every secret, or null when it is not saved. Finds the
   * open workspace's profiles too.
   */
  getFullConnection(id: string): ConnectionConfig | null
  getConnectionForEdit(id: string): ConnectionConfig | null
  saveConnection(config: ConnectionConfig): void
  deleteConnection(id: string): void
  duplicateConnection(id: string, newId: string): SavedConnection | null
  redactConnectionForRenderer(config: ConnectionConfig): SavedConnection
  /** Fills in blank secrets where the saved ones belong to the same server and user. */
  withStoredPassword(config: ConnectionConfig): ConnectionConfig

  /** The connection's tunnel with its secrets; null when it has none. */
  getFullSshConfig(connectionId: string, tunnels: SshConnections): ConnectionSshConfig | null

  getApiKey(): string
  clearApiKeys(): void
  putSecret(key: string, text: string): void
  getSecret(key: string): string | null
  hasSecret(key: string): boolean
  deleteSecret(key: string): void
}

export interface SettingsStore {
  /**
   * Every setting, with defaults for what was never set or cannot be read. Shared by all who ask: never change
   * it.
   */
  read(): Readonly<SettingsShape>
  setSetting<Key extends keyof SettingsShape>(key: Key, value: SettingsShape[Key]): void
  /** Returns the settings as they are stored, unchecked. */
  getAllSettings(): Readonly<Record<string, unknown>>
  /** The copy for the page, without secrets. */
  getPublicSettings(): SettingsShape
  applySettingsPatch(patch: SettingsPatch): SettingsShape
}

export interface QueryHistory {
  /** Never throws: what counts for the user is the statement itself. */
  recordHistory(entry: Omit<HistoryEntry, 'id'>): void
  /** Lists the entries, with only the beginning of long statements. */
  listHistory(options?: HistoryListOpts): HistoryEntry[]
  /** The whole statement; null when there is no such entry. */
  historyText(id: number): string | null
  latestHistory(connectionId?: string): HistoryEntry | null
  /** Removes all entries. The file gets smaller soon after. */
  clearHistory(): void
  /** False when there is no such entry. */
  deleteHistoryEntry(id: number): boolean
}

export interface StatementRedaction {
  /** Takes note of the tables that hold passwords, as far as these columns show them. */
  learnColumns(connectionId: string, columns: readonly SchemaColumn[]): void
  redactStatement(connectionId: string | null, sql: string): string
}

export interface SchemaSnapshots {
  listSchemaSnapshots(): SchemaSnapshotMeta[]
  getSchemaSnapshot(id: string): SchemaInfo | null
  saveSchemaSnapshot(snapshot: SchemaSnapshotSaveRequest): SchemaSnapshotMeta
  deleteSchemaSnapshot(id: string): void
}

export interface AuditedStatement {
  readonly sql: string
  readonly source: AuditSource
  readonly error?: string | undefined
  readonly affectedRows?: number | undefined
  readonly durationMs?: number | undefined
  readonly ts?: number | undefined
}

export interface AuditInput extends Omit<AuditedStatement, 'sql'> {
  readonly connectionId: string | null
  readonly connectionName: string
  readonly dbUser: string
  readonly statement: string
}

export interface AuditLog {
  /**
   * Writes a row for each statement when its connection is audited, and never throws. Take the
   * origin when the request starts: the user may have changed the connection by the time of the
   * answer.
   */
  recordAuditStatements(
    origin: StatementOrigin | undefined,
    statements: readonly AuditedStatement[],
  ): void
  /** Writes a row whatever the connection's policy. */
  appendAudit(input: AuditInput): AuditEntry
  /** Newest first. */
  listAudit(options: AuditListOpts): Promise<AuditEntry[]>
  /** Writes the matching rows to the file, oldest first, and returns their number. */
  exportAudit(path: string, request: AuditExportRequest): Promise<number>
  verifyAudit(): Promise<AuditVerification>
  /** Removes what is older than the user keeps, and returns how many rows; never fails. */
  runAuditRetention(): Promise<number>
}
