// Which columns of a result can be drawn, and what each row becomes in a chart.

import { jsonText } from '../../../shared/engines/cell-text'
import type { QueryResult } from '../../../shared/results/query-result'

/**
 * One drawn row. The values stand in the order of the y names given to buildSeries.
 */
export interface ChartPoint {
  readonly label: string
  readonly values: readonly (number | null)[] // null for what has no place on a scale
}

type Rows = Pick<QueryResult, 'columns' | 'rows'>

const SAMPLED_ROWS = 50
const MOST_POINTS = 200

/**
 * Judges a column by its cells in the first 50 rows, skipping nulls; a column with nothing but
 * nulls there is left out. Text that turns up later does not change the verdict, and numberOf then
 * draws it as 0.
 */
export function findNumericColumns({ columns, rows }: Rows): string[] {
  const sample = rows.slice(0, SAMPLED_ROWS)
  const numeric = columns.filter((_column, index) => {
    const cells = sample.map((row) => row[index]).filter((cell) => cell != null)
    return cells.length > 0 && cells.every(isNumeric)
  })
  return [...new Set(numeric.map(({ name }) => name))]
}

/** Returns the column for the horizontal axis: the first that is neither a number nor JSON. */
export function defaultLabelColumn({ columns }: Rows, numeric: readonly string[]): string {
  const naming = columns.find(
    ({ name, dataTypeName }) => !numeric.includes(name) && !/^jsonb?$/i.test(dataTypeName),
  )
  // With no such column the first one serves, and a result without columns gives an empty name.
  return (naming ?? columns[0])?.name ?? ''
}

export function buildSeries(
  { columns, rows }: Rows,
  x: string,
  y: readonly string[],
): ChartPoint[] {
  const placeOf = (name: string) => columns.findIndex((column) => column.name === name)
  const places = y.map(placeOf)
  const labelPlace = placeOf(x)
  // One unknown name empties the whole chart, so no row is read at place -1.
  if (places.length === 0 || [labelPlace, ...places].includes(-1)) return []
  return rows.slice(0, MOST_POINTS).map((row) => ({
    label: labelOf(row[labelPlace]),
    values: places.map((place) => numberOf(row[place])),
  }))
}

function isNumeric(cell: unknown): boolean {
  if (typeof cell === 'string') return Number.isFinite(Number(cell))
  return typeof cell === 'number' || typeof cell === 'bigint'
}

/**
 * Null, booleans and dates become 0, and so does text like 'abc'. NaN and the infinities, as
 * numbers or as words such as '-Infinity', become null, which leaves a gap in the drawing.
 */
function numberOf(cell: unknown): number | null {
  if (cell === null || cell === undefined) return 0
  if (typeof cell !== 'number' && typeof cell !== 'string' && typeof cell !== 'bigint') return 0
  const value = Number(cell)
  if (Number.isFinite(value)) return value
  return typeof cell === 'string' && !/^\s*(?:[+-]?infinity|nan)\s*$/i.test(cell) ? 0 : null
}

function labelOf(cell: unknown): string {
  if (cell === null || cell === undefined) return '—'
  if (cell instanceof Date) {
    // toISOString throws on an invalid date, hence the check. The label is the day in UTC, without
    // the time.
    return Number.isNaN(cell.getTime()) ? '—' : cell.toISOString().slice(0, 10)
  }
  return typeof cell === 'object' ? jsonText(cell) : String(cell)
}
