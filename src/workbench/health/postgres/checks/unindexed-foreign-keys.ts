// Which foreign keys make the server read a whole table when a row that they point at changes?

import { partitionTree } from '../../../store/tables/partition-tree'
import { singleQuoted } from '../../../../shared/engines/text-literals'
import { qualifiedName, quoteIdent } from '../../../../shared/sql/postgres-names'
import { isTrue, numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { sizeText } from '../../result/figures'
import { worstStatus, type FindingAction, type HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'
import { ofUsers } from '../system-schemas'
import { servesForeignKeys } from './existing-index'

/**
 * Finds foreign keys whose own table has no suitable index and offers a CREATE INDEX for each.
 * HAS_NO_INDEX is used twice: it selects the rows of the check, and it goes into the reason query
 * of the action, which asks whether the key still exists without an index. Both SQL fragments
 * refer to pg_constraint as c, so every query that embeds them has to keep this alias.
 */
const WORTH_A_WARNING_BYTES = 10 * 1024 ** 2
/**
 * PostgreSQL cuts longer names by itself in a standard build, which would cost the ending.
 */
const MAX_NAME_BYTES = 63

/**
 * indkey counts from 0, and the way through text gives an array that counts from 1, as the slice
 * expects. The order within the leading columns does not matter: for the key {2,3}, the index
 * columns 3 2 5 fit, but 2 5 3 do not.
 */
const LEADS_WITH_KEY = `i.indrelid = c.conrelid AND i.indisvalid
    AND (string_to_array(i.indkey::text, ' ')::int2[])[1:cardinality(c.conkey)] @> c.conkey`

const HAS_NO_INDEX = `NOT EXISTS (
  SELECT 1 FROM pg_index i WHERE ${LEADS_WITH_KEY} AND ${servesForeignKeys('i')})`

/**
 * Rows that reach the partial_index subquery have no index that passes servesForeignKeys, so
 * whatever it finds leads with the key but fails that condition. A partitioned table stores no
 * rows itself, hence the sum over its tree.
 */
export const unindexedForeignKeys: PgCheck = {
  id: 'idx-fk',
  title: 'Missing-index hints: foreign keys',
  tab: 'indexes',
  tile: 'Missing indexes',
  // A partition has its keys from its parent, where an index serves them all.
  sql: `SELECT n.nspname AS schema_name, t.relname AS table_name, c.conname AS constraint_name,
  t.relkind = 'p' AS is_partitioned,
  (SELECT string_agg(quote_ident(a.attname), ', ' ORDER BY k.place)
    FROM unnest(c.conkey) WITH ORDINALITY AS k (attnum, place)
    JOIN pg_attribute a ON a.attrelid = c.conrelid AND a.attnum = k.attnum) AS columns,
  CASE WHEN t.relkind = 'p' THEN
    (SELECT sum(pg_relation_size(relid))::bigint FROM ${partitionTree('t.oid')})
    ELSE pg_relation_size(t.oid) END AS size_bytes,
  (SELECT i.indexrelid::regclass::text FROM pg_index i WHERE ${LEADS_WITH_KEY} LIMIT 1) AS partial_index
FROM pg_constraint c JOIN pg_class t ON t.oid = c.conrelid
  JOIN pg_namespace n ON n.oid = t.relnamespace
WHERE c.contype = 'f' AND coalesce(to_jsonb(c) ->> 'conparentid', '0') = '0' AND ${ofUsers('n.nspname')} AND ${HAS_NO_INDEX}
ORDER BY size_bytes DESC LIMIT 50`,
  // Each row becomes a finding, so keys of tables under 10 MiB count in the summary too, although
  // their status is ok.
  interpret(rows) {
    const findings = rows.map(keyFinding)
    return {
      status: worstStatus(findings),
      summary: findings.length > 0 ? `${findings.length} FK without index` : 'All FKs indexed',
      findings,
    }
  },
}

function keyFinding(row: CheckRow): HealthFinding {
  const name = `${textOf(row.schema_name)}.${textOf(row.table_name)}`
  const columns = textOf(row.columns)
  const constraint = textOf(row.constraint_name)
  const bytes = numberOf(row.size_bytes)
  const partial = textOf(row.partial_index)
  const reason = partial && ` ${partial} leaves rows out.`
  return {
    id: `fk:${name}.${constraint}`,
    status: bytes >= WORTH_A_WARNING_BYTES ? 'warn' : 'ok',
    title: `${name}(${columns}) has no index for foreign key ${constraint}`,
    evidence: `Deleting or updating a parent row scans ${textOf(row.table_name)} (${sizeText(bytes)}); joins on ${columns} cannot use an index.${reason}`,
    action: createAction(row, columns),
  }
}

/**
 * The index always gets a name, so that a second try after a lost answer builds no second one. There is no IF
 * NOT EXISTS: with an invalid index of that name, it would report success without building anything.
 */
function createAction(row: CheckRow, columns: string): FindingAction {
  const [schema, table] = [textOf(row.schema_name), textOf(row.table_name)]
  const isPartitioned = isTrue(row.is_partitioned)
  // A partial index has most likely taken the usual name.
  const ending = row.partial_index ? '_full_idx' : '_idx'
  const about = `${table}_${columns.replace(/[^A-Za-z0-9_]+/g, '_')}`
  // The ending is plain ASCII, so its length equals its bytes: _idx leaves 59 bytes for the rest,
  // _full_idx leaves 54.
  const name = cutToBytes(about, MAX_NAME_BYTES - ending.length) + ending
  // PostgreSQL cannot build an index concurrently on a partitioned table.
  const how = isPartitioned ? '' : ' CONCURRENTLY'
  // The query has already passed each column through quote_ident, so quoting them again here would
  // break the statement.
  const target = `${qualifiedName(schema, table)} (${columns})`
  return {
    label: 'Create index',
    sql: `CREATE INDEX${how} ${quoteIdent(name)} ON ${target};`,
    reason: `SELECT EXISTS (SELECT 1 FROM pg_constraint c
  WHERE c.conrelid = to_regclass(${singleQuoted(qualifiedName(schema, table))})
    AND c.conname = ${singleQuoted(textOf(row.constraint_name))} AND ${HAS_NO_INDEX})`,
    ...(isPartitioned && { note: 'Writes to the partitioned table wait until it is built.' }),
  }
}

/**
 * encodeInto stops before a character that does not fit whole, and read counts the UTF-16 units it
 * took, so the slice never splits a character. Cutting "aé" to 2 bytes gives "a", since é alone
 * needs 2.
 */
function cutToBytes(name: string, bytes: number): string {
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(bytes))
  return name.slice(0, read)
}
