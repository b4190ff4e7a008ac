// The server decides which rows match, so the statements are tried on one.

import { expect, test } from 'vitest'
import { withSqlEngine } from '../../../../tests/support/sql-engines'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { cellMatches, rowFilters } from './found-cells'
import {
  buildHitsSearch,
  buildTableSearch,
  classifyColumn,
  type SearchOp,
  type SearchSpec,
} from './search-sql'
import { planSearch } from './use-db-search'

const spec = (fields: Partial<SearchSpec>): SearchSpec => ({
  term: 'red',
  op: 'contains',
  caseSensitive: false,
  limit: 50,
  ...fields,
})

/**
 * Same names and order as in the CREATE TABLE below, because the test looks up cells by their
 * index in this list. The quotes in the names show that identifiers are escaped.
 */
const columns = [
  { name: 'id', dataType: 'integer' },
  { name: 'A "label"', dataType: 'character varying(255)' },
  { name: 'price', dataType: 'numeric(10,2)' },
  { name: 'at', dataType: 'timestamp with time zone' },
  { name: 'data', dataType: 'bytea' },
]

/**
 * Level 2 compares letters and accents but not case, so under this collation the server takes 'Red
 * chair' and 'RED CHAIR' for equal.
 */
const ANY_CASE =
  "CREATE COLLATION any_case (provider = icu, locale = 'und-u-ks-level2', deterministic = false)"

test('rows are found by text and by number', async () => {
  await withSqlEngine('postgres', async (run) => {
    // As e-mail addresses have one: the server itself finds no part of a text under it.
    await run(ANY_CASE)
    // Every row gets the bytes of 'red' in data, yet only row 1 may be found for 'red': a bytea
    // column is not searched.
    await run(`CREATE TABLE "It""ems" (id int, "A ""label""" varchar(255) COLLATE any_case, price numeric(10,2),
      at timestamptz DEFAULT '2026-01-02', data bytea DEFAULT 'red')`)
    // Each row is a trap for some search below: 500 beside 50%, a backslash, 42 once as a number
    // and once as text, and NULL in either column.
    await run(`INSERT INTO "It""ems" VALUES (1, 'Red chair', 42), (2, 'a 50% off', 1.5),
      (3, 'a 500 off', 7), (4, 'a\\b', 8), (5, '42', 9), (6, 'aXb', NULL), (7, NULL, 0)`)
    // Gives the ids of the found rows, or undefined when no statement was built.
    const found = async (op: SearchOp, term: string, caseSensitive = false) => {
      const search = buildTableSearch(
        'public',
        'It"ems',
        columns,
        spec({ op, term, caseSensitive }),
      )
      if (!search) return undefined
      const rows = await run(search.sql, [...search.params])
      // The page marks at least one cell of every row that the server gives.
      const searched = search.columns.map((name) => columns.findIndex((one) => one.name === name))
      for (const row of rows) {
        const isMarked = searched.some((index) =>
          cellMatches(row[index], { op, term, caseSensitive }),
        )
        // Term and row stand on both sides only so that a failure prints them.
        expect([term, row, isMarked]).toEqual([term, row, true])
      }
      return rows.map(([id]) => id)
    }
    expect(await found('contains', 'red')).toEqual([1])
    expect(await found('contains', 'red', true)).toEqual([])
    // As an unescaped wildcard, the percent sign would also let in row 3, 'a 500 off'.
    expect(await found('contains', '50%')).toEqual([2])
    expect(await found('contains', 'a\\b')).toEqual([4])
    // Row 1 matches through its price, whose text is 42.00, and row 5 through its label.
    expect(await found('startsWith', '42')).toEqual([1, 5])
    // Compared as a number, 42.0 equals the price of row 1. The label '42' is a different text, so
    // row 5 stays out.
    expect(await found('equals', ' 42.0 ')).toEqual([1])
    expect(await found('equals', '42')).toEqual([1, 5])
    expect(await found('equals', 'RED CHAIR')).toEqual([1])
    // Matching case has to win over the collation, which by itself would find row 1.
    expect(await found('equals', 'RED CHAIR', true)).toEqual([])
    expect(await found('regex', '^a.b$')).toEqual([4, 6])
    expect(await found('contains', '')).toBeUndefined()

    const searches = ['red', '42', 'nowhere', '7'].map((term) =>
      buildTableSearch('public', 'It"ems', columns, spec({ op: 'equals', term })),
    )
    const { sql, params } = buildHitsSearch(searches.map((search) => search!))
    // Places count from 0: only '42' and '7' equal some cell, and they are the second and fourth
    // search.
    expect((await run(sql, params)).map(([place]) => place)).toEqual([1, 3])
  })
})

test.each([
  ['number', 'bigint', 'double precision', 'numeric(10,2)', 'money'],
  ['text', 'text', 'character(3)', 'citext', '"char"'],
  ['datetime', 'timestamptz', 'interval'],
  ['other', 'text[]', 'int4range', 'tsvector', 'mood'],
])('%s columns', (type, ...dataTypes) => {
  // One type in the wrong class would add a second member to the set. Lengths such as (10,2) must
  // not matter, and an array of text is not text.
  expect(new Set(dataTypes.map(classifyColumn))).toEqual(new Set([type]))
})

test('the smallest tables come first, without views, partitions and system tables', () => {
  const table = { schema: 'public', kind: 'table', rowCountEstimate: 10 }
  const tables = [
    { ...table, name: 'large', rowCountEstimate: 1000 },
    { ...table, name: 'unknown', rowCountEstimate: null },
    { ...table, name: 'Small' },
    { ...table, name: 'view', kind: 'view' },
    { ...table, name: 'part', partitionOf: { schema: 'public', name: 'large' } },
    { ...table, name: 'system', schema: 'pg_catalog' },
    { ...table, name: 'lead', schema: 'crm', rowCountEstimate: 1 },
    { ...table, name: 'unreadable' },
  ]
  // 'unreadable' gets no columns and so must be missing from the plan, although its estimate
  // equals that of 'Small'.
  const schema = SchemaInfo.parse({
    schemas: [],
    tables,
    columns: tables
      .filter(({ name }) => name !== 'unreadable')
      .map(({ schema, name }) => ({
        schema,
        table: name,
        name: 'x',
        dataType: 'text',
        ordinal: 1,
      })),
  })
  const plan = (scope: { schema: string | null; tableFilter: string }) =>
    planSearch(schema, spec({}), scope).map(({ table }) => table)
  // Estimates of 1, 10 and 1000 rows, then the table whose size is not known.
  expect(plan({ schema: null, tableFilter: '' })).toEqual(['lead', 'Small', 'large', 'unknown'])
  // The filter is trimmed and ignores case, so ' LA' finds 'large'.
  expect(plan({ schema: 'public', tableFilter: ' LA' })).toEqual(['large'])
})

test('a row is opened by its whole key, else by a cell that was found', () => {
  const names = ['a', 'b', 'note']
  expect(rowFilters(names, [1, 2, 'x'], ['a', 'b'], ['note'])).toEqual([
    { column: 'a', value: '1' },
    { column: 'b', value: '2' },
  ])
  const byNote = [{ column: 'note', value: '{"x":1}' }]
  // b is NULL, so the key is incomplete and b cannot serve as a found cell either; note is next,
  // as JSON text.
  expect(rowFilters(names, [1, null, { x: 1 }], ['a', 'b'], ['b', 'note'])).toEqual(byNote)
  expect(rowFilters(names, [1, 2, 'x'], [], [])).toEqual([])
})
