// The script that makes a table or view again, in the words of the engine that it comes from.

import type { SqlEngine } from '../../../shared/engines/engine-caps'
import { dialectFor, POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type { SchemaTable } from '../../../shared/schema/schema-info'
import { useSession } from '../../store/use-session'
import { loadPostgresTableScript } from './postgres-create-table'
import { catalogText, run, runForScript } from '../../base/run-catalog-query'
import { comment, finished, qualified } from './script-names'

type RelationKind = SchemaTable['kind']

export async function loadRelationCreateScript(
  schema: string,
  name: string,
  kind: RelationKind,
): Promise<string> {
  const { engine } = dialectFor(useSession.getState().activeConfig?.engine)
  const isView = kind === 'view' || kind === 'matview'
  if (engine !== 'postgres') {
    const statements = await storedStatements[engine](schema, name, kind)
    const written = statements.filter((statement) => statement.trim() !== '').map(finished)
    return written.length > 0 ? written.join('\n\n') : comment(`${name} was not found`)
  }
  return isView ? loadPostgresView(schema, name, kind) : loadPostgresTableScript(schema, name)
}

/** Engines that keep, or write themselves, the statements that make an object. */
const storedStatements: Record<
  Exclude<SqlEngine, 'postgres'>,
  (schema: string, name: string, kind: RelationKind) => Promise<string[]>
> = {
  /** The table or view, then its indexes and triggers. */
  async sqlite(schema, name) {
    const catalog = dialectFor('sqlite').qualify(schema, 'sqlite_schema')
    const rows = await run(
      `SELECT type, sql FROM ${catalog} WHERE tbl_name = $1 COLLATE NOCASE AND sql IS NOT NULL ` +
        `ORDER BY CASE type WHEN 'table' THEN 0 WHEN 'view' THEN 0 WHEN 'index' THEN 1 ELSE 2 END, name`,
      [name],
    )
    return rows.map(([, sql]) => catalogText(sql))
  },

  async mysql(schema, name, kind) {
    const what = kind === 'view' ? 'VIEW' : 'TABLE'
    const [row] = await run(`SHOW CREATE ${what} ${dialectFor('mysql').qualify(schema, name)}`)
    return [catalogText(row?.[1])]
  },

  async clickhouse(schema, name, kind) {
    const what = kind === 'view' || kind === 'matview' ? 'VIEW' : 'TABLE'
    const [row] = await run(`SHOW CREATE ${what} ${dialectFor('clickhouse').qualify(schema, name)}`)
    return [catalogText(row?.[0])]
  },

  async duckdb(schema, name) {
    const dot = schema.indexOf('.') // between an attached catalog and its schema
    const catalog = dot < 0 ? null : schema.slice(0, dot)
    const [row] = await run(DUCKDB_STATEMENT, [name, schema.slice(dot + 1), catalog])
    return [catalogText(row?.[0])]
  },
}

const DUCKDB_STATEMENT = `\
SELECT sql FROM (
  SELECT database_name, schema_name, view_name AS name, sql FROM duckdb_views()
  UNION ALL
  SELECT database_name, schema_name, table_name, sql FROM duckdb_tables()
) relations
WHERE name = $1 AND schema_name = $2
  AND database_name = COALESCE(CAST($3 AS VARCHAR), current_database())`

async function loadPostgresView(schema: string, name: string, kind: RelationKind): Promise<string> {
  const [row] = await runForScript(
    `SELECT pg_get_viewdef(oid, true), array_to_string(reloptions, ', ')
     FROM pg_class WHERE oid = $1::regclass`,
    [POSTGRES_DIALECT.qualify(schema, name)],
  )
  return buildCreateViewScript(kind, schema, name, catalogText(row?.[0]), catalogText(row?.[1]))
}

/**
 * Writes CREATE VIEW with the view's options: without them, it could show rows that the old view kept from
 * other roles.
 */
export function buildCreateViewScript(
  kind: RelationKind,
  schema: string,
  name: string,
  query: string,
  options = '',
): string {
  const what = kind === 'matview' ? 'MATERIALIZED VIEW' : 'OR REPLACE VIEW'
  const withOptions = options && ` WITH (${options})`
  return `CREATE ${what} ${qualified(schema, name)}${withOptions} AS\n${finished(query)}`
}
