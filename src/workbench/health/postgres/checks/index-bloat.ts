// Which indexes take far more room than their entries need? An estimate, like that for tables.

import { qualifiedName } from '../../../../shared/sql/postgres-names'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'
import { BLOAT_OF_PAGES, bloatResult, COLUMN_WIDTHS, withHiddenTables } from './bloat-result'

/**
 * Pages that the index would need if packed at its fill factor, to set against the pages it has.
 * Entries are rounded up to a multiple of 8 bytes: a 4-byte key gives ceil(12 / 8) * 8 + 4 = 20.
 * With 600,000 rows, blocks of 8192 and a fill of 90, that is 12,000,000 / 7336.8, so 1636 pages
 * and one more. `HAVING` drops an index as soon as one of its columns has no known width, since a
 * sum without it would make the need too small and the bloat too large.
 */
const ESTIMATE = `
WITH ${COLUMN_WIDTHS}, indexes AS (
  SELECT c.oid, n.nspname AS schema_name, t.relname AS table_name, c.relname AS index_name,
    i.indrelid, c.relpages, c.reltuples, string_to_array(i.indkey::text, ' ')::int2[] AS keys,
    coalesce(substring(array_to_string(c.reloptions, ' ') FROM 'fillfactor=([0-9]+)')::int, 90) AS fill
  FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid JOIN pg_class t ON t.oid = i.indrelid
    JOIN pg_namespace n ON n.oid = t.relnamespace JOIN pg_am am ON am.oid = c.relam
  WHERE am.amname = 'btree' AND i.indisvalid AND i.indexprs IS NULL AND c.relpages > 8
    AND ${ofUsers('n.nspname')}
), entries AS (
  SELECT i.oid, sum(w.width) AS width
  FROM indexes i CROSS JOIN unnest(i.keys) AS k (attnum)
    JOIN pg_attribute a ON a.attrelid = i.indrelid AND a.attnum = k.attnum
    LEFT JOIN widths w USING (schema_name, table_name, attname)
  GROUP BY i.oid HAVING count(*) = count(w.width)
), pages AS (
  SELECT oid, schema_name, table_name, index_name, relpages AS pages,
    current_setting('block_size')::numeric AS block,
    1 + ceil(reltuples * (ceil((8 + width) / 8) * 8 + 4)
      / ((current_setting('block_size')::numeric - 24 - 16) * fill / 100)) AS needed
  FROM indexes JOIN entries USING (oid)
)
SELECT schema_name, table_name, index_name, ${BLOAT_OF_PAGES}`

export const indexBloat: PgCheck = {
  id: 'maint-index-bloat',
  title: 'Index bloat (estimate)',
  tab: 'maintenance',
  tile: 'Bloat (estimate)',
  timeoutMs: 20_000,
  sql: withHiddenTables(ESTIMATE),
  interpret: (rows) =>
    bloatResult(rows, {
      what: 'index',
      leastPercent: 30,
      severePercent: 60,
      note: 'B-tree estimate from planner statistics; expression indexes are skipped.',
      findingOf: ({ schema, name, table, size, spare, reason, reindexesBeside }) => {
        // `reindexesBeside` decides the label, the statement and this warning alike. Without
        // CONCURRENTLY a rebuild locks out writers, so the three have to change together. `reason`
        // is passed on with the action and can be asked again just before the rebuild.
        const blocks = reindexesBeside ? '' : ` Rebuilding it blocks writes to ${table} meanwhile.`
        return {
          id: `ibloat:${schema}.${name}`,
          evidence: `~${spare} reclaimable of ${size} on ${table}.${blocks}`,
          action: {
            label: reindexesBeside ? 'REINDEX CONCURRENTLY' : 'REINDEX',
            sql: `REINDEX INDEX ${reindexesBeside ? 'CONCURRENTLY ' : ''}${qualifiedName(schema, name)};`,
            reason,
          },
        }
      },
    }),
}
