// Which features does an engine get? Screens and commands ask here whether to offer one. How a feature then words its
// SQL is decided where that is written, by the engine's name.

import type { ConnectionEngine } from '../connections/connection-config'
import { ofEngine } from './of-engine'

export interface EngineCaps {
  readonly sql: boolean
  readonly history: boolean
  readonly activity: boolean
  readonly roles: boolean
  readonly pgBackup: boolean // backup and restore with PostgreSQL's command-line tools
  readonly fileBackup: boolean // online copy of the open database file
  readonly er: boolean
  readonly safeRun: boolean
  readonly explainAnalyze: boolean
  readonly concurrentIndexes: boolean // built while others go on writing
  readonly schemaSwitcher: boolean
  readonly structureEditor: boolean
  readonly pgExtras: boolean // LISTEN/NOTIFY, database search, schema diff, row-level security, …
  readonly sideband: boolean // counts and look-ups run beside the primary session
  readonly ssh: boolean
  readonly rowEdits: boolean
  readonly columnProfile: boolean
  readonly asyncMutations: boolean // changes run on in the background after the statement returns
  readonly editConflicts: boolean
}

export type SqlEngine = Exclude<ConnectionEngine, 'redis' | 'opensearch'>

const nothing: EngineCaps = {
  sql: false,
  history: false,
  activity: false,
  roles: false,
  pgBackup: false,
  fileBackup: false,
  er: false,
  safeRun: false,
  explainAnalyze: false,
  concurrentIndexes: false,
  schemaSwitcher: false,
  structureEditor: false,
  pgExtras: false,
  sideband: false,
  ssh: false,
  rowEdits: false,
  columnProfile: false,
  asyncMutations: false,
  editConflicts: false,
}

export const PG_CAPS: EngineCaps = {
  ...nothing,
  sql: true,
  history: true,
  activity: true,
  roles: true,
  pgBackup: true,
  er: true,
  safeRun: true,
  explainAnalyze: true,
  concurrentIndexes: true,
  schemaSwitcher: true,
  structureEditor: true,
  pgExtras: true,
  sideband: true,
  ssh: true,
  rowEdits: true,
  editConflicts: true,
}

export const SQLITE_CAPS: EngineCaps = {
  ...nothing,
  sql: true,
  history: true,
  fileBackup: true,
  er: true,
  rowEdits: true,
  editConflicts: true,
}

export const MYSQL_CAPS: EngineCaps = {
  ...nothing,
  sql: true,
  history: true,
  er: true,
  sideband: true,
  ssh: true,
  rowEdits: true,
  editConflicts: true,
}

export const CLICKHOUSE_CAPS: EngineCaps = {
  ...nothing,
  sql: true,
  history: true,
  sideband: true,
  ssh: true,
  asyncMutations: true,
}

export const DUCKDB_CAPS: EngineCaps = {
  ...nothing,
  sql: true,
  history: true,
  columnProfile: true,
}

// Redis and OpenSearch gate their writes in their own screens, which need the edit-mode switch.
export const NO_CAPS: EngineCaps = { ...nothing, ssh: true, rowEdits: true }

const capsOf: Readonly<Record<ConnectionEngine, EngineCaps>> = {
  postgres: PG_CAPS,
  sqlite: SQLITE_CAPS,
  mysql: MYSQL_CAPS,
  clickhouse: CLICKHOUSE_CAPS,
  duckdb: DUCKDB_CAPS,
  redis: NO_CAPS,
  opensearch: NO_CAPS,
}

/**
 * A missing engine counts as PostgreSQL, and a name that we do not know can do nothing. Returns one of the
 * constants above, never a new record.
 */
export function engineCaps(engine?: string | null): EngineCaps {
  return ofEngine(capsOf, engine ?? 'postgres') ?? NO_CAPS
}

/** Whether an engine's tables can be changed at all: data files are only read. */
export function takesChanges(engine?: string | null): boolean {
  const { rowEdits, asyncMutations } = engineCaps(engine)
  return rowEdits || asyncMutations
}

/** Unlike in `engineCaps`, a missing engine does not count as PostgreSQL. */
export function isSqlEngine(engine?: string | null): engine is SqlEngine {
  return engine != null && engineCaps(engine).sql
}
