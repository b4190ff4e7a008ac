// The queries behind a table tab: a page of its rows, how many there are, and the values of a column.
// Values always travel as parameters, written $1, $2, … for every engine.

import {
  POSTGRES_DIALECT,
  type LikeOperator,
  type SqlDialect,
} from '../../../shared/engines/sql-dialect'
import { clickhouseBytes } from '../../../shared/exports/clickhouse-literal'
import type { TableFilter, TableSort } from '../session/workbench-tab'
import { bytesLiteral } from './binary-columns'
import { betweenBounds, escapeLikePattern, splitFilterList } from './filter-values'
import { exceptionClause } from './filter-exceptions'
import type { RowOrder } from './row-order'
import type { ColumnTypes } from './table-key'

export interface BuiltSql {
  readonly sql: string
  readonly params: unknown[]
}

/** Adds a value to the parameters and returns its placeholder. */
export type AddParam = (value: unknown) => string

interface TableRef {
  readonly dialect?: SqlDialect
  readonly schema: string
  readonly table: string
  readonly binaryColumns?: ColumnTypes // those whose bytes cannot travel as text
  readonly filterExceptions?: ColumnTypes
  readonly operatorSchemas?: ColumnTypes
}

type FilteredTable = TableRef & { readonly filters: readonly TableFilter[] }

export interface PageQuery extends TableRef, Partial<RowOrder> {
  readonly sort: readonly TableSort[]
  readonly implicitKey?: string | undefined // the row id of a SQLite table without a key
  readonly allColumns: readonly string[]
  readonly isPartlyReadable?: boolean // there are others, which SELECT * would ask for
  readonly hiddenColumns: ReadonlySet<string>
  readonly filters: readonly TableFilter[]
  readonly page: number // from 0
  readonly pageSize: number
  readonly unpaged?: boolean
}

export function buildDataSql(query: PageQuery): BuiltSql {
  const { dialect = POSTGRES_DIALECT, schema, table, implicitKey } = query
  const params: unknown[] = []
  const columns = selectList(query, dialect)
  const rowId = implicitKey === undefined ? '' : `${dialect.quoteIdent(implicitKey)}, `
  const limit = Math.max(1, query.pageSize)
  const lines = [
    `SELECT ${rowId}${columns} FROM ${dialect.qualify(schema, table)}`,
    whereLine(query, params, dialect),
    orderByLine(query, dialect),
    query.unpaged ? '' : `LIMIT ${limit} OFFSET ${Math.max(0, query.page * query.pageSize)}`,
  ]
  return { sql: lines.filter((line) => line !== '').join('\n'), params }
}

export function buildCountSql(query: FilteredTable): BuiltSql {
  const { dialect = POSTGRES_DIALECT, schema, table } = query
  const params: unknown[] = []
  const where = whereLine(query, params, dialect)
  const sql = `SELECT ${dialect.countRows} FROM ${dialect.qualify(schema, table)}`
  return { sql: where ? `${sql}\n${where}` : sql, params }
}

function orderByLine(
  { sort, primaryKey = [], lastTerms = [], filterExceptions }: PageQuery,
  dialect: SqlDialect,
): string {
  const terms = sort.map(({ column, direction }) => {
    const name = dialect.quoteIdent(column)
    // PostgreSQL has no order for documents and shapes, only for their texts.
    const isOrdered = dialect.engine !== 'postgres' || !filterExceptions?.has(column)
    return `${isOrdered ? name : dialect.textCast(name)} ${direction === 'asc' ? 'ASC' : 'DESC'}`
  })
  const sorted = new Set(sort.map(({ column }) => column))
  for (const column of primaryKey) {
    if (!sorted.has(column)) terms.push(`${dialect.quoteIdent(column)} ASC`)
  }
  terms.push(...lastTerms)
  return terms.length > 0 ? `ORDER BY ${terms.join(', ')}` : ''
}

/** A filter that says nothing yet, such as one without a value, is left out. */
export function buildFilterClauses(
  filters: readonly TableFilter[],
  add: AddParam,
  dialect: SqlDialect = POSTGRES_DIALECT,
  binaryColumns?: ColumnTypes,
  filterExceptions?: ColumnTypes,
  operatorSchemas?: ColumnTypes,
): string[] {
  return filters
    .filter(({ enabled }) => enabled !== false)
    .map(
      (filter) =>
        exceptionClause(filter, add, dialect, filterExceptions) ??
        filterClause(filter, add, dialect, {
          binaryType: binaryColumns?.get(filter.column),
          operatorSchema: operatorSchemas?.get(filter.column),
        }),
    )
    .filter((clause) => clause !== undefined)
}

export function addTo(params: unknown[]): AddParam {
  return (value) => `$${params.push(value)}`
}

export const DISTINCT_SAMPLE_ROWS = 5_000
export const DISTINCT_SAMPLE_VALUES = 500

