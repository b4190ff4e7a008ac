// May a statement that must not write run SQL that its own text does not show? Where the login may also write
// files or start programs on the server, neither our rules nor a read-only transaction would hold that back.

import { ReadOnlyViolationError } from '../../shared/sql/assert-allowed-on-read-only'
import { runnerOfHiddenSql } from '../../shared/sql/lasting-calls'
import type { PostgresSession } from './session'

export function refuseHiddenSql({ reachesFiles }: PostgresSession, sql: string): void {
  const runner = reachesFiles ? runnerOfHiddenSql(sql) : null
  if (runner !== null) throw new ReadOnlyViolationError(runner, ADVICE)
}

const ADVICE =
  'This login may write files and start programs on the server, which read-only does not prevent there. ' +
  'Connect with one that has no such rights.'

/** An expression: has the login these rights, itself or by a role that it may take? */
export const REACHES_FILES = `(SELECT bool_or(
    rolsuper OR rolname IN ('pg_write_server_files', 'pg_execute_server_program'))
  FROM pg_catalog.pg_roles WHERE pg_catalog.pg_has_role(session_user, oid, 'MEMBER'))`
