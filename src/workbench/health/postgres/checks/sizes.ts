// What takes the room on the server's disk? Never an alarm by itself.

import { counted } from '../../../../shared/plural'
import { numberOf, textOf } from '../../result/cell-values'
import { countText, sizeText } from '../../result/figures'
import type { PgCheck } from '../pg-check'

/**
 * Two checks that only inform: both return the status ok and no findings, with the sizes in a
 * table. databaseSizes lists databases that accept connections and are not templates, and
 * largestTables lists tables of the connected database. Sorting and limiting happen in SQL, and
 * the rows are shown in the order in which they arrive.
 */
export const databaseSizes: PgCheck = {
  id: 'ov-dbsizes',
  title: 'Database sizes',
  tab: 'overview',
  sql: `SELECT datname, pg_database_size(oid) AS size_bytes FROM pg_database
WHERE datallowconn AND NOT datistemplate ORDER BY 2 DESC LIMIT 20`,
  interpret(rows) {
    // The starting value 0 lets reduce work on an empty result.
    const total = rows.reduce((sum, row) => sum + numberOf(row.size_bytes), 0)
    return {
      status: 'ok',
      summary: `${counted(rows.length, 'database')}, ${sizeText(total)}`,
      findings: [],
      table: {
        columns: [
          { key: 'name', label: 'Database', width: 260 },
          { key: 'size', label: 'Size', align: 'right', width: 120 },
        ],
        rows: rows.map((row) => ({
          name: textOf(row.datname),
          size: sizeText(numberOf(row.size_bytes)),
        })),
      },
    }
  },
}

/**
 * The inner query ranks tables by heap plus TOAST data and keeps 200. Only for these does the
 * outer query add up the indexes and the total, of which the 15 greatest are returned. A
 * reltoastrelid of 0 means that there is no TOAST table; without the CASE the sum would be null,
 * and nulls come first in descending order.
 */
export const largestTables: PgCheck = {
  id: 'ov-tables',
  title: 'Largest tables',
  tab: 'overview',
  // The server adds up a dozen files for the size of one table, so only tables with many rows are measured.
  sql: `SELECT schema_name, table_name, n_live_tup, pg_relation_size(relid) AS heap_bytes,
  pg_indexes_size(relid) AS index_bytes, pg_total_relation_size(relid) AS total_bytes
FROM (
  SELECT s.relid, s.schemaname AS schema_name, s.relname AS table_name, s.n_live_tup
  FROM pg_stat_user_tables s JOIN pg_class c ON c.oid = s.relid ORDER BY pg_relation_size(c.oid) +
    CASE WHEN c.reltoastrelid = 0 THEN 0 ELSE pg_relation_size(c.reltoastrelid) END DESC LIMIT 200
) largest ORDER BY total_bytes DESC LIMIT 15`,
  interpret(rows) {
    // The query sorts by total_bytes, so the first row is the largest table. It is undefined when
    // there are no rows, which selects the other summary.
    const [first] = rows
    const size = (value: unknown) => sizeText(numberOf(value))
    return {
      status: 'ok',
      summary: first
        ? `Largest: ${textOf(first.table_name)} (${size(first.total_bytes)})`
        : 'No user tables',
      findings: [],
      table: {
        columns: [
          { key: 'name', label: 'Table', width: 260 },
          { key: 'total', label: 'Total', align: 'right', width: 100 },
          { key: 'heap', label: 'Heap', align: 'right', width: 100 },
          { key: 'indexes', label: 'Indexes', align: 'right', width: 100 },
          { key: 'rows', label: 'Live rows', align: 'right', width: 110 },
        ],
        rows: rows.map((row) => ({
          name: `${textOf(row.schema_name)}.${textOf(row.table_name)}`,
          total: size(row.total_bytes),
          heap: size(row.heap_bytes),
          indexes: size(row.index_bytes),
          rows: countText(numberOf(row.n_live_tup)),
        })),
      },
    }
  },
}
