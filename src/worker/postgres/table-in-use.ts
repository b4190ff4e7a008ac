// Who keeps a change of a table waiting? The user has to know whom to ask, or what to wait for.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { PostgresSession } from './session'

const LOCK_NOT_AVAILABLE = '55P03'

export function hasWaitedInVain(error: unknown): boolean {
  return errorInfoOf(error)?.code === LOCK_NOT_AVAILABLE
}

/** "orders is in use by reports since 14:03"; undefined when nobody holds a table that it names any more. */
export async function whoUses(
  session: PostgresSession,
  statement: string,
): Promise<string | undefined> {
  const { rows } = await session.ask(USER_OF_TABLE, [statement]).catch(() => ({ rows: [] }))
  const [table, user, since] = rows[0] ?? []
  return table === undefined ? undefined : `${table} is in use by ${user} since ${since}`
}

const USER_OF_TABLE = `
  SELECT c.relname::text, coalesce(nullif(a.application_name, ''), a.usename::text, 'another session'),
    to_char(a.xact_start, 'HH24:MI')
  FROM pg_locks l JOIN pg_class c ON c.oid = l.relation JOIN pg_stat_activity a ON a.pid = l.pid
  WHERE l.granted AND l.pid <> pg_backend_pid() AND c.relkind IN ('r', 'p', 'm') AND c.oid >= 16384
    AND position(c.relname::text IN $1) > 0
  ORDER BY a.xact_start LIMIT 1`
