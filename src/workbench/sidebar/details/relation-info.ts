// What PostgreSQL says of a table as a whole: its kind, its size, and what someone wrote about it.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import { catalogText, run } from '../../base/run-catalog-query'

export interface RelationInfo {
  readonly total: string // sizes as the server writes them: "16 kB"
  readonly data: string
  readonly index: string
  readonly estimate: string // of its rows; empty while the server has none
  readonly comment: string
  readonly relkind: string
}

export async function readRelationInfo(schema: string, table: string): Promise<RelationInfo> {
  const [row] = await run(RELATION_INFO, [POSTGRES_DIALECT.qualify(schema, table)])
  if (!row) throw new Error(`${schema}.${table} is locked, or gone`)
  const [total = '', data = '', index = '', estimate = '', comment = '', relkind = ''] =
    row.map(catalogText)
  return { total, data, index, estimate, comment, relkind: relkind || 'r' }
}

// A partitioned table holds nothing itself: its size is that of its partitions. Whoever asks for the size of a locked
// table waits for its lock, and the user's next statement with them. So there is no answer while somebody else locks it.
const RELATION_INFO = `\
WITH RECURSIVE part AS (
  SELECT c.oid, c.relkind, c.reltuples, c.relpages FROM pg_class c WHERE c.oid = $1::regclass
  UNION ALL
  SELECT c.oid, c.relkind, c.reltuples, c.relpages
  FROM part p
  JOIN pg_inherits i ON i.inhparent = p.oid AND p.relkind = 'p'
  JOIN pg_class c ON c.oid = i.inhrelid
)
SELECT pg_size_pretty(sum(pg_total_relation_size(part.oid))),
       pg_size_pretty(sum(pg_relation_size(part.oid))),
       pg_size_pretty(sum(pg_indexes_size(part.oid))),
       CASE WHEN bool_or(part.relpages = 0 AND pg_relation_size(part.oid) > 0) THEN ''
       ELSE COALESCE(sum(GREATEST(part.reltuples, 0)) FILTER (WHERE part.relkind <> 'p'), 0)::bigint::text
       END,
       COALESCE((
         SELECT description FROM pg_description
         WHERE objoid = c.oid AND classoid = 'pg_class'::regclass AND objsubid = 0), ''),
       c.relkind::text
FROM pg_class c, part
WHERE c.oid = $1::regclass AND NOT EXISTS (
  SELECT FROM pg_locks
  WHERE mode = 'AccessExclusiveLock' AND pid IS DISTINCT FROM pg_backend_pid()
    AND database IN (SELECT database FROM pg_locks WHERE pid = pg_backend_pid())
    AND relation IN (
      SELECT oid FROM part UNION ALL
      SELECT indexrelid FROM part JOIN pg_class t ON t.oid = part.oid
      JOIN pg_index ON indrelid IN (t.oid, t.reltoastrelid)))
GROUP BY c.oid, c.relkind`
