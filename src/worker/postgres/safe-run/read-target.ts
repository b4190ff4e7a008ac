// What a Safe Run has to know about the table that its statement changes: whether its rows can be read
// beforehand, and by what they are recognised afterwards.

import type { SafeRunKeyKind } from '../../../shared/safe-run/safe-run-records'
import type { Frame } from '../guarded-run'
import type { PostgresSession } from '../session'

export interface Target {
  readonly holdsRows: boolean // a table, partitioned or not
  readonly keyKind: SafeRunKeyKind
  readonly keyColumns: string[]
  readonly readableColumns?: string[] // told when the account may not read all of them
}

export interface ServerAndTarget {
  readonly serverVersionNum: number
  readonly target: Target | undefined // there is no such table
}

/** `name` as the statement has it, so that the server finds the very same table. */
export async function readTarget(
  session: PostgresSession,
  name: string | undefined,
  frame: Frame | undefined,
): Promise<ServerAndTarget> {
  const options = { ...frame, hasServerNames: true }
  const { rows } = await session.run(TARGET_SQL, [name ?? null], options)
  const [version, kind, hasChildren, primaryKey, uniqueKey, readable] = rows[0] as TargetRow
  const serverVersionNum = Number(version)
  if (kind === null) return { serverVersionNum, target: undefined }
  const holdsRows = kind === 'r' || kind === 'p'
  const key = (keyKind: SafeRunKeyKind, keyColumns: string[] = []) => ({
    serverVersionNum,
    target: { holdsRows, keyKind, keyColumns, ...(readable && { readableColumns: readable }) },
  })
  const isReadable = (columns: string[]) =>
    columns.every((name) => readable?.includes(name) ?? true)
  if (!holdsRows) return key('none')
  if (primaryKey && isReadable(primaryKey)) return key('pk', primaryKey)
  if (uniqueKey && isReadable(uniqueKey)) return key('unique', uniqueKey)
  // A row's place (ctid) identifies it only within one table, not among partitions or child tables.
  return key(kind === 'r' && !hasChildren && !readable ? 'ctid' : 'none')
}

type TargetRow = [
  ...[version: string, kind: string | null, hasChildren: boolean | null],
  ...[primaryKey: string[] | null, uniqueKey: string[] | null, readable: string[] | null],
]

// Everything at once, since each question is a round trip. An index may carry further columns behind those
// of its key (INCLUDE), which identify nothing.
const TARGET_SQL = `
  WITH keys AS (
    SELECT i.indexrelid, i.indisprimary, i.indnkeyatts, key.columns,
      i.indisunique AND i.indimmediate AND i.indisvalid AND i.indpred IS NULL
        AND i.indexprs IS NULL AND key.filled AS identifies
    FROM pg_index i
    CROSS JOIN LATERAL (
      SELECT json_agg(a.attname ORDER BY k.place) AS columns, bool_and(a.attnotnull) AS filled
      FROM unnest(i.indkey::int2[]) WITH ORDINALITY AS k (attnum, place)
      JOIN pg_attribute a ON a.attrelid = i.indrelid AND a.attnum = k.attnum
      WHERE k.place <= i.indnkeyatts) AS key
    WHERE i.indrelid = to_regclass($1))
  SELECT current_setting('server_version_num'), c.relkind::text, c.relhassubclass,
    (SELECT columns FROM keys WHERE indisprimary),
    (SELECT columns FROM keys WHERE identifies ORDER BY indnkeyatts, indexrelid LIMIT 1),
    CASE WHEN NOT has_table_privilege(c.oid, 'SELECT') THEN (
      SELECT COALESCE(json_agg(attname ORDER BY attnum), '[]') FROM pg_attribute
      WHERE attrelid = c.oid AND attnum > 0 AND NOT attisdropped
        AND has_column_privilege(c.oid, attnum, 'SELECT')) END
  FROM (SELECT) AS server LEFT JOIN pg_class c ON c.oid = to_regclass($1)`
