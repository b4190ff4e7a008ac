// Groups the columns of a schema by their relation. Code that goes through many relations would otherwise
// search all columns for each.

import type { SchemaColumn, SchemaInfo } from '../../shared/schema/schema-info'
import { groupBy } from '../base/group-by'

export interface RelationName {
  readonly schema: string
  readonly name: string
}

/** No two relations share a key, whatever their names hold. */
export function relationKey({ schema, name }: RelationName): string {
  return `${schema}\0${name}`
}

/** Returns the key of the relation that a column, an index or a foreign key belongs to. */
export function ownerKey({ schema, table }: { schema: string; table: string }): string {
  return relationKey({ schema, name: table })
}

const indexes = new WeakMap<SchemaInfo, ReadonlyMap<string, readonly SchemaColumn[]>>()

/** Returns the columns of each relation in their order. The result is kept as long as the schema. */
export function columnsByRelation(
  schema: SchemaInfo,
): ReadonlyMap<string, readonly SchemaColumn[]> {
  const known = indexes.get(schema)
  if (known) return known
  const sorted = schema.columns.toSorted((one, other) => one.ordinal - other.ordinal)
  const index = groupBy(sorted, ownerKey)
  indexes.set(schema, index)
  return index
}
