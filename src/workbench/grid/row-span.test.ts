import { expect, test } from 'vitest'
import { rowSpan } from './row-span'

const result = (rows: number) => ({
  columns: [],
  rows: Array.from({ length: rows }, () => []),
  rowCount: rows,
  durationMs: 1,
})

const table = (rows: number, page: number, totalRowCount: number | null, isEstimate = false) =>
  rowSpan({
    kind: 'table',
    queryResult: result(rows),
    page,
    pageSize: 50,
    totalRowCount,
    totalRowCountIsEstimate: isEstimate,
  })
const sql = (rows: number, page: number) =>
  rowSpan({
    kind: 'sql',
    queryResult: result(rows),
    page,
    pageSize: 50,
    totalRowCount: null,
    totalRowCountIsEstimate: false,
  })

// Rows in sight, how many there are, whether there is a next page, and the last one.
test.each([
  ['an empty result', sql(0, 0), [0, 0, 0, false, 0]],
  ['the first page of a result', sql(120, 0), [1, 50, 120, true, 2]],
  ['its last page', sql(120, 2), [101, 120, 120, false, 2]],
  ['a table that is not counted', table(50, 0, null), [1, 50, undefined, true, undefined]],
  ['its last page', table(30, 2, null), [101, 130, undefined, false, undefined]],
  ['a few rows that nobody counted', table(12, 0, null), [1, 12, 12, false, undefined]],
  ['a few where many were estimated', table(3, 0, 200_000, true), [1, 3, 3, false, undefined]],
  ['a counted table', table(50, 1, 100), [51, 100, 100, false, 1]],
  ['an estimate that is too low', table(50, 9, 150, true), [451, 500, 500, true, undefined]],
  ['the true end behind an estimate', table(7, 10, 150, true), [501, 507, 507, false, undefined]],
])('%s', (_, { first, last, total, hasNext, lastPage }, expected) => {
  expect([first, last, total, hasNext, lastPage]).toEqual(expected)
})
