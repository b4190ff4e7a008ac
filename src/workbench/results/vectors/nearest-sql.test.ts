import { expect, test } from 'vitest'
import { buildNearestSql, isVectorColumn, parseDim, parseTableRef } from './nearest-sql'

test.each<[string, ReturnType<typeof parseTableRef>]>([
  ['Items', { table: 'Items' }],
  [' app . "My "" table.x" ', { schema: 'app', table: 'My " table.x' }],
  ['a.b.c', undefined],
  ['items; drop', undefined],
])('the table typed as %j', (text, table) => expect(parseTableRef(text)).toEqual(table))

test('the query quotes what it is given and keeps the number of rows in bounds', () => {
  const query = {
    anchor: "[1,2]'",
    column: 'Emb',
    distance: 'l2',
    table: { table: 'Items' },
  } as const
  expect(buildNearestSql({ ...query, limit: 5_000 })).toBe(
    [
      `SELECT *, "Emb" <-> '[1,2]'''::vector AS distance`,
      'FROM "Items"',
      `ORDER BY "Emb" <-> '[1,2]'''::vector`,
      'LIMIT 1000;',
    ].join('\n'),
  )
  expect(buildNearestSql({ ...query, limit: NaN })).toContain('LIMIT 10;')
  expect(buildNearestSql({ ...query, anchor: undefined, limit: 1 })).toBe('')
})

test('vectors of the extension, and their dimensions', () => {
  const isVector = (dataTypeName: string) =>
    isVectorColumn({ name: 'v', dataTypeID: 1, dataTypeName })
  expect(['vector', 'halfvec', 'tsvector', 'int2vector', 'oidvector'].filter(isVector)).toEqual([
    'vector',
  ])
  expect(['[1, 2,3]', ' [ ]', '1,2'].map(parseDim)).toEqual([3, 0, undefined])
})
