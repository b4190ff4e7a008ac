// Which indexes could go, because another one on the same table serves all that they serve?

import { partitionTree } from '../../../store/tables/partition-tree'
import { isTrue, numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { groupBy } from '../../../base/group-by'
import type { HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'
import { dropAction, existingIndex, INDEX_COLUMNS, type ExistingIndex } from './existing-index'

export const duplicateIndexes: PgCheck = {
  id: 'idx-duplicate',
  title: 'Duplicate and overlapping indexes',
  tab: 'indexes',
  tile: 'Unused / duplicate indexes',
  // Reads only indexes that share their first column with another: a large database has tens of thousands.
  sql: `SELECT n.nspname AS schema_name, t.relname AS table_name, c.relname AS index_name,
  am.amname AS method, i.indkey::text AS keys, i.indclass::text AS opclasses,
  i.indcollation::text AS collations, i.indoption::text AS options,
  coalesce(pg_get_expr(i.indpred, i.indrelid), '') AS predicate,
  coalesce(pg_get_expr(i.indexprs, i.indrelid), '') AS expressions,
  i.indisunique AS is_unique, i.indisprimary AS is_primary,
  EXISTS (SELECT 1 FROM pg_constraint k WHERE k.conindid = i.indexrelid) AS backs_constraint,
  CASE WHEN c.relkind = 'I' THEN
    (SELECT sum(pg_stat_get_numscans(relid)) FROM ${partitionTree('c.oid')})::bigint
    ELSE pg_stat_get_numscans(c.oid) END AS scans,
  ${INDEX_COLUMNS}
FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid JOIN pg_class t ON t.oid = i.indrelid
  JOIN pg_namespace n ON n.oid = t.relnamespace JOIN pg_am am ON am.oid = c.relam
WHERE i.indisvalid AND ${ofUsers('n.nspname')} AND EXISTS (
  SELECT 1 FROM pg_index o
  WHERE o.indrelid = i.indrelid AND o.indexrelid <> i.indexrelid AND o.indkey[0] = i.indkey[0])
ORDER BY n.nspname, t.relname, c.relname`,
  interpret(rows) {
    const findings = redundantIndexes(rows.map(comparedIndex))
    return {
      status: findings.length > 0 ? 'warn' : 'ok',
      summary: findings.length > 0 ? `${findings.length} redundant` : 'No duplicate indexes',
      findings,
    }
  },
}

interface ComparedIndex extends ExistingIndex {
  readonly method: string
  readonly columns: readonly (readonly string[])[] // their numbers, operators, collations and orders
  readonly rest: string // the condition and expressions, compared as a whole
  readonly scans: number // by queries, since the statistics were last reset
  readonly isProtected: boolean // does more than speed up queries, such as keeping a key unique
}

function comparedIndex(row: CheckRow): ComparedIndex {
  const index = existingIndex(row)
  const list = (value: unknown) => textOf(value).split(/\s+/).filter(Boolean)
  const isProtected =
    [row.is_unique, row.is_primary, row.backs_constraint].some(isTrue) || index.attachedTo !== ''
  return {
    ...index,
    method: textOf(row.method),
    columns: [row.keys, row.opclasses, row.collations, row.options].map(list),
    rest: JSON.stringify([textOf(row.predicate), textOf(row.expressions)]),
    scans: numberOf(row.scans),
    isProtected,
  }
}

function redundantIndexes(indexes: readonly ComparedIndex[]): HealthFinding[] {
  const byTable = groupBy(indexes, ({ schema, table }) => JSON.stringify([schema, table]))
  const findings = new Map<string, HealthFinding>()
  const add = (finding: HealthFinding | undefined) => {
    if (finding && !findings.has(finding.id)) findings.set(finding.id, finding)
  }
  for (const group of byTable.values()) {
    for (const one of group) {
      for (const other of group) if (one !== other) add(comparison(one, other))
    }
  }
  return [...findings.values()]
}

function comparison(one: ComparedIndex, other: ComparedIndex): HealthFinding | undefined {
  const isComparable = one.method === 'btree' && other.method === 'btree' && one.rest === other.rest
  if (!isComparable) return undefined
  const [keys = []] = one.columns
  const [otherKeys = []] = other.columns
  if (startsWith(other, one, Infinity)) {
    // Each pair comes twice, and is judged once.
    return one.name < other.name ? duplicateFinding(one, other) : undefined
  }
  const isLeading = keys.length < otherKeys.length && startsWith(other, one, keys.length)
  // If only the shorter one is used, the longer one is what could go.
  const isIdle = other.scans === 0 && one.scans > 0 && !other.isProtected
  return isLeading && !one.isProtected && !isIdle ? overlapFinding(one, other) : undefined
}

/** Whether the first `count` columns of the longer index are those of the shorter one. */
function startsWith(longer: ComparedIndex, shorter: ComparedIndex, count: number): boolean {
  return shorter.columns.every((list, at) => {
    return list.join(' ') === longer.columns[at]?.slice(0, count).join(' ')
  })
}

function duplicateFinding(one: ComparedIndex, other: ComparedIndex): HealthFinding | undefined {
  const isOtherKept =
    one.isProtected === other.isProtected ? other.scans > one.scans : other.isProtected
  const [kept, dropped] = isOtherKept ? [other, one] : [one, other]
  if (dropped.isProtected) return undefined
  const { schema, table, name, size, definition } = dropped
  return {
    id: `dup:${schema}.${name}`,
    status: 'warn',
    title: `${schema}.${name} duplicates ${kept.name}`,
    evidence: `Identical definition on ${table}; wastes ${size} and slows writes. ${definition}`,
    needs: `${kept.schema}.${kept.name}`,
    action: dropAction('Drop duplicate', dropped, stillServes(kept)),
  }
}

/** Whoever followed another finding may have dropped the index that is to stay. */
function stillServes({ oid }: ExistingIndex): string {
  return `EXISTS (SELECT 1 FROM pg_index WHERE indexrelid = ${oid} AND indisvalid)`
}

function overlapFinding(short: ComparedIndex, long: ComparedIndex): HealthFinding {
  const { schema, table, name, size, definition } = short
  return {
    id: `overlap:${schema}.${name}`,
    status: 'warn',
    title: `${schema}.${name} overlaps ${long.name}`,
    evidence: `Its columns are a leading prefix of ${long.name} on ${table}, so ${long.name} can serve the same lookups. Frees ${size}. ${definition}`,
    needs: `${long.schema}.${long.name}`,
    action: dropAction('Drop overlapping index', short, stillServes(long)),
  }
}
