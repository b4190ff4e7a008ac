/*
 * Checks how index names become sidebar rows: grouping, sorting, filtering, system indexes, the
 * search pattern and the time taken by a long list. Most cases go through a helper that filters
 * and then folds the indexes, and prints each row as text, so that a whole list can be compared at
 * once.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import type { OsIndex } from '../../shared/opensearch/records'
import { rollingPrefix } from './index-groups'
import { indexRows, searchPattern, visibleIndices, type IndexChoices } from './index-rows'

/**
 * Each index has 10 documents, so the total of a group is ten times its members.
 */
const indexOf = (index: string): OsIndex => ({
  index,
  health: 'green',
  status: 'open',
  uuid: null,
  primaries: 1,
  replicas: 1,
  docsCount: 10,
  docsDeleted: 0,
  storeBytes: 1,
})
/**
 * Out of order, so that the expected lists also prove the sorting.
 */
const days = ['app-2024.01.02', 'app-2024.01.10', 'app-2024.01.01']
/**
 * Only the app family reaches the three members that a group needs; the two orders indexes stay
 * single rows.
 */
const all = ['users', '.kibana_1', ...days, 'orders-000001', 'orders-000002', '.ds-web-000001']

/**
 * A group prints as name, members and documents, such as "app-* 3 30"; a member is indented by two
 * spaces. Choices not given fall back to grouped, unfiltered and closed.
 */
function list(choices: Partial<IndexChoices>, names = all): string[] {
  const opened = new Set<string>()
  const chosen = { filter: '', showSystem: false, grouped: true, opened, ...choices }
  return indexRows(visibleIndices(names.map(indexOf), chosen), chosen).map((row) => {
    if (row.type === 'group') return `${row.name} ${row.members} ${row.docs}`
    return (row.parentKey === null ? '' : '  ') + row.index.index
  })
}

test('families of three and more are one row until they are opened or searched', () => {
  const others = ['orders-000001', 'orders-000002', 'users']
  const sorted = ['app-2024.01.01', 'app-2024.01.02', 'app-2024.01.10']
  const open = ['app-* 3 30', ...sorted.map((day) => `  ${day}`)]
  expect(list({})).toEqual(['app-* 3 30', ...others])
  expect(list({ opened: new Set(['group:app-*']) })).toEqual([...open, ...others])
  // The blanks and capitals must not matter, and the group opens though its key is not in the
  // opened set.
  expect(list({ filter: ' APP ' })).toEqual(open)
  expect(list({ grouped: false })).toEqual([...sorted, ...others])
})

test("the system's own indexes show on demand, or when a dot is searched for", () => {
  // Eight names make six rows, because the three app indexes fold into one.
  expect(list({ showSystem: true })).toHaveLength(6)
  expect(list({ filter: '.kib' })).toEqual(['.kibana_1'])
  // Without the dot, system indexes are left out before the term is compared.
  expect(list({ filter: 'kib' })).toEqual([])
})

// A bare date has no prefix to name a family by, and a number counts only with six digits.
test.each([
  ['.ds-logs-app-000003', 'logs-app (data stream)'],
  ['app-logs-2024.01.15', 'app-logs-*'],
  ['app_2024-01', 'app_*'],
  ['orders-000012', 'orders-*'],
  ['2024.01.15', undefined],
  ['orders-12', undefined],
])('the family of %s', (index, family) => {
  expect(rollingPrefix(index)).toBe(family)
})

test('offers a search in all that is listed, in the lower case of index names', () => {
  expect(searchPattern(' Logs ', 2)).toBe('*logs*')
  expect(searchPattern('logs', 1)).toBeUndefined()
  expect(searchPattern(' ', 5)).toBeUndefined()
})

test('5,000 indexes are listed and filtered in no time', () => {
  // Adding 10 keeps the last part at two digits, as the date pattern requires.
  const names = Array.from({ length: 5_000 }, (_, n) => `app-${n % 40}-2024.01.${(n % 90) + 10}`)
  const spent = processorTime()
  list({}, names)
  list({ filter: 'app-1' }, names)
  expect(spent()).toBeLessThan(500)
})
