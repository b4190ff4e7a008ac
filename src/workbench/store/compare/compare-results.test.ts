import { expect, test } from 'vitest'
import { processorTime } from '../../../../tests/support/processor-time'
import { canonicalFromNumber, decimalWithin } from './canonical-decimal'
import { cellToken } from './cell-token'
import { natureOf } from './column-pairs'
import { compareResults } from './compare-results'
import { DEFAULT_COMPARE_OPTIONS, type CompareOptions, type CompareSource } from './compare-records'
import { diffToTable } from './diff-to-table'
import { singleTableOf } from './side-from-tab'
import { suggestKeys } from './suggest-keys'

const source = (columns: string, ...rows: unknown[][]): CompareSource => {
  const [names = [], types = []] = [0, 1].map((part) =>
    columns.split(' ').map((column) => column.split(':')[part]),
  )
  return { columns: names as string[], types, rows }
}

const compare = (a: CompareSource, b: CompareSource, options: Partial<CompareOptions> = {}) =>
  compareResults(a, b, { ...DEFAULT_COMPARE_OPTIONS, ...options })

test.each<[type: string, one: unknown, other: unknown, equal: boolean]>([
  ['numeric(12,2)', '1.50', '1.5', true],
  ['text', '1.50', '1.5', false],
  ['float8', 0.1, '0.10', true],
  ['numeric', '1e3', '+1000', true],
  ['numeric', '-0.0', 0, true],
  ['numeric', '12345678901234567891', '12345678901234567892', false],
  ['numeric', 1e30, `1${'0'.repeat(30)}`, true],
  ['float8', Number.NaN, 'NaN', true],
  ['timestamptz', '2024-03-01 10:00:00+02', '2024-03-01T08:00:00.000Z', true],
  ['timestamptz', '1969-12-31 23:59:59.5+00', '1970-01-01 05:29:59.500000+05:30', true],
  ['datetime', '2024-03-01 10:00:00.000000', '2024-03-01 10:00:00', true],
  ['time', '10:00:10.50', '10:00:10.5', true],
  ['time', '10:00:10', '10:00:1', false],
  ['text', '2024-03-01 10:00:00+02', '2024-03-01T08:00:00Z', false],
  ['jsonb', { b: 1, a: [1, 2] }, { a: [1, 2], b: 1 }, true],
  ['jsonb', { a: [1, 2] }, { a: [2, 1] }, false],
  ['jsonb', { n: 1.5, t: 'x' }, '{"t": "x", "n": 1.50}', true],
  ['json', '{"n": 12345678901234567891}', '{"n": 12345678901234567890}', false],
  ['json', '"one"', '"one"', true],
  ['text', null, '', false],
  ['bytea', new Uint8Array([1, 255]), new Uint8Array([1, 255]), true],
])('%s: %o and %o', (type, one, other, equal) => {
  const [a, b] = [one, other].map((value) =>
    cellToken(value, natureOf(type), DEFAULT_COMPARE_OPTIONS),
  )
  expect(a === b).toBe(equal)
})

test('a tolerance includes its bound, and not-a-number is near to nothing', () => {
  expect(decimalWithin('10', '10.05', '0.05')).toBe(true)
  expect(decimalWithin('10', '10.051', '0.05')).toBe(false)
  expect(decimalWithin('NaN', '1', '5')).toBe(false)
  expect(decimalWithin('Infinity', '-Infinity', '5')).toBe(false)
  expect([1e-7, -1.5e-7, 2e-25, 1e21, -0].map(canonicalFromNumber)).toEqual([
    ...['0.0000001', '-0.00000015', `0.${'0'.repeat(24)}2`, `1${'0'.repeat(21)}`, '0'],
  ])
})

