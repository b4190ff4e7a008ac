// A constraint in CREATE TABLE and ADD CONSTRAINT.

import { checkIdent, DdlError, quoteIdent } from '../../../shared/sql/postgres-names'
import {
  FK_ACTIONS,
  type ConstraintSpec,
  type FkAction,
  type ForeignKeySpec,
} from '../../store/structure/structure-parts'
import { checkExpression } from './check-expression'
import { columnList } from './column-sql'

export function constraintSql(constraint: ConstraintSpec): string {
  const name = constraint.name?.trim()
  const named = name ? `CONSTRAINT ${quoteIdent(checkIdent(name, 'Constraint name'))} ` : ''
  return named + ruleSql(constraint)
}

function ruleSql(constraint: ConstraintSpec): string {
  switch (constraint.type) {
    case 'primary':
      return `PRIMARY KEY (${columnList(constraint.columns)})`
    case 'unique':
      return `UNIQUE (${columnList(constraint.columns)})`
    case 'check':
      return `CHECK (${checkExpression(constraint.expression, 'Check expression')})`
    case 'foreign':
      return foreignKeySql(constraint)
  }
}

function foreignKeySql(key: ForeignKeySpec): string {
  const { columns, refSchema, refTable, refColumns, onUpdate, onDelete } = key
  if (columns.length !== refColumns.length) {
    throw new DdlError('Foreign key needs the same number of local and referenced columns')
  }
  const local = columnList(columns)
  const schema = quoteIdent(checkIdent(refSchema, 'Referenced schema'))
  const table = quoteIdent(checkIdent(refTable, 'Referenced table'))
  const referenced = columnList(refColumns, 'referenced column')
  return (
    `FOREIGN KEY (${local}) REFERENCES ${schema}.${table} (${referenced})` +
    actionSql('ON UPDATE', onUpdate) +
    actionSql('ON DELETE', onDelete)
  )
}

function actionSql(event: string, action: FkAction = 'NO ACTION'): string {
  if (!FK_ACTIONS.includes(action)) throw new DdlError(`Unknown action ${action}`)
  return action === 'NO ACTION' ? '' : ` ${event} ${action}`
}
