// The changes of a table that the engines without a structure editor offer, each as one statement. What
// cannot be built is refused with a sentence for the user.

import { dialectFor } from '../../shared/engines/sql-dialect'

export interface NewColumn {
  readonly name: string
  readonly type: string
  readonly notNull: boolean
  readonly defaultExpr: string
}

// Letters, digits, "_" and blanks, then perhaps one or two sizes: DECIMAL( 10 , 2 ), int unsigned.
const COLUMN_TYPE = /^[a-z][a-z0-9_ ]*(?:\( *\d+ *(?:, *\d+ *)?\)(?: +unsigned)?)?$/i

export function buildAddColumnSql(
  engine: string,
  schema: string,
  table: string,
  column: NewColumn,
): string {
  const { qualify, quoteIdent } = dialectFor(engine)
  const name = column.name.trim()
  const type = column.type.trim()
  const defaultExpr = column.defaultExpr.trim()
  if (!name) throw new Error('Column name is required')
  if (!COLUMN_TYPE.test(type)) throw new Error(`"${type}" is not a valid column type`)
  if (column.notNull && !defaultExpr) {
    throw new Error('A NOT NULL column needs a default so existing rows stay valid')
  }
  const notNull = column.notNull ? ' NOT NULL' : ''
  const byDefault = defaultExpr && ` DEFAULT ${defaultExpr}`
  return `ALTER TABLE ${qualify(schema, table)} ADD COLUMN ${quoteIdent(name)} ${type}${notNull}${byDefault};`
}

export function buildRenameColumnSql(
  engine: string,
  schema: string,
  table: string,
  from: string,
  to: string,
): string {
  const { qualify, quoteIdent } = dialectFor(engine)
  return `ALTER TABLE ${qualify(schema, table)} RENAME COLUMN ${quoteIdent(from)} TO ${quoteIdent(checked(to))};`
}

export function buildRenameTableSql(
  engine: string,
  schema: string,
  table: string,
  to: string,
): string {
  const { qualify, quoteIdent } = dialectFor(engine)
  // Without a schema before the new name, MySQL would move the table into the database that the session is
  // in.
  const target = engine === 'mysql' ? qualify(schema, checked(to)) : quoteIdent(checked(to))
  return `ALTER TABLE ${qualify(schema, table)} RENAME TO ${target};`
}

function checked(name: string): string {
  const trimmed = name.trim()
  if (!trimmed) throw new Error('New name is required')
  return trimmed
}
