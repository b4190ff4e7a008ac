// Which rows of a table lie nearest to a vector? Writes the query; the user runs it.

import type { ColumnMeta } from '../../../shared/results/query-result'
import { quoteIdent } from '../../../shared/sql/postgres-names'

export const OP_FOR = { cosine: '<=>', l2: '<->', inner: '<#>' } as const
export type Distance = keyof typeof OP_FOR

export interface TableRef {
  readonly schema?: string | undefined
  readonly table: string
}

export interface NearestQuery {
  readonly anchor: string | undefined // the vector, as the server writes it
  readonly column: string | undefined
  readonly distance: Distance
  readonly limit: number
  readonly table: TableRef | undefined
  readonly shown?: string // the columns to select
}

const MOST_ROWS = 1_000
const OTHER_VECTORS = ['tsvector', 'oidvector', 'int2vector'] // PostgreSQL's own, without a distance

export function isVectorColumn({ dataTypeName }: ColumnMeta): boolean {
  const type = dataTypeName.toLowerCase()
  return type.includes('vector') && !OTHER_VECTORS.some((other) => type.includes(other))
}

/** Returns the query; empty while something is missing. */
export function buildNearestSql(query: NearestQuery): string {
  const { anchor, column, distance, limit, table, shown = '*' } = query
  if (!anchor || !column || !table) return ''
  const rows = Math.min(Math.max(Math.trunc(limit) || 10, 1), MOST_ROWS)
  const target = [...(table.schema ? [table.schema] : []), table.table].map(quoteIdent).join('.')
  const literal = `'${anchor.replaceAll("'", "''")}'`
  const measured = `${quoteIdent(column)} ${OP_FOR[distance]} ${literal}::vector`
  return [
    `SELECT ${shown}, ${measured} AS distance`,
    `FROM ${target}`,
    `ORDER BY ${measured}`,
    `LIMIT ${rows};`,
  ].join('\n')
}

const NAME = String.raw`([\p{L}_][\p{L}\p{N}_$]*|"(?:[^"]|"")+")`
const TABLE_REF = new RegExp(String.raw`^\s*${NAME}(?:\s*\.\s*${NAME})?\s*$`, 'u')

/** Reads `table` or `schema.table`, with or without quotes. Capital letters are kept. */
export function parseTableRef(text: string): TableRef | undefined {
  const [, first, second] = TABLE_REF.exec(text) ?? []
  if (first === undefined) return undefined
  if (second === undefined) return { table: bare(first) }
  return { schema: bare(first), table: bare(second) }
}

/** How many numbers a vector has. */
export function parseDim(value: string): number | undefined {
  const inside = /^\s*\[([^\]]*)\]/.exec(value)?.[1]?.trim()
  if (inside === undefined) return undefined
  return inside === '' ? 0 : inside.split(',').length
}

function bare(name: string): string {
  return name.startsWith('"') ? name.slice(1, -1).replaceAll('""', '"') : name
}
