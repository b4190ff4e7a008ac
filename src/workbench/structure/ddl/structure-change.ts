// One change of one table, and the statements that make it.

import { checkIdent, qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import type { ColumnSpec, ConstraintSpec, IndexSpec } from '../../store/structure/structure-parts'
import { checkExpression } from './check-expression'
import { checkType } from './check-type'
import { columnDefinitionSql } from './column-sql'
import { constraintSql } from './constraint-sql'
import { createIndexSql } from './create-index'
import { columnCommentSql } from './create-table'
import { defaultSql, textLiteral } from './default-value'

/** Columns go by their names from before all changes, except for `to`, which is a new name. */
export type StructureChange =
  | { readonly kind: 'addColumn'; readonly column: ColumnSpec }
  | { readonly kind: 'dropColumn'; readonly name: string; readonly cascade?: boolean }
  | { readonly kind: 'renameColumn'; readonly from: string; readonly to: string }
  | {
      readonly kind: 'alterType'
      readonly name: string
      readonly type: string
      readonly using: string | null
    }
  | {
      readonly kind: 'setDefault'
      readonly name: string
      readonly type: string // of the column at that moment
      readonly default: string | null
    }
  | { readonly kind: 'setNullable'; readonly name: string; readonly nullable: boolean }
  | { readonly kind: 'setComment'; readonly name: string; readonly comment: string | null }
  | { readonly kind: 'addIndex'; readonly index: IndexSpec }
  | {
      readonly kind: 'dropIndex'
      readonly schema: string
      readonly name: string
      readonly concurrently?: boolean
      readonly cascade?: boolean
    }
  | { readonly kind: 'addConstraint'; readonly constraint: ConstraintSpec }
  | { readonly kind: 'dropConstraint'; readonly name: string; readonly cascade?: boolean }

export function changeStatements(schema: string, table: string, change: StructureChange): string[] {
  const target = qualifiedName(schema, table)
  const alter = (action: string) => [`ALTER TABLE ${target} ${action}`]
  const alterColumn = (name: string, action: string) =>
    alter(`ALTER COLUMN ${quoteIdent(name)} ${action}`)
  const cascade = 'cascade' in change && change.cascade ? ' CASCADE' : ''

  switch (change.kind) {
    case 'addColumn': {
      const { column } = change
      return [
        ...alter(`ADD COLUMN ${columnDefinitionSql(column)}`),
        ...(column.primaryKey ? alter(`ADD PRIMARY KEY (${quoteIdent(column.name)})`) : []),
        ...columnCommentSql(target, column),
      ]
    }
    case 'dropColumn':
      return alter(`DROP COLUMN ${quoteIdent(change.name)}${cascade}`)
    case 'renameColumn': {
      const { from, to } = change
      if (from === to) return []
      const newName = quoteIdent(checkIdent(to, 'Column name'))
      return alter(`RENAME COLUMN ${quoteIdent(from)} TO ${newName}`)
    }
    case 'alterType': {
      const { name, type, using } = change
      const conversion = using?.trim() ? ` USING ${checkExpression(using, 'USING expression')}` : ''
      return alterColumn(name, `TYPE ${checkType(type)}${conversion}`)
    }
    case 'setDefault': {
      const { name, type, default: value } = change
      return alterColumn(
        name,
        value?.trim() ? `SET DEFAULT ${defaultSql(value, type)}` : 'DROP DEFAULT',
      )
    }
    case 'setNullable':
      return alterColumn(change.name, change.nullable ? 'DROP NOT NULL' : 'SET NOT NULL')
    case 'setComment': {
      const { name, comment } = change
      const text = comment?.trim() ? textLiteral(comment) : 'NULL'
      return [`COMMENT ON COLUMN ${target}.${quoteIdent(name)} IS ${text}`]
    }
    case 'addIndex':
      return [createIndexSql(schema, table, change.index)]
    case 'dropIndex': {
      const { schema: own, name, concurrently = false } = change
      return [
        concurrently // CONCURRENTLY does not allow CASCADE
          ? `DROP INDEX CONCURRENTLY ${qualifiedName(own, name)}`
          : `DROP INDEX ${qualifiedName(own, name)}${cascade}`,
      ]
    }
    case 'addConstraint':
      return alter(`ADD ${constraintSql(change.constraint)}`)
    case 'dropConstraint':
      return alter(`DROP CONSTRAINT ${quoteIdent(change.name)}${cascade}`)
  }
}
