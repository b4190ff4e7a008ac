// What a model learns of the database for one task: the tables that the text names, and those to which foreign
// keys lead from there.

import { isAiSchemaAllowed } from '../../../shared/ai/ai-sharing'
import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import type { Session } from '../session/session'
import { namesIn } from './names-in'
import { tablesAtHand } from './tables-at-hand'

const MOST_TABLES = 25

/**
 * Null where the user does not share the names of tables with the model. Their columns are loaded even so: without
 * them, nobody knows which value of an INSERT is a password.
 */
export async function schemaForTask(get: () => Session, text: string): Promise<SchemaInfo | null> {
  const { schema, settings, activeConfig, ensureSchemaColumns } = get()
  if (!schema) return null
  const tables = tablesAtHand(get(), [text])
  const names = new Set(relevantSchema({ ...schema, tables }, text).tables.map(schemaOf))
  await Promise.all([...names].map(ensureSchemaColumns))
  if (!isAiSchemaAllowed(activeConfig?.id, settings)) return null
  return relevantSchema({ ...(get().schema ?? schema), tables }, text)
}

/** The tables that the text names, and those linked to them. When it names none, the first tables of the schema. */
export function relevantSchema(schema: SchemaInfo, text: string): SchemaInfo {
  const { tables, columns, foreignKeys, indexes } = schema
  const named = namedTables(schema, text)
  const found = named.length > 0 ? [...named, ...linkedTables(schema, named)] : tables
  const kept = new Set(found.slice(0, MOST_TABLES).map(keyOf))

  const isKept = (part: { schema: string; table: string }) =>
    kept.has(keyOf({ schema: part.schema, name: part.table }))
  return {
    ...schema,
    tables: tables.filter((table) => kept.has(keyOf(table))),
    columns: columns.filter(isKept),
    foreignKeys: foreignKeys.filter(
      (key) => isKept(key) && kept.has(keyOf({ schema: key.refSchema, name: key.refTable })),
    ),
    ...(indexes && { indexes: indexes.filter(isKept) }),
  }
}

export function namedTables({ tables }: Pick<SchemaInfo, 'tables'>, text: string): SchemaTable[] {
  return tablesCalled(tables, namesIn(text))
}

/** Looks at each name once, since thousands of schemas may have the same. */
export function tablesCalled(
  tables: readonly SchemaTable[],
  isWanted: (name: string) => boolean,
): SchemaTable[] {
  const names = new Set(tables.map(({ name }) => name))
  const wanted = new Set([...names].filter(isWanted))
  return tables.filter(({ name }) => wanted.has(name))
}

/** The other tables that foreign keys link to the named ones, in either direction. */
export function linkedTables(
  { tables, foreignKeys }: SchemaInfo,
  named: readonly SchemaTable[],
): SchemaTable[] {
  const direct = new Set(named.map(keyOf))
  const linked = new Set<string>()
  for (const { schema, table, refSchema, refTable } of foreignKeys) {
    const from = keyOf({ schema, name: table })
    const to = keyOf({ schema: refSchema, name: refTable })
    if (direct.has(from)) linked.add(to)
    else if (direct.has(to)) linked.add(from)
  }
  return tables.filter((table) => linked.has(keyOf(table)) && !direct.has(keyOf(table)))
}

const schemaOf = ({ schema }: SchemaTable) => schema

function keyOf({ schema, name }: Pick<SchemaTable, 'schema' | 'name'>): string {
  return JSON.stringify([schema, name])
}
