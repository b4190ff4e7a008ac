// Short scripts about one table: reading it, filling it, emptying it.

import { POSTGRES_DIALECT, type SqlDialect } from '../../../shared/engines/sql-dialect'
import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { comment, ident, qualified } from './script-names'

export function buildSelectScript(
  schema: string,
  name: string,
  columns: readonly string[],
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  const list = columns.map((column) => ident(column, dialect)).join(', ') || '*'
  return `SELECT ${list}\nFROM ${qualified(schema, name, dialect)}\nLIMIT 100;`
}

export type InsertColumn = Pick<
  SchemaColumn,
  'name' | 'dataType' | 'hasDefault' | 'defaultExpr' | 'isGenerated'
>

/** A row to be filled in. Columns that the server computes are left out, since it takes no values for them. */
export function buildInsertScript(
  schema: string,
  name: string,
  columns: readonly InsertColumn[],
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  const target = qualified(schema, name, dialect)
  const writable = columns.filter(({ isGenerated }) => !isGenerated)
  if (writable.length === 0) return `${dialect.insertDefaults(target)};`
  const names = writable.map((column) => ident(column.name, dialect)).join(', ')
  const values = writable.map((column, index) => {
    const comma = index < writable.length - 1 ? ',' : ''
    return `  ${defaultOf(column, dialect)}${comma} ${comment(`${column.name} ${column.dataType}`)}`
  })
  return [`INSERT INTO ${target} (${names})`, 'VALUES (', ...values, ');'].join('\n')
}

export function buildTruncateScript(
  schema: string,
  name: string,
  { cascade = false }: { cascade?: boolean } = {},
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  const target = qualified(schema, name, dialect)
  if (dialect.engine === 'sqlite') return `DELETE FROM ${target};`
  return `TRUNCATE TABLE ${target}${cascade && dialect.engine === 'postgres' ? ' CASCADE' : ''};`
}

/** SQLite has no DEFAULT among the values, but takes the expression itself. */
function defaultOf({ hasDefault, defaultExpr }: InsertColumn, { engine }: SqlDialect): string {
  if (!hasDefault) return 'NULL'
  return engine === 'sqlite' ? (defaultExpr ?? 'NULL') : 'DEFAULT'
}