/** The values of a column that its first rows hold, as texts. */
export function buildDistinctValuesSql(
  { dialect = POSTGRES_DIALECT, schema, table }: TableRef,
  column: string,
): BuiltSql {
  const name = dialect.quoteIdent(column)
  const sample = [
    `SELECT ${dialect.textCast(name)} AS v`,
    `FROM ${dialect.qualify(schema, table)}`,
    `WHERE ${name} IS NOT NULL`,
    `LIMIT ${DISTINCT_SAMPLE_ROWS}`,
  ].join('\n  ')
  const sql = `SELECT DISTINCT v FROM (\n  ${sample}\n) s\nORDER BY v\nLIMIT ${DISTINCT_SAMPLE_VALUES}`
  return { sql, params: [] }
}

function selectList(
  { allColumns, hiddenColumns, isPartlyReadable = false }: PageQuery,
  dialect: SqlDialect,
): string {
  const shown = allColumns.filter((column) => !hiddenColumns.has(column))
  const isPartial = isPartlyReadable || (shown.length > 0 && shown.length < allColumns.length)
  const columns = shown.length > 0 ? shown : allColumns
  return isPartial && columns.length > 0 ? columns.map(dialect.quoteIdent).join(', ') : '*'
}

function whereLine(
  { filters, binaryColumns, filterExceptions, operatorSchemas }: FilteredTable,
  params: unknown[],
  dialect: SqlDialect,
): string {
  const add = addTo(params)
  const clauses = buildFilterClauses(
    ...([filters, add, dialect, binaryColumns, filterExceptions, operatorSchemas] as const),
  )
  return clauses.length > 0 ? `WHERE ${clauses.join(' AND ')}` : ''
}

function filterClause(
  { column, op, value }: TableFilter,
  add: AddParam,
  dialect: SqlDialect,
  { binaryType, operatorSchema }: Record<'binaryType' | 'operatorSchema', string | undefined>,
): string | undefined {
  const name = dialect.quoteIdent(column)
  const compare = (sign: string, operand: string) =>
    `${name} ${dialect.operator(sign, operatorSchema)} ${operand}`
  if (op === 'IS NULL' || op === 'IS NOT NULL') return `${name} ${op}`
  if (!value.trim()) return undefined
  const operand = (text: string) =>
    (binaryType !== undefined ? bytesLiteral(dialect.engine, text, binaryType) : undefined) ??
    (dialect.engine === 'clickhouse' ? clickhouseBytes(text) : undefined) ??
    comparable(text, add(text), dialect)
  switch (op) {
    case 'LIKE':
    case 'ILIKE':
    case 'NOT LIKE':
    case 'NOT ILIKE':
      return likeClause(name, op, value, add, dialect)
    case 'IN':
    case 'NOT IN': {
      if (dialect.engine === 'postgres') {
        const list = splitFilterList(value)
        const [sign, quantifier] = op === 'IN' ? ['=', 'ANY'] : ['!=', 'ALL']
        return list.length > 0
          ? compare(sign, `${quantifier} (${add(arrayLiteral(list))})`)
          : undefined
      }
      const items = splitFilterList(value).map(operand)
      return items.length > 0 ? `${name} ${op} (${items.join(', ')})` : undefined
    }
    case 'BETWEEN': {
      const bounds = betweenBounds(value)?.map(operand)
      if (!bounds || dialect.engine !== 'postgres') {
        return bounds && `${name} BETWEEN ${bounds.join(' AND ')}`
      }
      return `${compare('>=', bounds[0]!)} AND ${compare('<=', bounds[1]!)}`
    }
    default:
      return compare(op, operand(value))
  }
}

/** The texts as PostgreSQL reads an array of any type. */
function arrayLiteral(texts: readonly string[]): string {
  return `{${texts.map((text) => `"${text.replace(/["\\]/g, '\\$&')}"`).join()}}`
}

function likeClause(
  name: string,
  operator: LikeOperator,
  value: string,
  add: AddParam,
  dialect: SqlDialect,
): string {
  return dialect.likePredicate(name, operator, add(`%${escapeLikePattern(value)}%`))
}

/**
 * For SQLite every number is less than every text, and the columns of a view have no type that would
 * turn the text into a number. The plus sign leaves the result untyped, so that a column of texts is
 * still compared with a text.
 */
function comparable(text: string, placeholder: string, { engine }: SqlDialect): string {
  if (engine !== 'sqlite') return placeholder
  if (/^(?:0|-?[1-9]\d{0,17})$/.test(text)) return `+CAST(${placeholder} AS INTEGER)`
  if (/^-?(?:0|[1-9]\d{0,8})\.\d{0,5}[1-9]$/.test(text)) return `+CAST(${placeholder} AS REAL)`
  return placeholder
}
