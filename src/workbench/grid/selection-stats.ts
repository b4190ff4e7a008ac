// Figures about the selected cells, taken from the texts that the grid shows: they need no query, and
// agree with what is masked or staged.

import type { ColumnStat } from '../store/use-workbench'
import { isNumericTypeName, isTemporalTypeName } from '../base/column-type-class'

export interface StatColumn {
  readonly col: number
  readonly name: string
  readonly typeName: string
}

/** `textAt` returns null for NULL, and undefined for a cell without any value. */
export function computeColumnStats(
  columns: readonly StatColumn[],
  firstRow: number,
  lastRow: number,
  textAt: (row: number, col: number) => string | null | undefined,
): ColumnStat[] {
  return columns.map(({ col, name, typeName }) => {
    const numeric = isNumericTypeName(typeName)
    const temporal = isTemporalTypeName(typeName)
    let [cells, nulls, numericCount, sum] = [0, 0, 0, 0]
    let min: number | string | undefined
    let max: number | string | undefined
    for (let row = firstRow; row <= lastRow; row++) {
      const text = textAt(row, col)
      if (text === undefined) continue
      cells++
      if (text === null) {
        nulls++
        continue
      }
      const value = numeric ? readNumber(text) : temporal ? text : undefined
      if (value === undefined) continue
      if (typeof value === 'number') {
        numericCount++
        sum += value
      }
      if (min === undefined || value < min) min = value
      if (max === undefined || value > max) max = value
    }
    return {
      col,
      name,
      cells,
      count: cells - nulls,
      nulls,
      numeric,
      numericCount,
      ...(numericCount > 0 && { sum, avg: sum / numericCount }),
      ...(min !== undefined && { min }),
      ...(max !== undefined && { max }),
    }
  })
}

/**
 * The figures of the first column that has a sum, else how many cells there are. `ofRows` is how many rows there are, if the
 * selected ones are only all of a page.
 */
export function summarizeSelection(
  stats: readonly ColumnStat[],
  cells: number,
  rows: number,
  ofRows?: string,
): string {
  const part = ofRows === undefined ? undefined : `${grouped(rows)} of ${ofRows}`
  const summed = stats.find(({ sum }) => sum !== undefined)
  if (summed?.sum === undefined || summed.avg === undefined) {
    return `${grouped(cells)} cells (${part ?? grouped(rows)} × ${grouped(stats.length)})`
  }
  const name = stats.length > 1 ? `${summed.name}: ` : ''
  const figures = `sum ${formatStatNumber(summed.sum)} · avg ${formatStatNumber(summed.avg)}`
  return `${name}${part ?? `count ${grouped(summed.count)}`} · ${figures}`
}

export function formatStatLine({ count, nulls, sum, avg, min, max }: ColumnStat): string {
  const parts = [`count ${grouped(count)}`]
  if (nulls > 0) parts.push(`null ${grouped(nulls)}`)
  for (const [label, value] of Object.entries({ sum, avg, min, max })) {
    if (value !== undefined) parts.push(`${label} ${formatBound(value)}`)
  }
  return parts.join(' · ')
}

export function formatBound(value: number | string): string {
  return typeof value === 'number' ? formatStatNumber(value) : value
}

/** From 2^53 on, a number no longer holds every digit. */
export function formatStatNumber(value: number): string {
  if (!Number.isFinite(value)) return String(value)
  return `${Math.abs(value) > Number.MAX_SAFE_INTEGER ? '≈ ' : ''}${figures.format(value)}`
}

function grouped(count: number): string {
  return figures.format(count)
}

function readNumber(text: string): number | undefined {
  const value = DECIMAL.test(text) ? Number(text) : NaN
  return Number.isFinite(value) ? value : undefined
}

const DECIMAL = /^\s*[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?\s*$/i
const figures = new Intl.NumberFormat('en-US', {
  maximumFractionDigits: 4,
  signDisplay: 'negative',
})
