// Which indexes cost room and time at every write, but no query has used them?

import { isTrue, numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { sizeText } from '../../result/figures'
import { worstStatus, type HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'
import { dropAction, existingIndex, INDEX_COLUMNS, servesForeignKeys } from './existing-index'

const STILL_UNUSED = 'i.indisvalid AND pg_stat_get_numscans(i.indexrelid) = 0'
const WORTH_A_WARNING_BYTES = 1024 ** 2

export const unusedIndexes: PgCheck = {
  id: 'idx-unused',
  title: 'Unused indexes',
  tab: 'indexes',
  tile: 'Unused / duplicate indexes',
  // The largest are chosen first, so that the server writes out only their definitions.
  sql: `SELECT u.schema_name, u.table_name, u.index_name, u.idx_scan, ${INDEX_COLUMNS},
  (SELECT k.conname FROM pg_constraint k WHERE k.conrelid = u.indrelid AND k.contype = 'f'
    AND u.keys[1:cardinality(k.conkey)] @> k.conkey AND u.serves_keys LIMIT 1) AS foreign_key,
  (SELECT sum(pg_stat_get_numscans(part.inhrelid)) > 0
    FROM pg_inherits own JOIN pg_inherits part USING (inhparent)
    WHERE own.inhrelid = u.indexrelid) AS is_used_elsewhere,
  (SELECT stats_reset::text FROM pg_stat_database WHERE datname = current_database()) AS stats_reset
FROM (
  SELECT s.schemaname AS schema_name, s.relname AS table_name, s.indexrelname AS index_name,
    s.indexrelid, i.indrelid, string_to_array(i.indkey::text, ' ')::int2[] AS keys, s.idx_scan,
    ${servesForeignKeys('i')} AS serves_keys, pg_relation_size(s.indexrelid) AS bytes
  FROM pg_stat_user_indexes s JOIN pg_index i ON i.indexrelid = s.indexrelid
  WHERE s.idx_scan = 0 AND NOT i.indisunique AND NOT i.indisprimary AND NOT i.indisexclusion
    AND i.indisvalid AND ${ofUsers('s.schemaname')}
  ORDER BY bytes DESC LIMIT 50
) u JOIN pg_class c ON c.oid = u.indexrelid ORDER BY u.bytes DESC`,
  interpret(rows) {
    const findings = rows.map(unusedFinding)
    const bytes = rows.reduce((sum, row) => sum + numberOf(row.size_bytes), 0)
    const reset = textOf(rows[0]?.stats_reset)
    return {
      status: worstStatus(findings),
      summary: rows.length > 0 ? `${rows.length} unused, ${sizeText(bytes)}` : 'No unused indexes',
      findings,
      note: reset
        ? `Counted since the statistics were last reset (${reset}). An index that serves a rare job (monthly report) can look unused.`
        : 'Counted since the statistics were last reset.',
    }
  },
}

export const unusedId = (index: string) => `unused:${index}`

function unusedFinding(row: CheckRow): HealthFinding {
  const index = existingIndex(row)
  const { schema, table, name, size, definition } = index
  const key = textOf(row.foreign_key)
  // Names the foreign key that needs the index: without it, the next run of the checks would ask for it again.
  const use =
    key && `It spares the server a scan of ${table} when a row that ${key} points at goes. `
  // An index of a partition can only be dropped together with those of the other partitions.
  const isUsedElsewhere = isTrue(row.is_used_elsewhere)
  const others = isUsedElsewhere ? 'Other partitions use theirs. ' : ''
  const isWorthIt =
    use === '' && !isUsedElsewhere && numberOf(row.size_bytes) >= WORTH_A_WARNING_BYTES
  return {
    id: unusedId(`${schema}.${name}`),
    status: isWorthIt ? 'warn' : 'ok',
    title: `${schema}.${name} is never used`,
    evidence: `0 scans since stats reset on ${table}; occupies ${size}. ${use}${others}${definition}`,
    action: dropAction('Drop index', index, STILL_UNUSED),
  }
}
