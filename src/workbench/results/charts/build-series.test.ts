/*
 * Checks the path from a query result to a drawing: which columns count as numeric, what point a
 * row becomes, and where the scale puts its values. The cases are mostly edges, such as nulls,
 * NaN, a missing column and ranges near the limit of a double.
 */
import { expect, test } from 'vitest'
import { buildSeries, defaultLabelColumn, findNumericColumns } from './build-series'
import { formatTick, scaleOf } from './chart-scale'

/**
 * Builds a result from a short column text: 'payload:jsonb id' gives payload of type jsonb and id
 * of type text.
 */
const result = (columns: string, ...rows: unknown[][]) => ({
  columns: columns.split(' ').map((column) => {
    const [name = '', dataTypeName = 'text'] = column.split(':')
    return { name, dataTypeID: 0, dataTypeName }
  }),
  rows,
})

test('columns are numeric by what they hold', () => {
  const rows = result(
    'text number words empty flag big',
    [' 7 ', 1, '1,000', null, true, 9n],
    ['0x1F', null, 'abc', null, false, null],
  )
  // ' 7 ' and '0x1F' pass because Number() trims and reads hex, while '1,000' gives NaN.
  expect(findNumericColumns(rows)).toEqual(['text', 'number', 'big'])
  expect(defaultLabelColumn(result('payload:jsonb id'), ['id'])).toBe('payload')
  expect(defaultLabelColumn(result('total day:date'), ['total'])).toBe('day')
})

test('rows become points, and what is no number has no place', () => {
  const rows = result('day total', [new Date('2026-02-03'), '4.5'], [null, Number.NaN], ['x', null])
  expect(buildSeries(rows, 'day', ['total'])).toEqual([
    { label: '2026-02-03', values: [4.5] },
    { label: '—', values: [null] },
    { label: 'x', values: [0] },
  ])
  expect(buildSeries(rows, 'day', ['gone'])).toEqual([])
})

test('the scale always holds zero, and its ticks are short', () => {
  const scale = scaleOf([{ label: '', values: [-5, 10, null] }])
  // 12 is the top of the plot, and 12 + 232 = 244 its bottom.
  expect([scale(10), scale(-5)]).toEqual([12, 244])
  expect([0, 1].map(scaleOf([{ label: '', values: [0] }]).at)).toEqual([0, 1])
  const huge = scaleOf([{ label: '', values: [-1e308, 1e308] }])
  // Zero lies halfway: 12 + 116 = 128.
  expect([huge(0), huge.at(0.5)]).toEqual([128, 0])
  const ticks = { '1.5k': 1500, '2.5M': 2_500_000, '5.0e+15': 5e15, '0.25': 0.25, '0.0030': 0.003 }
  expect(Object.values(ticks).map(formatTick)).toEqual(Object.keys(ticks))
})
