// Which views and functions of the database does a statement use? Their texts name the columns whose values come
// under another name.

import type { SqlEngine } from '../engines/engine-caps'
import { dialectFor } from '../engines/sql-dialect'
import type { Row } from '../results/query-result'
import type { UsedDefinition } from './source-names-in-sql'

/**
 * Finds the views and functions that a statement uses, and those that they use in turn.
 * Names are compared without their schema.
 */
export async function definitionsUsedBy(
  sql: string,
  engine: SqlEngine,
  ask: (sql: string) => Promise<readonly Row[]>,
): Promise<UsedDefinition[]> {
  const { literal } = dialectFor(engine)
  const found: UsedDefinition[] = []
  const asked = new Set<string>()
  for (let texts = [sql]; texts.length > 0;) {
    const names = new Set(
      texts.flatMap((text) => namesIn(text, engine)).filter((name) => !asked.has(name)),
    )
    if (names.size === 0) break
    for (const name of names) asked.add(name)
    const definitionsSql = DEFINITIONS[engine]([...names].map(literal).join(', '))
    const rows = await ask(definitionsSql).catch(() => undefined)
    if (!rows) return [UNKNOWN_VIEW]
    const definitions = rows.map(([name, text, returns]) => ({
      name: String(name),
      text: text === null || text === '' ? undefined : String(text),
      ...(returns !== null && { returns: String(returns).split(',') }),
    }))
    for (const { name } of definitions) asked.add(name)
    found.push(...definitions)
    texts = definitions.flatMap(({ text }) => text ?? [])
  }
  return found
}

/** Returned when the account may not read the definitions: every text of the result may then be a secret. */
const UNKNOWN_VIEW: UsedDefinition = { name: '', text: undefined }

/**
 * Returns the names in a statement as they are written, and in lower case, as most servers store them without quotes.
 */
function namesIn(sql: string, engine: SqlEngine): string[] {
  const written = sql.match(/"(?:[^"]|"")+"|`[^`]+`|[\p{L}_][\p{L}\p{N}_$]*/gu) ?? []
  // SQLite also takes 'my view' and [my view]. An apostrophe in a comment must not hide one, so every piece counts.
  const pieces = engine === 'sqlite' ? sql.split(/['[\]]/) : []
  return [...written, ...pieces].flatMap((name) => {
    const plain = name.replace(/^["`]|["`]$/g, '').replaceAll('""', '"')
    return [plain, plain.toLowerCase()]
  })
}

/**
 * The queries for the definitions with the given names. Each row has a name, its text,
 * and for a function the columns that it returns.
 */
const DEFINITIONS: Record<SqlEngine, (names: string) => string> = {
  // A foreign table, or a partition that is one, may rename the columns of the table behind it, like a view.
  // Functions in other languages cannot be followed, so each counts as one that runs any SQL.
  postgres: (names) => `
    SELECT c.relname::text, pg_get_viewdef(c.oid), NULL::text FROM pg_class c
    WHERE c.relkind IN ('v', 'm') AND c.relname IN (${names})
      AND c.relnamespace NOT IN ('pg_catalog'::regnamespace, 'information_schema'::regnamespace)
    UNION ALL
    SELECT c.relname::text,
      'SELECT ' || string_agg(quote_ident(o.option_value) || ' AS ' || quote_ident(a.attname), ', '), NULL
    FROM pg_class c JOIN pg_attribute a ON a.attrelid = c.oid, pg_options_to_table(a.attfdwoptions) o
    WHERE c.relkind = 'f' AND o.option_name = 'column_name' AND c.oid IN (
      WITH RECURSIVE named (oid) AS (
        SELECT oid FROM pg_class WHERE relname IN (${names})
        UNION SELECT inhrelid FROM pg_inherits JOIN named ON named.oid = inhparent
      ) SELECT oid FROM named)
    GROUP BY c.oid, c.relname
    UNION ALL
    SELECT p.proname::text,
      CASE WHEN l.lanname NOT IN ('sql', 'plpgsql') THEN 'EXECUTE'
        WHEN p.prosrc = '' THEN pg_get_functiondef(p.oid) ELSE p.prosrc END,
      coalesce((SELECT string_agg(a.name, ',')
        FROM unnest(p.proargnames, p.proargmodes) AS a(name, mode) WHERE a.mode <> 'i'), '')
    FROM pg_proc p JOIN pg_language l ON l.oid = p.prolang
    WHERE l.lanname NOT IN ('c', 'internal') AND p.proname IN (${names})
      AND p.pronamespace NOT IN ('pg_catalog'::regnamespace, 'information_schema'::regnamespace)`,
  mysql: (names) => `
    SELECT table_name, view_definition, NULL FROM information_schema.views
    WHERE table_name IN (${names}) AND table_schema NOT IN ('sys', 'information_schema')
    UNION ALL
    SELECT routine_name, routine_definition, '' FROM information_schema.routines
    WHERE routine_name IN (${names}) AND routine_type = 'FUNCTION' AND routine_schema <> 'sys'`,
  sqlite: (names) =>
    `SELECT name, sql, NULL FROM sqlite_master WHERE type = 'view' AND name COLLATE NOCASE IN (${names})`,
  duckdb: (names) => `
    SELECT view_name, sql, NULL FROM duckdb_views()
    WHERE NOT internal AND lower(view_name) IN (${names})
    UNION ALL
    SELECT function_name, macro_definition, returns
    FROM duckdb_functions(), (VALUES ('macro', ''), ('table_macro', ''), ('table_macro', NULL)) r(kind, returns)
    WHERE NOT internal AND function_type = kind AND lower(function_name) IN (${names})`,
  clickhouse: (names) => `
    SELECT name, create_table_query, NULL FROM system.tables
    WHERE engine LIKE '%View' AND database <> 'system' AND name IN (${names})`,
}
