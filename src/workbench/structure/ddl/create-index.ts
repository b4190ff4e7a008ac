import { checkIdent, DdlError, qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import { INDEX_METHODS, type IndexSpec } from '../../store/structure/structure-parts'
import { checkExpression } from './check-expression'
import { columnList } from './column-sql'

export function createIndexSql(schema: string, table: string, index: IndexSpec): string {
  const { columns, method = 'btree', unique = false, concurrently = false } = index
  if (!INDEX_METHODS.includes(method)) throw new DdlError(`Unknown index method ${method}`)
  if (unique && method !== 'btree') throw new DdlError('Only btree indexes can be unique')
  const name = index.name?.trim()
  const where = index.where?.trim()
  return [
    unique ? 'CREATE UNIQUE INDEX' : 'CREATE INDEX',
    concurrently && 'CONCURRENTLY',
    name && quoteIdent(checkIdent(name, 'Index name')),
    `ON ${qualifiedName(schema, table)}`,
    method !== 'btree' && `USING ${method}`,
    `(${columnList(columns)})`,
    where && `WHERE ${checkExpression(where, 'Index condition')}`,
  ]
    .filter(Boolean)
    .join(' ')
}
