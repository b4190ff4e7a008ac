// How large are these tables, and who uses them right now? A lock that takes a moment on an idle table
// brings an application to a stop behind one long transaction.

import { partitionTree } from '../../store/tables/partition-tree'
import { doubleQuoted } from '../../../shared/sql/double-quoted'
import { ipc } from '../../base/ipc'
import type { LockMode } from './lock-mode'
import type { RelationName } from './token-reader'

export interface TableContext {
  readonly size: string // as PostgreSQL writes it: 12 MB
  readonly readers: number // sessions that hold a lock of their own on it
  readonly writers: number
  readonly oldestReadSeconds: number | null
  readonly oldestWriteSeconds: number | null
}

const TIMEOUT_MS = 5_000

// Ketrel's own sessions do not count: what runs the migration does not wait for itself.
const SQL = `
SELECT t.name, pg_size_pretty(coalesce(
    (SELECT sum(pg_total_relation_size(relid)) FROM ${partitionTree('c.oid')}),
    pg_total_relation_size(c.oid))),
  u.readers, u.writers, u.oldest_read, u.oldest_write
FROM unnest($1::text[]) AS t(name)
JOIN pg_class c ON c.oid = to_regclass(t.name)
CROSS JOIN LATERAL (
  SELECT count(DISTINCT l.pid)::int AS readers,
    (count(DISTINCT l.pid) FILTER (WHERE l.mode NOT IN ('AccessShareLock', 'RowShareLock')))::int AS writers,
    extract(epoch FROM now() - min(a.xact_start))::float8 AS oldest_read,
    extract(epoch FROM now() - min(a.xact_start)
      FILTER (WHERE l.mode NOT IN ('AccessShareLock', 'RowShareLock')))::float8 AS oldest_write
  FROM pg_locks l JOIN pg_stat_activity a ON a.pid = l.pid
  WHERE l.locktype = 'relation' AND l.relation = c.oid AND l.granted
    AND l.database = (SELECT oid FROM pg_database WHERE datname = current_database())
    AND NOT (a.application_name LIKE 'ketrel%' AND a.client_addr IS NOT DISTINCT FROM inet_client_addr())
) u`

/** Returns the size and use of each table by the name asked for. The map is empty when the server does not answer. */
export async function readTableContext(
  tables: readonly string[],
): Promise<ReadonlyMap<string, TableContext>> {
  try {
    const { rows } = await ipc.query.sideband(SQL, [tables], { timeoutMs: TIMEOUT_MS })
    return new Map(
      rows.map(([name, size, readers, writers, oldestRead, oldestWrite]) => [
        String(name),
        {
          size: String(size),
          readers: Number(readers),
          writers: Number(writers),
          oldestReadSeconds: oldestRead === null ? null : Number(oldestRead),
          oldestWriteSeconds: oldestWrite === null ? null : Number(oldestWrite),
        },
      ]),
    )
  } catch {
    return new Map() // an extra, which the check does without
  }
}

/** The name as PostgreSQL looks it up. */
export function quotedTableName({ schema, name }: RelationName): string {
  return schema === undefined ? doubleQuoted(name) : `${doubleQuoted(schema)}.${doubleQuoted(name)}`
}

export interface Waiting {
  readonly sessions: number
  readonly oldestSeconds: number | null // of their transactions
}

/** Whom a statement with this lock would have to wait for. */
export function waitsFor(mode: LockMode, context: TableContext): Waiting {
  if (mode === 'ACCESS EXCLUSIVE') {
    return { sessions: context.readers, oldestSeconds: context.oldestReadSeconds }
  }
  if (mode === 'SHARE' || mode === 'SHARE ROW EXCLUSIVE' || mode === 'EXCLUSIVE') {
    return { sessions: context.writers, oldestSeconds: context.oldestWriteSeconds }
  }
  return { sessions: 0, oldestSeconds: null }
}
