// The structure of a database in as few words as a model needs to write SQL against it: one line a table,
// and one for its foreign keys.

import { AI_SCHEMA_MAX_TABLES } from '../../../shared/ai/schema-for-ai'
import type { SchemaColumn, SchemaInfo } from '../../../shared/schema/schema-info'

const DEFAULT_MAX_COLS_PER_TABLE = 24

export interface CompactSchemaOptions {
  readonly maxTables?: number
  readonly maxCols?: number
  readonly withIndexes?: boolean
}

/** Describes the first tables in the order of the schema. Returns an empty text when there are none. */
export function compactSchema(
  schema: SchemaInfo,
  {
    maxTables = AI_SCHEMA_MAX_TABLES,
    maxCols = DEFAULT_MAX_COLS_PER_TABLE,
    withIndexes = false,
  }: CompactSchemaOptions = {},
): string {
  const shown = schema.tables.slice(0, maxTables).map(({ schema, name }) => keyOf(schema, name))
  const columns = groupByTable(shown, schema.columns)
  const foreignKeys = groupByTable(shown, schema.foreignKeys)
  const indexes = groupByTable(shown, withIndexes ? (schema.indexes ?? []) : [])

  const lines = shown.flatMap((table) => {
    const described = columns
      .get(table)!
      .sort((a, b) => a.ordinal - b.ordinal)
      .slice(0, maxCols)
      .map(describeColumn)
    const references = foreignKeys
      .get(table)!
      .map((key) => `${key.column} -> ${key.refSchema}.${key.refTable}.${key.refColumn}`)
    return [
      `${table} (${described.join(', ')})`,
      ...(references.length > 0 ? [`  FK: ${references.join('; ')}`] : []),
      ...indexes.get(table)!.map(({ definition }) => `  INDEX: ${definition}`),
    ]
  })
  const omitted = schema.tables.length - shown.length
  if (omitted > 0) lines.push(`-- … ${omitted} more tables omitted for brevity`)
  return lines.join('\n')
}

function describeColumn({ name, dataType, isPrimaryKey, isNullable }: SchemaColumn): string {
  return `${name} ${dataType}${isPrimaryKey ? ' PK' : ''}${isNullable ? '' : ' NOT NULL'}`
}

/** Groups columns or keys by their table in one pass, as a schema can be large. Those of other tables are left out. */
function groupByTable<Part extends { readonly schema: string; readonly table: string }>(
  tables: readonly string[],
  parts: readonly Part[],
): Map<string, Part[]> {
  const groups = new Map(tables.map((table) => [table, [] as Part[]]))
  for (const part of parts) groups.get(keyOf(part.schema, part.table))?.push(part)
  return groups
}

function keyOf(schema: string, table: string): string {
  return `${schema}.${table}`
}