test('rows with a key are matched by it, and a key that repeats is never guessed at', async () => {
  const a = source(
    'id:int4 name price:numeric',
    [1, 'Ada', '1.0'],
    [2, 'Bob', '2'],
    [3, 'Eve', '3'],
  )
  const b = source(
    'ID:int4 price:numeric name',
    [1, '1', 'Ada'],
    [2, '2.5', 'bob'],
    [4, '4', 'Kim'],
  )
  const diff = await compare(a, b, { keys: ['id'] })
  expect(diff.columns).toEqual(['id', 'name', 'price'])
  expect(diff.summary).toEqual({ added: 1, removed: 1, changed: 1, unchanged: 1, duplicates: 0 })
  expect(diff.rows.find(({ kind }) => kind === 'changed')?.changed).toEqual([1, 2])
  expect(diff.changedPerColumn).toEqual([0, 1, 1])
  const lenient = await compare(a, b, { keys: ['id'], ignoreCase: true, tolerance: 0.5 })
  expect(lenient.summary.changed).toBe(0)

  const twice = await compare(source('id', [1], [1], [2]), source('id', [1], [2], [2], [3], [3]), {
    keys: ['id'],
  })
  expect(twice.rows.map(({ kind, li, ri }) => [kind, li, ri])).toEqual([
    ['duplicate', 0, 0],
    ['duplicate', 2, 1],
    ['duplicate', -1, 3],
  ])
  const table = diffToTable(diff, { a, b }, new Set(['changed', 'added']))
  expect(table.columns).toEqual(
    'diff,changed_columns,id,name (A),name (B),price (A),price (B)'.split(','),
  )
  expect(table.rows).toEqual([
    ['changed', 'name, price', 2, 'Bob', 'bob', '2', '2.5'],
    ['added', '', 4, null, 'Kim', null, '4'],
  ])
})

test('without a key whole rows are counted, and no separator in a text joins two cells', async () => {
  const diff = await compare(source('v', ['x'], ['x'], ['y']), source('v', ['x'], ['y'], ['y']))
  expect(diff.rows.map(({ kind }) => kind)).toEqual(['unchanged', 'removed', 'unchanged', 'added'])
  const apart = await compare(
    source('a b', ['x\u0001s:y', 'z']),
    source('a b', ['x', 'y\u0001s:z']),
  )
  expect(apart.summary).toMatchObject({ added: 1, removed: 1 })
})

test('columns of one name are paired in their order, and refusals say which column it is', async () => {
  const a = source('id x x gone', [1, 2, 3, 4])
  const b = source('id X x new', [1, 2, 9, 4])
  const diff = await compare(a, b, { keys: ['id'] })
  expect(diff).toMatchObject({
    columns: ['id', 'x', 'x (2)'],
    pairedByPosition: ['x'],
    onlyLeft: ['gone'],
    onlyRight: ['new'],
  })
  expect(diff.rows[0]?.changed).toEqual([2])
  await expect(compare(a, b, { keys: ['id'], ignore: ['ID'] })).rejects.toThrow(
    'Key column "id" is not in both results (or is ignored).',
  )
  await expect(compare(source('a'), source('b'))).rejects.toThrow('no column in common')
})

test('keys are suggested that tell the rows of both sides apart', () => {
  const a = source('name id part', ['x', 1, 1], ['x', 2, 1])
  expect(suggestKeys(a, source('id part name', [1, 1, 'x']), [['ID', 'part']])).toEqual([
    { keys: ['id', 'part'], reason: 'primary key' },
    { keys: ['id'], reason: 'unique column' },
  ])
  const pairs = source('a b', [1, 1], [1, 2], [2, 1])
  expect(suggestKeys(pairs)).toEqual([{ keys: ['a', 'b'], reason: 'unique columns' }])
  expect(suggestKeys(source('id', [null], [1]))).toEqual([])
})

test('columns that repeat only at their end do not hold up the page', () => {
  const names = Array.from({ length: 200 }, (_, column) => `c${column}`)
  const row = (value: number) => names.map(() => value)
  const wide = source(names.join(' '), ...Array.from({ length: 20_000 }, (_, n) => row(n)))
  const spent = processorTime()
  expect(suggestKeys({ ...wide, rows: [...wide.rows.slice(1), row(1)] })).toEqual([])
  const apart = names.map((_, column) => column + 1) // each column repeats another row
  expect(suggestKeys({ ...wide, rows: [...wide.rows.slice(1), apart] })).toEqual([])
  expect(spent()).toBeLessThan(2_000)
})

test.each([
  ['select * from orders', { name: 'orders' }],
  ['select * from "Sa""les" . orders o where a = 1', { schema: 'Sa"les', name: 'orders' }],
  ['select * from orders order by 1 -- from x', { name: 'orders' }],
  ['select * from a join b using (id)', undefined],
  ['select * from a, b', undefined],
])('%s', (sql, table) => expect(singleTableOf(sql)).toEqual(table))
