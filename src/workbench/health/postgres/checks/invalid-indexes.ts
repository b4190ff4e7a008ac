// Which indexes did a failed build leave behind?

import { worstStatus, type HealthFinding } from '../../result/health-result'
import type { CheckRow } from '../../result/cell-values'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'
import { dropAction, existingIndex, INDEX_COLUMNS } from './existing-index'

// An index is invalid while it is built, too, and dropping it would end the build. Several are built
// together for one table; and for the build of another role the server does not say which table it is. Before
// version 12 it does not tell of builds at all: there, the lock that a build holds on its table has to do.
const TELLS_BUILDS = `current_setting('server_version_num')::int >= 120000`
const LEFT_BEHIND = `NOT i.indisvalid AND NOT EXISTS (
  SELECT 1 FROM pg_stat_get_progress_info(CASE WHEN ${TELLS_BUILDS} THEN 'CREATE INDEX' ELSE 'VACUUM' END) p
  JOIN pg_database d ON d.oid = p.datid AND d.datname = current_database()
  WHERE p.relid = i.indrelid OR p.relid IS NULL)
  AND (${TELLS_BUILDS} OR NOT EXISTS (
    SELECT 1 FROM pg_locks l JOIN pg_database d ON d.oid = l.database AND d.datname = current_database()
    WHERE l.relation = i.indrelid AND l.mode = 'ShareUpdateExclusiveLock'))`

export const invalidIndexes: PgCheck = {
  id: 'idx-invalid',
  title: 'Invalid indexes',
  tab: 'indexes',
  tile: 'Unused / duplicate indexes',
  sql: `SELECT n.nspname AS schema_name, t.relname AS table_name, c.relname AS index_name, ${INDEX_COLUMNS}
FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid JOIN pg_class t ON t.oid = i.indrelid
  JOIN pg_namespace n ON n.oid = t.relnamespace
WHERE ${LEFT_BEHIND} AND ${ofUsers('n.nspname')}
ORDER BY 1, 2, 3`,
  interpret(rows) {
    const findings = rows.map(invalidFinding)
    return {
      status: worstStatus(findings),
      summary: findings.length > 0 ? `${findings.length} invalid` : 'No invalid indexes',
      findings,
    }
  },
}

function invalidFinding(row: CheckRow): HealthFinding {
  const index = existingIndex(row)
  const { schema, table, name, size, definition, isPartitioned } = index
  const reason = isPartitioned
    ? `Not every partition of ${table} has its part of it yet (${size} so far). Attach what is missing, or drop it.`
    : `A failed CREATE INDEX CONCURRENTLY left it behind on ${table}. It is ignored by queries but still slows writes (${size}). Drop it, then recreate.`
  return {
    id: `invalid:${schema}.${name}`,
    status: 'crit',
    title: `${schema}.${name} is invalid`,
    evidence: `${reason} ${definition}`,
    action: dropAction('Drop invalid index', index, LEFT_BEHIND),
  }
}
