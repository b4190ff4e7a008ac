import { expect, test } from 'vitest'
import type { TableSort } from '../store/session/workbench-tab'
import { cycleSqlSort, cycleTableSort } from './sort-keys'

test('a table keeps its columns in the order in which they were chosen', () => {
  const after = (...clicks: string[]) =>
    clicks
      .reduce<TableSort[]>(cycleTableSort, [])
      .map(({ column, direction }) => `${column} ${direction}`)
  expect(after('id', 'name', 'id')).toEqual(['id desc', 'name asc'])
  expect(after('id', 'name', 'id', 'id')).toEqual(['name asc'])
})

test('loaded rows are sorted by one column', () => {
  const after = (...clicks: number[]) => clicks.reduce(cycleSqlSort, null)
  expect(after(2, 5)).toEqual({ index: 5, direction: 'asc' })
  expect(after(2, 5, 5, 5)).toBeNull()
})
