import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  clickhouseConfig,
  createClickhouseDatabase,
  runOnClickhouse,
} from '../../../../tests/support/clickhouse'
import { startWorker, type TestWorker } from '../../../../tests/support/worker'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { cellToText } from './cell-to-text'
import { nestedColumns } from './nested-columns'
import { buildCountSql } from './table-page-sql'

let database: string
let worker: TestWorker

beforeAll(async () => {
  worker = await startWorker()
  database = await createClickhouseDatabase()
  await runOnClickhouse(
    database,
    `CREATE TABLE t (list Array(Nullable(String)), numbers Array(UInt64), days Array(Date),
       m Map(UInt8, UInt64), pair Tuple(UInt8, Nullable(String)), named Tuple(a UInt8, b String),
       doc JSON, ratios Array(Float64), bytes String, text String) ENGINE = Memory`,
    `INSERT INTO t VALUES (['it\\'s', NULL], [18446744073709551615], ['2024-01-02'], map(2, 3, 1, 4),
       (1, NULL), (1, 'x'), '{"a":{"b":[1]}}', [nan], unhex('ff'), '["x"]')`,
    `INSERT INTO t VALUES ([], [], [], map(), (2, ''), (2, ''), '{}', [], '', '')`,
  )
  await worker.ask('connect', { config: clickhouseConfig(database) })
})
afterAll(() => worker.stop())

test('a filter on ClickHouse finds the row whose cell it was made from, whatever the cell holds', async () => {
  const { info } = await worker.ask('introspect', {})
  const place = { schema: database, table: 't' }
  const dialect = dialectFor('clickhouse')
  const nested = nestedColumns(info as SchemaInfo, 'clickhouse', place)
  const count = async (column: string, op: '=' | '!=', value: string) => {
    const filters = [{ id: 'f', column, op, value }]
    const { sql, params } = buildCountSql({ ...place, dialect, filters, nestedColumns: nested })
    return (await worker.query(sql, { params })).rows[0]![0]
  }
  const { columns, rows } = await worker.query('SELECT * FROM t ORDER BY text DESC')
  for (const [at, { name }] of columns.entries()) {
    const value = cellToText(rows[0]![at])!
    expect([name, await count(name, '=', value), await count(name, '!=', value)]).toEqual([
      name,
      1,
      1,
    ])
  }
  expect(await count('m', '=', '{2:3,1:4}')).toBe(1)
  expect(await count('list', '=', `['it\\'s',NULL]`)).toBe(1)
})
