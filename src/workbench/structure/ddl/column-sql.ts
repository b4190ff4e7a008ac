// A column in CREATE TABLE and ADD COLUMN. Its primary key and its comment are written apart.

import { checkIdent, DdlError, quoteIdent } from '../../../shared/sql/postgres-names'
import type { ColumnSpec } from '../../store/structure/structure-parts'
import { checkExpression } from './check-expression'
import { checkType } from './check-type'
import { defaultSql } from './default-value'

export function columnDefinitionSql(column: ColumnSpec): string {
  const { name, type, collation, nullable, primaryKey = false, unique = false } = column
  return [
    quoteIdent(checkIdent(name, 'Column name')),
    checkType(type),
    collation !== undefined && `COLLATE ${collation}`,
    (!nullable || primaryKey) && 'NOT NULL',
    valueSql(column),
    unique && !primaryKey && 'UNIQUE',
  ]
    .filter(Boolean)
    .join(' ')
}

/** Returns the quoted names as a list. Without any, throws an error that asks for a `what`. */
export function columnList(names: readonly string[], what = 'column'): string {
  if (names.length === 0) throw new DdlError(`Pick at least one ${what}`)
  return names.map((name) => quoteIdent(checkIdent(name, 'Column name'))).join(', ')
}

/** Where the values of the column come from when none is given. */
function valueSql(column: ColumnSpec): string {
  const { type, default: typed, generatedAs, isVirtual, identity } = column
  if (generatedAs) {
    const value = checkExpression(generatedAs, 'Generated value')
    return `GENERATED ALWAYS AS (${value}) ${isVirtual ? 'VIRTUAL' : 'STORED'}`
  }
  if (identity) return `GENERATED ${identity.toUpperCase()} AS IDENTITY`
  return typed?.trim() ? `DEFAULT ${defaultSql(typed, type)}` : ''
}
