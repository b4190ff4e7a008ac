// What the linter is to look for on the open connection: its schema, and the user's settings.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { ipc } from '../../base/ipc'
import type { Session } from '../../store/session/session'
import { schemasInPath } from '../../store/tables/schema-of-sql'
import { useSession } from '../../store/use-session'
import type { CheckOptions, MigrationCheck } from './check-migration'
import { KnownTables } from './known-tables'

type Needed = Pick<
  Session,
  'activeConfig' | 'connectionGen' | 'connectionState' | 'schema' | 'searchPath' | 'settings'
>

/** Undefined where nothing is to be checked: the linter is off, or the engine is none that it knows. */
export function checkOptions(session: Needed): CheckOptions | undefined {
  const { activeConfig, connectionState, schema, settings } = session
  const isPostgres = (activeConfig?.engine ?? 'postgres') === 'postgres'
  if (connectionState !== 'connected' || !activeConfig || !isPostgres) return undefined
  if (settings.migrationLintEnabled === false) return undefined
  return {
    known: KnownTables.of(schema, schemasInPath(session)),
    minSeverity: settings.migrationLintMinSeverity,
    muted: settings.migrationLintMuted,
    lockTimeoutByDefault: timeoutByDefault.get(activeConfig) ?? false,
  }
}

// Whether the role or the database already sets a lock_timeout. Asked once for each session.
const timeoutByDefault = new WeakMap<ConnectionConfig, boolean>()
const asking = new WeakMap<ConnectionConfig, Promise<void>>()

export function learnLockTimeout(): Promise<void> {
  const { activeConfig } = useSession.getState()
  if (!activeConfig) return Promise.resolve()
  let answer = asking.get(activeConfig)
  if (!answer) {
    answer = ipc.query
      .sideband(`SELECT current_setting('lock_timeout') <> '0'`, [], { timeoutMs: 5_000 })
      .then(({ rows }) => void timeoutByDefault.set(activeConfig, rows[0]?.[0] === true))
      .catch(() => {}) // the linter then advises to set one, which does no harm
    asking.set(activeConfig, answer)
  }
  return answer
}

/** Loads indexes, keys and columns of the schemas that the migration touches. They are only read when needed. */
export function loadMissingColumns({ locks, reachesAllSchemas }: MigrationCheck) {
  const session = useSession.getState()
  const { schema, ensureSchemaColumns } = session
  const known = KnownTables.of(schema, schemasInPath(session))
  const schemas = reachesAllSchemas
    ? schema?.schemas.map(({ name }) => name)
    : locks.map(({ table }) => known.find(table)?.schema)
  for (const name of new Set(schemas)) if (name !== undefined) void ensureSchemaColumns(name)
}
