// How much of a database's structure does a model get? The page leaves out the rest before it asks: with
// thousands of tables, sending everything would take longer than the model's first words.

import type { z } from 'zod'
import type { SchemaInfo } from '../schema/schema-info'

export const AI_SCHEMA_MAX_TABLES = 80

type Schema = z.input<typeof SchemaInfo>

/** All tables, since the model learns how many there are, but the columns of the first ones only. */
export function schemaForAi({ tables, columns, foreignKeys, indexes }: Schema): Schema {
  const keyOf = (schema: string, table: string) => `${schema}.${table}`
  const first = tables.slice(0, AI_SCHEMA_MAX_TABLES)
  const shown = new Set(first.map(({ schema, name }) => keyOf(schema, name)))
  const isShown = (part: { schema: string; table: string }) =>
    shown.has(keyOf(part.schema, part.table))
  return {
    schemas: [],
    tables,
    columns: columns.filter(isShown),
    foreignKeys: foreignKeys?.filter(isShown),
    indexes: indexes?.filter(isShown),
  }
}
