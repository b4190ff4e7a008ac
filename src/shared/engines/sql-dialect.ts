// How does each engine want its SQL written? Every statement that Ketrel writes itself takes names,
// literals, casts and patterns from the dialect of the connection that it is sent to.

import { doubleQuoted } from '../sql/double-quoted'
import { dateTimeText, jsonText } from './cell-text'
import {
  CLICKHOUSE_CAPS,
  DUCKDB_CAPS,
  MYSQL_CAPS,
  PG_CAPS,
  SQLITE_CAPS,
  type EngineCaps,
  type SqlEngine,
} from './engine-caps'
import { ofEngine } from './of-engine'
import { serverOperator } from './server-operator'
import { stripTrailingSemicolon } from './strip-trailing-semicolon'
import {
  clickhouseText,
  duckdbText,
  mysqlText,
  numberOrText,
  postgresText,
  sqliteText,
} from './text-literals'

export type LikeOperator = 'LIKE' | 'ILIKE' | 'NOT LIKE' | 'NOT ILIKE'

export interface SqlDialect {
  readonly engine: SqlEngine
  readonly caps: EngineCaps
  readonly quoteIdent: (name: string) => string
  /** The quoted name of a table, with its schema when there is one. */
  readonly qualify: (schema: string | null | undefined, table: string) => string
  readonly quoteText: (text: string) => string
  readonly literal: (value: unknown) => string
  readonly textCast: (expression: string) => string
  /**
   * A comparison operator as it stands between two values. `schema`: the one with the operators of the
   * column's type, where those are not the server's own.
   */
  readonly operator: (sign: string, schema?: string) => string
  readonly countRows: string
  /** `column` is quoted already; the pattern escapes %, _ and \ with a backslash. */
  readonly likePredicate: (column: string, operator: LikeOperator, placeholder: string) => string
  /** Inserts one row of defaults into a qualified table. */
  readonly insertDefaults: (target: string) => string
  /** Asks the planner how many rows a table has. An engine answers for all tables or for none. */
  readonly estimatedCount: (
    schema: string,
    table: string,
  ) => { sql: string; params: string[] } | undefined
  readonly explain: (statement: string, analyze: boolean) => string
}

// Only PostgreSQL lets users define operators.
const plainNames = { operator: (sign: string) => sign, countRows: 'COUNT(*)' }

export const POSTGRES: SqlDialect = {
  engine: 'postgres',
  caps: PG_CAPS,
  quoteIdent: doubleQuoted,
  qualify: (schema, table) => qualified(schema ? [schema, table] : [table], doubleQuoted),
  quoteText: postgresText,
  literal: (value) => literal(value, postgresText),
  textCast: (expression) => `${expression}::pg_catalog.text`,
  operator: serverOperator,
  countRows: 'pg_catalog.count(*)',
  // Under some collations, as of e-mail addresses, the server refuses to look for a part of a text.
  likePredicate: (column, operator, placeholder) =>
    `${column}::pg_catalog.text COLLATE "default" ${serverOperator(operator)} ${placeholder}`,
  insertDefaults: (target) => `INSERT INTO ${target} DEFAULT VALUES`,
  estimatedCount: (schema, table) => ({
    sql: 'SELECT reltuples::bigint AS estimate\nFROM pg_catalog.pg_class\nWHERE oid OPERATOR(pg_catalog.=) $1::pg_catalog.regclass',
    params: [qualified([schema, table], doubleQuoted)],
  }),
  explain: (statement, analyze) =>
    `EXPLAIN (${analyze ? 'ANALYZE, BUFFERS, ' : ''}VERBOSE, FORMAT JSON) ${stripTrailingSemicolon(statement)}`,
}

export const MYSQL: SqlDialect = {
  engine: 'mysql',
  caps: MYSQL_CAPS,
  quoteIdent: mysqlIdent,
  qualify: (schema, table) => qualified(schema ? [schema, table] : [table], mysqlIdent),
  quoteText: mysqlText,
  literal: (value) => literal(withoutZone(value), mysqlText),
  textCast: mysqlTextCast,
  ...plainNames,
  // The column's collation decides about upper and lower case; there is no ILIKE.
  likePredicate: (column, operator, placeholder) =>
    `${mysqlTextCast(column)} ${withoutIlike(operator)} ${placeholder}`,
  insertDefaults: (target) => `INSERT INTO ${target} () VALUES ()`,
  estimatedCount: (schema, table) => ({
    sql: 'SELECT table_rows AS estimate\nFROM information_schema.tables\nWHERE table_schema = $1 AND table_name = $2',
    params: [schema, table],
  }),
  explain: (statement, analyze) =>
    `EXPLAIN ${analyze ? 'ANALYZE' : 'FORMAT=JSON'} ${stripTrailingSemicolon(statement)}`,
}

