import { expect, test } from 'vitest'
import type { SavedQuery } from '../../../shared/settings/saved-query'
import { createEmptyTab, createTableTab } from '../../store/session/workbench-tab'
import { rowsInView, savedSections } from './saved-sections'
import { suggestedName } from './suggested-name'

const common = { createdAt: 0, updatedAt: 0, pageSize: 50 }
const sql = (name: string, more: Partial<SavedQuery> = {}): SavedQuery => ({
  kind: 'sql',
  id: name,
  name,
  sql: `select '${name}'`,
  ...common,
  ...(more as object),
})
const invoices: SavedQuery = {
  kind: 'table',
  id: 'i',
  name: 'Late',
  tableSchema: 'sales',
  tableName: 'invoices',
  filters: [],
  sort: [],
  hidden: [],
  sticky: [],
  ...common,
}

test('a favourite is listed once, and a search keeps only the sections that have something', () => {
  const queries = [
    sql('Totals', { folder: 'Reports', favorite: true }),
    sql('Old', { folder: 'Reports' }),
    sql('By day', { folder: 'Archive' }),
    invoices,
  ]
  const shown = (search: string) =>
    savedSections(queries, search).map(
      ({ label, queries: listed }) => `${label}: ${listed.map(({ name }) => name).join()}`,
    )
  expect(shown(' ')).toEqual([
    'Favourites: Totals',
    'Archive: By day',
    'Reports: Old',
    'Ungrouped: Late',
  ])
  expect(shown('sales.inv')).toEqual(['Ungrouped: Late'])
  expect(shown("'old'")).toEqual(['Reports: Old'])
})

test('only the rows in view are drawn, under their heads', () => {
  const sections = ['a', 'b', 'c'].map((key) => {
    const queries = [1, 2, 3].map((n) => sql(`${key}${n}`))
    return { key, label: key, queries }
  })
  const drawn = (start: number, end: number, closed = '') =>
    rowsInView(sections, new Set(closed), { start, end })
      .flatMap(({ section, showsHead, shown }) => [
        ...(showsHead ? [section.label] : []),
        ...shown.map(({ name }) => name),
      ])
      .join(' ')
  expect(drawn(0, 12)).toBe('a a1 a2 a3 b b1 b2 b3 c c1 c2 c3')
  expect(drawn(2, 6)).toBe('a2 a3 b b1')
  expect(drawn(3, 7, 'b')).toBe('a3 b c c1')
})

test('the suggested name tells how a table is shown', () => {
  const orders = createTableTab(50, 'public', 'orders')
  const filter = { id: '1', column: 'id', op: '=' as const, value: '1' }
  const filtered = { filters: [filter, filter], tableSort: [{ column: 'id', direction: 'asc' }] }
  expect(suggestedName({ ...orders, ...(filtered as object) })).toBe('orders (2f · sorted)')
  const sales = { ...createTableTab(50, 'sales', 'invoices'), hiddenColumns: new Set(['id']) }
  expect(suggestedName(sales)).toBe('sales.invoices (cols)')
  expect(suggestedName(createEmptyTab(50, 'query-3.sql'))).toBe('query-3.sql')
})
