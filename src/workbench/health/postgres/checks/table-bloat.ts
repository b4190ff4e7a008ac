// Which tables take far more room than their rows need? Estimated from the planner's statistics, since
// measuring would read every table.

import { qualifiedName } from '../../../../shared/sql/postgres-names'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'
import { BLOAT_OF_PAGES, bloatResult, COLUMN_WIDTHS, withHiddenTables } from './bloat-result'

// A row takes a header, its columns and the padding after each; a page keeps 24 bytes for itself.
const ESTIMATE = `
WITH ${COLUMN_WIDTHS}, tables AS (
  SELECT t.oid, n.nspname AS schema_name, t.relname AS table_name, t.reltuples, t.relpages,
    coalesce(toast.relpages, 0) AS toast_pages, greatest(toast.reltuples, 0) AS toast_tuples,
    coalesce(substring(array_to_string(t.reloptions, ' ') FROM 'fillfactor=([0-9]+)')::int, 100) AS fill
  FROM pg_class t JOIN pg_namespace n ON n.oid = t.relnamespace
    LEFT JOIN pg_class toast ON toast.oid = t.reltoastrelid
  WHERE t.relkind IN ('r', 'm') AND ${ofUsers('n.nspname')}
    AND t.relpages + coalesce(toast.relpages, 0) > 8
), rows AS (
  SELECT t.oid, sum(w.width) AS width,
    23 + CASE WHEN max(w.null_frac) > 0 THEN (7 + count(*)) / 8 ELSE 0 END AS header
  FROM tables t JOIN pg_attribute a ON a.attrelid = t.oid AND a.attnum > 0 AND NOT a.attisdropped
    LEFT JOIN widths w USING (schema_name, table_name, attname)
  GROUP BY t.oid
  HAVING count(*) = count(w.width) AND NOT bool_or(a.atttypid = 'name'::regtype)
), server AS (
  SELECT current_setting('block_size')::numeric AS block,
    CASE WHEN version() ~ 'mingw32|64-bit|x86_64|ppc64|ia64|amd64' THEN 8 ELSE 4 END AS step
), pages AS (
  SELECT oid, schema_name, table_name, block, relpages + toast_pages AS pages,
    ceil(reltuples / ((block - 24) * fill / (100 * (
      4 + header + width + 2 * step
      - CASE WHEN header % step = 0 THEN step ELSE header % step END
      - CASE WHEN ceil(width)::int % step = 0 THEN step ELSE ceil(width)::int % step END
    )))) + ceil(coalesce(toast_tuples, 0) / 4) AS needed
  FROM tables JOIN rows USING (oid) CROSS JOIN server
)
SELECT schema_name, table_name, ${BLOAT_OF_PAGES}`

/**
 * The estimate compares the pages a table has with those its rows would need. With 8192-byte
 * blocks, a step of 8, a header of 23 and a width of 44, a row takes 4 + 24 + 48 = 76 bytes after
 * padding, so 100,000 rows at fillfactor 100 need 931 pages. Tables with a column that lacks
 * statistics, or with one of type name, get no estimate, and those of up to 8 pages including
 * TOAST are skipped.
 */
export const tableBloat: PgCheck = {
  id: 'maint-table-bloat',
  title: 'Table bloat (estimate)',
  tab: 'maintenance',
  tile: 'Bloat (estimate)',
  timeoutMs: 20_000,
  sql: withHiddenTables(ESTIMATE),
  interpret: (rows) =>
    bloatResult(rows, {
      what: 'table',
      leastPercent: 20,
      severePercent: 50,
      note: 'Estimate from planner statistics, not a physical measurement. Run ANALYZE first for better accuracy.',
      // The action is a plain VACUUM, during which reads and writes go on, and not the VACUUM FULL
      // named in the evidence, which locks them out. The file may therefore keep its size, and the
      // table can still be listed afterwards. ANALYZE renews the statistics that the estimate
      // rests on.
      findingOf: ({ schema, name, size, spare, reason }) => ({
        id: `tbloat:${schema}.${name}`,
        evidence: `~${spare} reclaimable of ${size}. VACUUM makes the space reusable; shrinking the file needs VACUUM FULL (exclusive lock) or pg_repack.`,
        action: {
          label: 'VACUUM (ANALYZE)',
          sql: `VACUUM (ANALYZE, VERBOSE) ${qualifiedName(schema, name)};`,
          reason,
        },
      }),
    }),
}
