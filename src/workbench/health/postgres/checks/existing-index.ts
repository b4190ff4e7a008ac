// The index that a check has found: where it is, how large, and how it can be dropped.

import { partitionTree } from '../../../store/tables/partition-tree'
import { singleQuoted } from '../../../../shared/engines/text-literals'
import { qualifiedName } from '../../../../shared/sql/postgres-names'
import { isTrue, numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { sizeText } from '../../result/figures'
import type { FindingAction } from '../../result/health-result'

export interface ExistingIndex {
  readonly oid: number // another one as soon as it is built anew
  readonly schema: string
  readonly table: string
  readonly name: string
  readonly size: string
  readonly definition: string
  readonly isPartitioned: boolean // has no rows of its own, but an index on each partition
  readonly attachedTo: string // the partitioned index that it is a part of, if any
}

/** Columns that `existingIndex` reads, beside the names; `c` is the row of the index in pg_class. */
export const INDEX_COLUMNS = `c.oid AS index_oid, c.relkind = 'I' AS is_partitioned,
  coalesce((SELECT inhparent::regclass::text FROM pg_inherits WHERE inhrelid = c.oid), '') AS attached_to,
  CASE WHEN c.relkind = 'I' THEN
    (SELECT sum(pg_relation_size(relid))::bigint FROM ${partitionTree('c.oid')})
    ELSE pg_relation_size(c.oid) END AS size_bytes,
  pg_get_indexdef(c.oid) AS indexdef`

/**
 * An SQL condition: whether the index, a row of pg_index, helps the server to look after a foreign key. One that
 * leaves rows out does not, unless only those without a value are missing.
 */
export function servesForeignKeys(index: string): string {
  const condition = `pg_get_expr(${index}.indpred, ${index}.indrelid)`
  return `(${index}.indpred IS NULL OR
    regexp_replace(${condition}, '("([^"]|"")+"|\\w+) IS NOT NULL', '', 'g') ~ '^[() AND]*$')`
}

export function existingIndex(row: CheckRow): ExistingIndex {
  return {
    oid: numberOf(row.index_oid),
    schema: textOf(row.schema_name),
    table: textOf(row.table_name),
    name: textOf(row.index_name),
    size: sizeText(numberOf(row.size_bytes)),
    definition: textOf(row.indexdef),
    isPartitioned: isTrue(row.is_partitioned),
    attachedTo: textOf(row.attached_to),
  }
}

/**
 * Drops the index without blocking writes, except on a partitioned table, where the server has no such way.
 * `reason` is an SQL condition on it, the row `i` of pg_index, that has to be true just before.
 */
export function dropAction(label: string, index: ExistingIndex, reason: string): FindingAction {
  const { oid, schema, name, isPartitioned, attachedTo } = index
  if (attachedTo) return { label, note: `It is part of ${attachedTo} and can only go with it.` }
  const how = isPartitioned ? '' : ' CONCURRENTLY'
  const sql = `DROP INDEX${how} IF EXISTS ${qualifiedName(schema, name)};`
  return {
    label,
    sql,
    destructive: true,
    reason: `SELECT EXISTS (SELECT 1 FROM pg_index i WHERE i.indexrelid = ${oid}
  AND i.indexrelid = to_regclass(${singleQuoted(qualifiedName(schema, name))}) AND ${reason})`,
    ...(isPartitioned && { note: 'Queries and writes of the whole table wait for the drop.' }),
  }
}