export const CLICKHOUSE: SqlDialect = {
  engine: 'clickhouse',
  caps: CLICKHOUSE_CAPS,
  quoteIdent: clickhouseIdent,
  qualify: (schema, table) => qualified(schema ? [schema, table] : [table], clickhouseIdent),
  quoteText: clickhouseText,
  literal: clickhouseLiteral,
  textCast: (expression) => `toString(${expression})`,
  ...plainNames,
  likePredicate: (column, operator, placeholder) =>
    `toString(${column}) ${operator} ${placeholder}`,
  insertDefaults: (target) => `INSERT INTO ${target} () VALUES ()`,
  estimatedCount: (schema, table) => ({
    sql: 'SELECT total_rows AS estimate FROM system.tables WHERE database = $1 AND name = $2',
    params: [schema, table],
  }),
  explain: (statement) => `EXPLAIN ${stripTrailingSemicolon(statement)}`,
}

export const DUCKDB: SqlDialect = {
  engine: 'duckdb',
  caps: DUCKDB_CAPS,
  quoteIdent: doubleQuoted,
  // The schema of an attached catalog arrives as catalog.schema.
  qualify: (schema, table) =>
    qualified(schema ? [...schema.split('.'), table] : [table], doubleQuoted),
  quoteText: duckdbText,
  literal: duckdbLiteral,
  textCast: (expression) => `CAST(${expression} AS VARCHAR)`,
  ...plainNames,
  // DuckDB has no escape character unless one is named.
  likePredicate: (column, operator, placeholder) =>
    `CAST(${column} AS VARCHAR) ${operator} ${placeholder} ESCAPE '\\'`,
  insertDefaults: (target) => `INSERT INTO ${target} DEFAULT VALUES`,
  estimatedCount: () => undefined,
  explain: (statement, analyze) =>
    `EXPLAIN ${analyze ? 'ANALYZE ' : ''}${stripTrailingSemicolon(statement)}`,
}

export const SQLITE: SqlDialect = {
  engine: 'sqlite',
  caps: SQLITE_CAPS,
  quoteIdent: doubleQuoted,
  qualify: (schema, table) => qualified(schema ? [schema, table] : [table], doubleQuoted),
  quoteText: sqliteText,
  literal: sqliteLiteral,
  textCast: (expression) => `CAST(${expression} AS TEXT)`,
  ...plainNames,
  // LIKE already ignores the case of ASCII letters, and has no escape character unless one is named.
  likePredicate: (column, operator, placeholder) =>
    `CAST(${column} AS TEXT) ${withoutIlike(operator)} ${placeholder} ESCAPE '\\'`,
  insertDefaults: (target) => `INSERT INTO ${target} DEFAULT VALUES`,
  estimatedCount: () => undefined,
  explain: (statement) => `EXPLAIN QUERY PLAN ${stripTrailingSemicolon(statement)}`,
}

export const POSTGRES_DIALECT = POSTGRES

const dialects: Readonly<Record<SqlEngine, SqlDialect>> = {
  postgres: POSTGRES,
  mysql: MYSQL,
  clickhouse: CLICKHOUSE,
  duckdb: DUCKDB,
  sqlite: SQLITE,
}

/** The dialect of an engine; PostgreSQL's for one that has none, and for a missing one. */
export function dialectFor(engine: string | null | undefined): SqlDialect {
  return ofEngine(dialects, engine) ?? POSTGRES
}

function qualified(names: string[], quoteIdent: (name: string) => string): string {
  return names.map(quoteIdent).join('.')
}

function mysqlIdent(name: string): string {
  return `\`${name.replaceAll('`', '``')}\``
}

function clickhouseIdent(name: string): string {
  return `\`${name.replace(/[\\`]/g, '\\$&')}\``
}

function mysqlTextCast(expression: string): string {
  return `CAST(${expression} AS CHAR)`
}

function withoutIlike(operator: LikeOperator): string {
  return operator.replace('ILIKE', 'LIKE')
}

/** The literal of a value in the engines that follow the standard; `quote` writes the texts. */
function literal(value: unknown, quote: (text: string) => string): string {
  switch (typeof value) {
    case 'number':
      return numberOrText(value, quote)
    case 'boolean':
      return value ? 'TRUE' : 'FALSE'
    case 'bigint':
      return value.toString()
    case 'string':
      return quote(value)
    default:
      if (value === null || value === undefined) return 'NULL'
      return quote(value instanceof Date ? dateTimeText(value) : jsonText(value))
  }
}

function clickhouseLiteral(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'true' : 'false'
  if (Array.isArray(value)) return `[${value.map(clickhouseLiteral).join(', ')}]`
  return literal(withoutZone(value), clickhouseText)
}

/** DuckDB takes long digits for an integer, and is a little off when it makes that a double. */
function duckdbLiteral(value: unknown): string {
  const isLong =
    typeof value === 'number' && Number.isInteger(value) && !Number.isSafeInteger(value)
  return isLong ? value.toExponential() : literal(value, duckdbText)
}

/** SQLite reads a number that is too large as infinity, and keeps NaN as NULL. */
function sqliteLiteral(value: unknown): string {
  if (typeof value === 'number' && !Number.isFinite(value)) {
    if (Number.isNaN(value)) return 'NULL'
    return value > 0 ? '9e999' : '-9e999'
  }
  return literal(value, sqliteText)
}

/** MySQL and ClickHouse read a date and time only without the T and the Z. */
function withoutZone(value: unknown): unknown {
  return value instanceof Date ? dateTimeText(value).replace('T', ' ').replace('Z', '') : value
}
