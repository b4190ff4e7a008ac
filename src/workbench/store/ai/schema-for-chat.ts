// What a model learns of the database for a question in the chat. Only the first tables fit, so those that the
// question and what came before it are about stand at the beginning, with their columns.

import { isAiSchemaAllowed } from '../../../shared/ai/ai-sharing'
import { AI_SCHEMA_MAX_TABLES } from '../../../shared/ai/schema-for-ai'
import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import type { Session } from '../session/session'
import { tablesAtHand } from './tables-at-hand'
import { linkedTables, namedTables, tablesCalled } from './schema-for-task'

const LONGEST_WAIT_MS = 5_000 // for columns: a slow database must not hold up the question

/**
 * `texts` begin with the question; what comes later counts less. Where the schema is not shared, the columns of the
 * tables that they name are loaded even so: only those tell which value of an INSERT is a password.
 */
export async function schemaForChat(
  get: () => Session,
  texts: readonly string[],
): Promise<SchemaInfo | null> {
  const { schema, settings, activeConfig, ensureSchemaColumns } = get()
  if (!schema) return null
  const isShared = isAiSchemaAllowed(activeConfig?.id, settings)
  const tables = tablesAtHand(get(), texts)
  const first = isShared
    ? mostRelevantFirst({ ...schema, tables }, texts).slice(0, AI_SCHEMA_MAX_TABLES)
    : texts.flatMap((text) => namedTables({ tables }, text))
  const loading = [...new Set(first.map((table) => table.schema))].map(ensureSchemaColumns)
  await Promise.race([
    Promise.allSettled(loading),
    new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS)),
  ])
  const loaded = get().schema ?? schema
  return isShared
    ? { ...loaded, tables: mostRelevantFirst({ ...loaded, tables }, texts) }
    : { ...loaded, tables }
}

export function mostRelevantFirst(schema: SchemaInfo, texts: readonly string[]): SchemaTable[] {
  const named = texts.flatMap((text) => namedTables(schema, text))
  const meant = texts.flatMap((text) => tablesMeant(schema, text))
  return [...new Set([...named, ...linkedTables(schema, named), ...meant, ...schema.tables])]
}

/** The tables whose names occur in the text word by word: "the items of each order" means `order_items`. */
function tablesMeant({ tables }: SchemaInfo, text: string): SchemaTable[] {
  const said = new Set(stemsOf(text))
  return tablesCalled(tables, (name) => {
    const stems = stemsOf(name)
    return stems.length > 0 && stems.every((stem) => said.has(stem))
  })
}

function stemsOf(text: string): string[] {
  const words =
    text
      .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
      .toLowerCase()
      .match(/\p{L}+/gu) ?? []
  return words.map((word) => word.replace(/(?:ies|y)$/, 'i').replace(/(?:(?<=[sxz])es|s)$/, ''))
}
