import { expect, test } from 'vitest'
import { autoFitWidth } from './auto-fit-width'
import { computeColumnWindow, drawnColumns } from './column-window'
import { columnsToFreeze } from './columns-to-freeze'
import { placeColumns, visibleColumns } from './visible-columns'

const columns = Array.from({ length: 500 }, (_, index) => ({
  name: `c${index}`,
  dataTypeID: 25,
  dataTypeName: 'text',
}))
const layout = (hidden: string[], pinned: string[]) =>
  placeColumns(visibleColumns(columns, new Set(hidden)), () => 100, new Set(pinned), 8)

test('of 500 columns those in sight are drawn, at their places, and the pinned ones', () => {
  const placed = layout(['c0'], ['c2', 'c4', 'c499'])
  const drawn = drawnColumns(placed, computeColumnWindow(placed, 20_000, 800))
  const names = drawn.map(({ col }) => col.name)
  expect(names.slice(0, 3)).toEqual(['c2', 'c4', 'c197'])
  expect(names.at(-1)).toBe('c499')
  expect(names.length).toBeLessThan(20)
  expect(drawn[0]?.pinnedAt).toBe(44)
  expect(drawn[1]?.pinnedAt).toBe(144)
  let edge = 44
  for (const { left, gap, width } of drawn) {
    expect(edge + gap).toBe(left)
    edge = left + width
  }
})

test('freezing pins what is not pinned yet, up to a visible column', () => {
  const names = ['a', 'b', 'c', 'd', 'e']
  expect(columnsToFreeze(names, 'd', new Set(['a', 'c']))).toEqual(['b', 'd'])
  expect(columnsToFreeze(names, 'hidden', new Set())).toEqual([])
})

test.each<[string, string, (string | null)[], number]>([
  ['short texts', 'a', ['1', '22'], 60],
  ['the longest first line', 'id', ['x'.repeat(20), `a\n${'x'.repeat(90)}`, null], 184],
  ['a long header', 'a_rather_long_name', ['1'], 192],
  ['a very long text', 'id', ['x'.repeat(5_000)], 480],
])('a column fits %s', (_, header, texts, width) => {
  expect(autoFitWidth(header, texts, (text) => text.length * 8)).toBe(width)
})
