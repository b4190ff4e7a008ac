// Groups the columns of a schema by their relation. Code that goes through many relations would otherwise
// search all columns for each.

import { ownerKey } from '../../shared/schema/relation-key'
import type { SchemaColumn, SchemaInfo } from '../../shared/schema/schema-info'
import { groupBy } from '../base/group-by'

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
