// Which large tables are read from end to end, again and again?

import { numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { countText, sizeText } from '../../result/figures'
import { worstStatus, type HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'

/**
 * Looks for tables that are read mostly by sequential scans, going by the server's cumulative
 * counters. The query narrows the choice to the 20 tables with the most rows read that way, and
 * scanFinding then applies the thresholds to each. The counters do not tell which columns the
 * queries filter on, so the action is a note on where to look and not a statement to run.
 */
const MANY_ROWS_READ = 1_000_000
const VERY_MANY_ROWS_READ = 100_000_000
const MANY_SCANS = 10

/**
 * idx_scan is null for a table without any index, and coalesce turns that into 0 scans.
 */
export const sequentialScans: PgCheck = {
  id: 'idx-seqscan',
  title: 'Missing-index hints: sequential scans',
  tab: 'indexes',
  tile: 'Missing indexes',
  sql: `SELECT schemaname AS schema_name, relname AS table_name, seq_scan, seq_tup_read,
  coalesce(idx_scan, 0) AS idx_scan, n_live_tup, pg_relation_size(relid) AS size_bytes
FROM pg_stat_user_tables WHERE seq_scan > 0 AND n_live_tup >= 10000 AND ${ofUsers('schemaname')}
ORDER BY seq_tup_read DESC LIMIT 20`,
  interpret(rows) {
    const findings = rows.flatMap((row) => scanFinding(row) ?? [])
    return {
      status: worstStatus(findings),
      summary:
        findings.length > 0 ? `${findings.length} table(s) mostly seq-scanned` : 'No hot seq scans',
      findings,
      note: 'Heuristic from pg_stat_user_tables counters; a small hot table scanned sequentially is often fine.',
    }
  },
}

function scanFinding(row: CheckRow): HealthFinding | undefined {
  const [scans, rowsRead, indexScans] = [row.seq_scan, row.seq_tup_read, row.idx_scan].map(
    (count) => numberOf(count),
  ) as [number, number, number]
  // A finding needs all three conditions, and equal numbers of both kinds of scan are not enough.
  // With 40 sequential scans, 5 index scans and 8,000,000 rows read, a table gets a warning; from
  // 100,000,000 rows on it is critical.
  if (rowsRead < MANY_ROWS_READ || scans < MANY_SCANS || scans <= indexScans) return undefined
  const table = textOf(row.table_name)
  const name = `${textOf(row.schema_name)}.${table}`
  const size = sizeText(numberOf(row.size_bytes))
  return {
    id: `seq:${name}`,
    status: rowsRead >= VERY_MANY_ROWS_READ ? 'crit' : 'warn',
    title: `${name} is mostly read by sequential scan`,
    evidence: `${countText(scans)} seq scans vs ${countText(indexScans)} index scans; ${countText(rowsRead)} rows read sequentially from ~${countText(numberOf(row.n_live_tup))} live rows (${size}). Find the filter columns in Top queries and index them.`,
    action: {
      label: 'Find the queries',
      note: `Look for WHERE / JOIN columns on ${table} in the Top queries section.`,
    },
  }
}
