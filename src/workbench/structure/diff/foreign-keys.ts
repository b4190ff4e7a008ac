// The foreign keys of a schema, each as a whole. The schema holds a row for every column of a key.

import type { SchemaForeignKey, SchemaInfo } from '../../../shared/schema/schema-info'
import { groupBy } from '../../base/group-by'
import type { ForeignKeySpec } from '../../store/structure/structure-parts'
import { ownerKey, relationKey, type RelationName } from '../../../shared/schema/relation-key'

/** A whole key, of one column or of several. */
export interface ForeignKey extends ForeignKeySpec {
  readonly schema: string
  readonly table: string
  readonly definition?: string | undefined // in the server's words, where the other fields do not tell all
}

/**
 * Returns the foreign keys that somebody has made. Where partitions are on either side, the server adds keys
 * of its own, which come and go with these.
 */
export function foreignKeysByRelation(schema: SchemaInfo): ReadonlyMap<string, ForeignKey[]> {
  const definitions = new Map(
    schema.constraints?.map((constraint) => [
      `${ownerKey(constraint)}\0${constraint.name}`,
      constraint.definition,
    ]),
  )
  const keys = [...groupBy(schema.foreignKeys, constraintOf).values()].map((rows) => {
    const key = foreignKeyFrom(rows)
    return { ...key, definition: definitions.get(`${ownerKey(key)}\0${key.name}`) }
  })
  const parents = new Map(
    schema.tables.map((table) => [relationKey(table), table.partitionOf ?? undefined]),
  )
  const made = new Set(keys.map((key) => wayOf(key, ownerOf(key), targetOf(key))))
  const isMadeByServer = (key: ForeignKey) => {
    const owner = parents.get(relationKey(ownerOf(key)))
    const target = parents.get(relationKey(targetOf(key)))
    return (
      (owner && made.has(wayOf(key, owner, targetOf(key)))) ||
      (target && made.has(wayOf(key, ownerOf(key), target)))
    )
  }
  return groupBy(
    keys.filter((key) => !isMadeByServer(key)),
    ownerKey,
  )
}

export function targetOf({ refSchema, refTable }: ForeignKey): RelationName {
  return { schema: refSchema, name: refTable }
}

function ownerOf({ schema, table }: ForeignKey): RelationName {
  return { schema, name: table }
}

/** Returns the same value for all rows of one constraint. A row without a constraint's name stands alone. */
function constraintOf(row: SchemaForeignKey): unknown {
  return row.constraint === undefined ? row : `${ownerKey(row)}\0${row.constraint}`
}

function foreignKeyFrom(rows: readonly SchemaForeignKey[]): ForeignKey {
  const { schema, table, constraint, refSchema, refTable, onDelete, onUpdate } = rows[0]!
  return {
    type: 'foreign',
    schema,
    table,
    refSchema,
    refTable,
    ...(constraint !== undefined && { name: constraint }),
    columns: rows.map(({ column }) => column),
    refColumns: rows.map(({ refColumn }) => refColumn),
    ...(onDelete && { onDelete }),
    ...(onUpdate && { onUpdate }),
  }
}

function wayOf({ columns, refColumns }: ForeignKey, from: RelationName, to: RelationName): string {
  return JSON.stringify([from.schema, from.name, columns, to.schema, to.name, refColumns])
}
