// What do the estimates of bloat mean? Tables and indexes are judged alike, by limits of their own.

import { singleQuoted } from '../../../../shared/engines/text-literals'
import { counted } from '../../../../shared/plural'
import { qualifiedName } from '../../../../shared/sql/postgres-names'
import { isTrue, numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { percentText, sizeText } from '../../result/figures'
import {
  unavailableResult,
  worstStatus,
  type HealthCheckResult,
  type HealthFinding,
} from '../../result/health-result'
import { ofUsers } from '../system-schemas'

const LEAST_BYTES = 10 * 1024 ** 2
const SEVERE_BYTES = 100 * 1024 ** 2

export interface Bloat {
  readonly schema: string
  readonly name: string // of the table or the index
  readonly table: string
  readonly size: string
  readonly spare: string
  readonly percent: number
  readonly isSevere: boolean
  readonly reason: string // true until the file has been written anew
  readonly reindexesBeside: boolean // the server can rebuild an index while others write
}

interface BloatKind {
  readonly what: 'table' | 'index'
  readonly leastPercent: number
  readonly severePercent: number
  readonly note: string
  readonly findingOf: (
    bloat: Bloat,
  ) => Pick<HealthFinding, 'id' | 'evidence'> & Required<Pick<HealthFinding, 'action'>>
}

/**
 * Reads the widths of all columns at once. Looking them up one by one would take the server minutes, and it does
 * so unless something might change from row to row. MATERIALIZED says the same, but only from version 12 on.
 */
export const COLUMN_WIDTHS = `widths AS (
  SELECT schemaname AS schema_name, tablename AS table_name, attname, null_frac,
    (1 - null_frac) * avg_width AS width
  FROM pg_stats WHERE NOT inherited AND ${ofUsers('schemaname')} AND random() >= 0
)`

/** Ends an estimate. Its `pages` says of what block size they are, how many there are, and how many are needed. */
export const BLOAT_OF_PAGES = `pg_relation_filenode(oid) AS file_node,
  (block * pages)::bigint AS real_size,
  (block * greatest(pages - needed, 0))::bigint AS bloat_size,
  (100 * greatest(pages - needed, 0) / pages)::float8 AS bloat_pct
FROM pages ORDER BY bloat_size DESC LIMIT 30`

/**
 * Joins an estimate to the number of tables that it could not see, so that they do not pass as healthy: the
 * server shows the statistics of a column only to those who may read it.
 */
export function withHiddenTables(estimate: string): string {
  return `SELECT hidden_tables, current_setting('server_version_num')::int >= 120000 AS reindexes_beside, estimate.*
  FROM (
  SELECT count(*)::int AS hidden_tables FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
  WHERE c.relkind IN ('r', 'm') AND c.relpages > 8 AND ${ofUsers('n.nspname')}
    AND (NOT has_table_privilege(c.oid, 'SELECT') OR row_security_active(c.oid))
) hidden LEFT JOIN (${estimate}) estimate ON true
ORDER BY bloat_size DESC NULLS LAST`
}

export function bloatResult(rows: readonly CheckRow[], kind: BloatKind): HealthCheckResult {
  const hidden = numberOf(rows[0]?.hidden_tables)
  const all = rows.filter((row) => row.table_name !== null)
  if (all.length === 0 && hidden > 0) {
    return unavailableResult(`Permission denied for ${counted(hidden, 'table')}.`, {
      privilege: 'needs SELECT on tables',
    })
  }
  const found = all.map((row) => bloatOf(row, kind))
  const findings = found.flatMap((bloat, at) =>
    numberOf(all[at]?.bloat_size) >= LEAST_BYTES && bloat.percent >= kind.leastPercent
      ? [finding(bloat, kind)]
      : [],
  )
  const leftOut =
    hidden > 0 ? ` ${counted(hidden, 'table')} left out: this role may not read them.` : ''
  return {
    status: worstStatus(findings),
    summary:
      findings.length > 0
        ? `${findings.length} bloated (estimate)`
        : `No significant ${kind.what} bloat (estimate)`,
    findings,
    note: kind.note + leftOut,
    table: {
      columns: [
        kind.what === 'table'
          ? { key: 'name', label: 'Table', width: 260 }
          : { key: 'name', label: 'Index', width: 280 },
        { key: 'size', label: 'Size', align: 'right', width: 100 },
        { key: 'spare', label: 'Est. bloat', align: 'right', width: 110 },
        { key: 'percent', label: 'Est. %', align: 'right', width: 80 },
      ],
      rows: found.map(({ schema, name, size, spare, percent }) => ({
        name: `${schema}.${name}`,
        size,
        spare,
        percent: percentText(percent, 0),
      })),
    },
  }
}

function bloatOf(row: CheckRow, { what, severePercent }: BloatKind): Bloat {
  const bytes = numberOf(row.bloat_size)
  const percent = numberOf(row.bloat_pct)
  const [schema, table] = [textOf(row.schema_name), textOf(row.table_name)]
  const name = what === 'table' ? table : textOf(row.index_name)
  return {
    schema,
    name,
    table,
    size: sizeText(numberOf(row.real_size)),
    spare: sizeText(bytes),
    percent,
    reason: `SELECT pg_relation_filenode(to_regclass(${singleQuoted(qualifiedName(schema, name))})) = ${numberOf(row.file_node)}`,
    isSevere: percent >= severePercent && bytes >= SEVERE_BYTES,
    reindexesBeside: isTrue(row.reindexes_beside),
  }
}

function finding(bloat: Bloat, { findingOf }: BloatKind): HealthFinding {
  const { schema, name, percent, isSevere } = bloat
  return {
    status: isSevere ? 'crit' : 'warn',
    title: `${schema}.${name} is about ${percentText(percent, 0)} bloat (estimate)`,
    ...findingOf(bloat),
  }
}
