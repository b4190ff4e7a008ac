// Some tables of the servers list the statements that others run: pg_stat_activity, or MySQL's process list. Their text
// holds values of rows, whose columns would be masked. So the values are taken out, and what is run stays readable.

import { type UsedObjects, withSourceNames } from '../masking/source-names-in-sql'
import type { ColumnMeta, Row } from '../results/query-result'
import { redactPlan, redactUnwrittenLiterals } from './redact-unwritten-literals'

/** Returns the rows as a model may read them. */
export function redactListedStatements(
  { columns, rows }: { columns: ColumnMeta[]; rows: Row[] },
  sql: string,
  engine: string | undefined,
  used: UsedObjects,
): Row[] {
  const texts = [sql, ...used.definitions.map(({ text = '' }) => text)]
  const isListed =
    texts.some((text) => LISTS_STATEMENTS.test(text)) ||
    used.tables.some(({ name, isSystem }) => isSystem && OF_CLICKHOUSE.test(name))
  if (!isListed) return rows
  // The beginning of a text is read like the whole, but from its middle nobody could tell where a value ends.
  const asWhole = withSourceNames(sql.replace(BEGINNING, '$1'), { columns }, engine, used)
  const isPart = asWhole.columns.map(({ sources = [] }) =>
    sources.some(({ name, use }) => use === 'computed' && HOLDS_STATEMENT.test(name)),
  )
  const redacted = (cell: unknown, at: number): unknown => {
    if (typeof cell === 'string') {
      if (isPart[at] || HEX.test(cell)) return '***'
      if (RECORD.test(cell)) return redactPlan(cell.replaceAll(RECORDS, ' ***'), sql)
      return BEGINS_STATEMENT.test(cell)
        ? redactUnwrittenLiterals(cell, sql)
        : redactPlan(cell, sql)
    }
    if (Array.isArray(cell)) return cell.map((element) => redacted(element, at))
    if (typeof cell !== 'object' || cell === null) return cell
    return Object.fromEntries(
      Object.entries(cell).map(([name, part]) => [name, redacted(part, at)]),
    )
  }
  return rows.map((row) => row.map(redacted))
}

// The other tables that list statements are masked as a whole, like all that are not known to tell about the structure.
const LISTS_STATEMENTS = new RegExp(
  String.raw`\b(?:${[
    String.raw`pg_stat_(?:activity|get_activity|get_backend_activity|statements\w*|monitor)|pg_stat_wal_receiver`,
    String.raw`processlist|show\s+profiles|innodb\s+status|binlog\s+events|relaylog\s+events|innodb_trx|\w+_lock_waits`,
    String.raw`events_statements_\w+|pg_store_plans|pg_show_plans|pg_active_session_history`,
  ].join('|')})\b`,
  'i',
)
/** Others may have tables of these names, so the schema counts, which need not be written. */
const OF_CLICKHOUSE = /^(?:processes|query_log|mutations)$/
const HOLDS_STATEMENT = /quer|sql|statement|info|text|command|exception/i
const BEGINNING =
  /\b(?:left(?=[^,]*,[^,]*\))|substr(?:ing)?(?=[^,]*,\s*1\s*,))\s*\(\s*([\w.]+)\s*,[\s\d,]+\)/gi
const HEX = /^\\x[\da-f]{2}/i // MariaDB lists each statement as bytes, too
/** The report of InnoDB shows the rows of the last deadlock, both as bytes and as text. */
const RECORDS = / hex [\da-f]+;.*/g
const RECORD = / hex [\da-f]+;/
const BEGINS_STATEMENT = /^[\s(]*(?:--|\/\*|[a-z]+\s)/i
