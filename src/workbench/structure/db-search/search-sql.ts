// How PostgreSQL is asked for the rows of a table that hold a text or a number somewhere.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type { SchemaTable } from '../../../shared/schema/schema-info'

export type SearchClass =
  'text' | 'number' | 'uuid' | 'datetime' | 'boolean' | 'json' | 'binary' | 'other'

export const SEARCH_CLASS_LABEL: Readonly<Record<SearchClass, string>> = {
  text: 'Text',
  number: 'Numbers',
  uuid: 'UUID',
  datetime: 'Dates',
  boolean: 'Booleans',
  json: 'JSON',
  binary: 'Binary',
  other: 'Other',
}
export const CLASS_CHOICES: readonly SearchClass[] = [
  ...(['text', 'number', 'uuid', 'datetime', 'boolean', 'json'] as const),
]
export const DEFAULT_SEARCH_CLASSES: readonly SearchClass[] = ['text', 'number', 'uuid']

export const SEARCH_OPS = [
  { id: 'contains', label: 'contains' },
  { id: 'equals', label: 'equals' },
  { id: 'startsWith', label: 'starts with' },
  { id: 'regex', label: 'matches regex' },
] as const
export type SearchOp = (typeof SEARCH_OPS)[number]['id']

export const DEFAULT_SEARCH_LIMIT = 50
export const MAX_SEARCH_LIMIT = 1000

/** What is looked for, whatever the table. */
export interface SearchTerm {
  readonly term: string
  readonly op: SearchOp
  readonly caseSensitive: boolean
}

export interface SearchSpec extends SearchTerm {
  readonly classes?: readonly SearchClass[]
  readonly limit: number // of rows from each table
}

export interface TableSearch {
  readonly sql: string
  readonly params: readonly string[]
  readonly columns: readonly string[] // that are searched
  /** Returns a query for all matching rows, which shares its bound values with other queries. */
  readonly rowsWith: (bind: Bind) => string
}

/** Binds a value and returns its placeholder. */
type Bind = (kind: 'text' | 'numeric', value: string) => string

interface TypedColumn {
  readonly name: string
  readonly dataType: string
}

// Longer types match by the words that they begin with, such as numeric(10,2) by "numeric".
const NUMBER =
  /^(smallint|integer|int[248]?|bigint|serial|bigserial|smallserial|numeric|decimal|real|float[48]?|double precision|money)(?!\w)/
const TEXT = /^(text|character varying|varchar|character|char|bpchar|name|citext|"char")(?!\w)/

export function classifyColumn(dataType: string): SearchClass {
  const type = dataType.toLowerCase().trim()
  if (type.endsWith('[]')) return 'other'
  if (NUMBER.test(type)) return 'number'
  if (TEXT.test(type)) return 'text'
  if (type === 'uuid') return 'uuid'
  if (/^(date|time|interval)/.test(type)) return 'datetime'
  if (type === 'boolean' || type === 'bool') return 'boolean'
  if (type === 'json' || type === 'jsonb') return 'json'
  return type === 'bytea' ? 'binary' : 'other'
}

export function isNumericTerm(term: string): boolean {
  return /^\s*[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?\s*$/i.test(term)
}

export function searchableColumns<Column extends TypedColumn>(
  columns: readonly Column[],
  { term, op, classes = DEFAULT_SEARCH_CLASSES }: SearchSpec,
): Column[] {
  const neverNumbers = op === 'equals' && !isNumericTerm(term)
  return columns.filter(({ dataType }) => {
    const type = classifyColumn(dataType)
    return classes.includes(type) && !(neverNumbers && type === 'number')
  })
}

/** Undefined where there is nothing to search. */
export function buildTableSearch(
  schema: string,
  table: string,
  columns: readonly TypedColumn[],
  spec: SearchSpec,
): TableSearch | undefined {
  const searched = searchableColumns(columns, spec)
  if (spec.term === '' || searched.length === 0) return undefined
  const target = POSTGRES_DIALECT.qualify(schema, table)
  const rowsWith = (bind: Bind) => {
    const predicates = searched.map((column) => predicate(column, spec, bind))
    return `SELECT t.* FROM ${target} t WHERE (${predicates.join(' OR ')})`
  }
  const { params, bind } = bindValues()
  return {
    sql: `${rowsWith(bind)} LIMIT ${clampLimit(spec.limit)}`,
    params,
    columns: searched.map(({ name }) => name),
    rowsWith,
  }
}

/** Builds a query that returns the places in the list of those tables that hold a match. */
export function buildHitsSearch(searches: readonly TableSearch[]) {
  const { params, bind } = bindValues()
  const hits = searches.map(({ rowsWith }, place) => {
    return `SELECT ${place} AS place WHERE EXISTS (${rowsWith(bind)})`
  })
  return { sql: hits.join(' UNION ALL '), params }
}

function bindValues(): { params: string[]; bind: Bind } {
  const params: string[] = []
  const placeholders = new Map<string, string>()
  // The server gives each parameter one type, so a number and a text never share one.
  const bind: Bind = (kind, value) => {
    const key = `${kind} ${value}`
    const known = placeholders.get(key) ?? `$${params.push(value)}`
    placeholders.set(key, known)
    return known
  }
  return { params, bind }
}

function predicate(
  { name, dataType }: TypedColumn,
  { term, op, caseSensitive }: SearchTerm,
  bind: Bind,
): string {
  const column = `t.${POSTGRES_DIALECT.quoteIdent(name)}`
  const { textCast, operator } = POSTGRES_DIALECT
  const text = `${textCast(column)} COLLATE "default"` // some collations know no parts of a text
  const like = operator(caseSensitive ? 'LIKE' : 'ILIKE')
  switch (op) {
    case 'contains':
      return `${text} ${like} ${bind('text', `%${escapeLike(term)}%`)}`
    case 'startsWith':
      return `${text} ${like} ${bind('text', `${escapeLike(term)}%`)}`
    case 'regex':
      return `${text} ${operator(caseSensitive ? '~' : '~*')} ${bind('text', term)}`
    case 'equals':
      if (classifyColumn(dataType) === 'number') {
        return `${column}::numeric ${operator('=')} ${bind('numeric', term.trim())}::numeric`
      }
      return caseSensitive
        ? `${text} ${operator('=')} ${bind('text', term)}`
        : `pg_catalog.lower(${text}) ${operator('=')} pg_catalog.lower(${bind('text', term)})`
  }
}

export function clampLimit(limit: number): number {
  if (!Number.isFinite(limit) || limit < 1) return DEFAULT_SEARCH_LIMIT
  return Math.min(MAX_SEARCH_LIMIT, Math.floor(limit))
}

export function escapeLike(term: string): string {
  return term.replace(/[\\%_]/g, '\\$&')
}

/** The smallest first, so that results come early. */
export function orderForSearch<Table extends Pick<SchemaTable, 'rowCountEstimate'>>(
  tables: readonly Table[],
): Table[] {
  const size = ({ rowCountEstimate }: Table) => rowCountEstimate ?? Infinity
  return tables.toSorted((one, other) => (size(one) === size(other) ? 0 : size(one) - size(other)))
}
