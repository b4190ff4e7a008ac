/*
 * Runs a real SUMMARIZE on a small in-memory DuckDB table and feeds the answer to parseSummarize,
 * so the column names that the parser looks for are checked against DuckDB itself.
 */
import { DuckDBInstance } from '@duckdb/node-api'
import { expect, test } from 'vitest'
import { parseSummarize } from './column-profile'

test('what DuckDB finds in a table becomes one line for each column', async () => {
  const connection = await (await DuckDBInstance.create(':memory:')).connect()
  await connection.run(`CREATE TABLE people AS
    SELECT * FROM (VALUES (1, 'Ann'), (2, NULL), (3, 'Bob'), (4, 'Bob')) t (id, name)`)
  const answer = await connection.runAndReadAll('SUMMARIZE people')
  const columns = answer.columnNames().map((name) => ({ name }))
  const profile = parseSummarize({ columns: columns as never, rows: answer.getRowsJson() })
  connection.closeSync()
  // One NULL among four names gives 25 percent, and Bob counts once among the distinct values.
  expect(profile).toMatchObject([
    { column: 'id', type: 'integer', nullPercent: 0, distinct: 4, min: '1', max: '4' },
    { column: 'name', type: 'varchar', nullPercent: 25, distinct: 2, min: 'Ann', max: 'Bob' },
  ])
  // An answer without a column_name column gives no profile.
  expect(parseSummarize({ columns: [{ name: 'n' }] as never, rows: [[1]] })).toEqual([])
})
