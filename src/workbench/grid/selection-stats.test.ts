/*
 * Checks the figures for a block of selected cells and the strings that present them. One set of
 * column stats, computed from a small grid of texts, is shared by the first two tests, which
 * format it whole or in slices; the last computes its own.
 */
import { expect, test } from 'vitest'
import { computeColumnStats, formatStatLine, summarizeSelection } from './selection-stats'

const texts: (string | null | undefined)[][] = [
  ['1', 'b', '2026-05-04', '0.5'],
  ['2', null, '2026-05-03', 'n/a'],
  [null, undefined, null, ''],
]
const columns = [
  { col: 0, name: 'amount', typeName: 'Nullable(UInt64)' },
  { col: 1, name: 'note', typeName: 'text' },
  { col: 2, name: 'day', typeName: 'date' },
  { col: 3, name: 'rate', typeName: 'decimal(5,2) unsigned' },
]
const stats = computeColumnStats(columns, 0, 2, (row, col) => texts[row]?.[col])

test('each column has the figures of its type', () => {
  // In the rate column, 'n/a' and '' count as cells but give no number, so the average is 0.5 / 1,
  // not 0.5 / 3.
  expect(stats.map(formatStatLine)).toEqual([
    'count 2 · null 1 · sum 3 · avg 1.5 · min 1 · max 2',
    'count 1 · null 1',
    'count 2 · null 1 · min 2026-05-03 · max 2026-05-04',
    'count 3 · sum 0.5 · avg 0.5 · min 0.5 · max 0.5',
  ])
})

test('the summary is about the first column with a sum', () => {
  expect(summarizeSelection(stats.slice(0, 1), 3, 3)).toBe('count 2 · sum 3 · avg 1.5')
  expect(summarizeSelection(stats.slice(1), 9, 3)).toBe('rate: count 3 · sum 0.5 · avg 0.5')
  // Neither text nor dates have a sum, so the number of cells is told instead.
  expect(summarizeSelection(stats.slice(1, 3), 2_000, 1_000)).toBe('2,000 cells (1,000 × 2)')
  expect(summarizeSelection(stats.slice(1), 9, 3, '52')).toBe('rate: 3 of 52 · sum 0.5 · avg 0.5')
  expect(summarizeSelection(stats.slice(1, 3), 6, 3, '52')).toBe('6 cells (3 of 52 × 2)')
})

test('figures that lost digits say so', () => {
  // The first id is 2^53 + 1, which a double cannot hold; the average, about half of it, stays
  // exact enough to go unmarked.
  const ids = ['9007199254740993', '1']
  const [stat] = computeColumnStats(columns.slice(0, 1), 0, 1, (row) => ids[row])
  expect(formatStatLine(stat!)).toMatch(/sum ≈ 9,\S+ · avg 4,\S+ · min 1 · max ≈ 9,/)
})
