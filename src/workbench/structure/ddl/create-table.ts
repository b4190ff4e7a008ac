import { checkIdent, DdlError, qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import type { ColumnSpec, ConstraintSpec } from '../../store/structure/structure-parts'
import { columnDefinitionSql } from './column-sql'
import { constraintSql } from './constraint-sql'
import { textLiteral } from './default-value'

export interface CreateTableSpec {
  readonly schema: string
  readonly name: string
  readonly columns: readonly ColumnSpec[]
  readonly constraints?: readonly ConstraintSpec[]
  readonly ifNotExists?: boolean
  readonly comment?: string
}

/** Returns the statement for the table, then one for each comment. */
export function buildCreateTable(spec: CreateTableSpec): string[] {
  const { columns, constraints = [], ifNotExists = false, comment } = spec
  const schema = checkIdent(spec.schema, 'Schema')
  const table = qualifiedName(schema, checkIdent(spec.name, 'Table name'))
  checkColumnNames(columns)

  const lines = [
    ...columns.map(columnDefinitionSql),
    ...[...primaryKeyOf(columns, constraints), ...constraints].map(constraintSql),
  ]
  const create = `CREATE TABLE ${ifNotExists ? 'IF NOT EXISTS ' : ''}${table}`
  return [
    `${create} (\n${lines.map((line) => `  ${line}`).join(',\n')}\n)`,
    ...(comment?.trim() ? [`COMMENT ON TABLE ${table} IS ${textLiteral(comment)}`] : []),
    ...columns.flatMap((column) => columnCommentSql(table, column)),
  ]
}

/** Returns no statement for a column without a comment. `table` is the qualified name of its table. */
export function columnCommentSql(table: string, { name, comment }: ColumnSpec): string[] {
  if (!comment?.trim()) return []
  return [`COMMENT ON COLUMN ${table}.${quoteIdent(name)} IS ${textLiteral(comment)}`]
}

function checkColumnNames(columns: readonly ColumnSpec[]): void {
  if (columns.length === 0) throw new DdlError('Add at least one column')
  const seen = new Set<string>()
  for (const { name } of columns) {
    if (seen.has(checkIdent(name, 'Column name'))) {
      throw new DdlError(`Column "${name}" appears twice`)
    }
    seen.add(name)
  }
}

/** Returns the primary key of the marked columns, unless the constraints already hold one. */
function primaryKeyOf(
  columns: readonly ColumnSpec[],
  constraints: readonly ConstraintSpec[],
): ConstraintSpec[] {
  const marked = columns.filter(({ primaryKey }) => primaryKey).map(({ name }) => name)
  const isSpelledOut = constraints.some(({ type }) => type === 'primary')
  return marked.length > 0 && !isSpelledOut ? [{ type: 'primary', columns: marked }] : []
}
