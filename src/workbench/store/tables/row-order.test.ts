import { expect, test } from 'vitest'
import { withSqlEngine, type SqlEngineName } from '../../../../tests/support/sql-engines'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import type { TableSort } from '../session/workbench-tab'
import { rowOrder } from './row-order'
import { buildDataSql } from './table-page-sql'

const PAGES = 20
const PAGE_SIZE = 50
const byCity: TableSort[] = [{ column: 'city', direction: 'asc' }]

const customers = (numbers: string) =>
  `SELECT n AS id, n % 7 AS city, n % 3 AS shop FROM (${numbers}) AS numbers`
const series = `SELECT generate_series AS n FROM generate_series(1, 20000)`

const kept: [string, SqlEngineName, string[], object, TableSort[]][] = [
  ['a DuckDB table', 'duckdb', [`CREATE TABLE t AS ${customers(series)}`], {}, byCity],
  [
    'a view in DuckDB',
    'duckdb',
    [`CREATE VIEW t AS ${customers(series)} ORDER BY random()`],
    { kind: 'view' },
    byCity,
  ],
  [
    'a ClickHouse table with a sorting key',
    'clickhouse',
    [
      'CREATE TABLE t (id Int64, city Int64, shop Int64) ENGINE = MergeTree ORDER BY (shop % 2, city)',
      `INSERT INTO t ${customers('SELECT number AS n FROM numbers(10000)')}`,
      `INSERT INTO t ${customers('SELECT 10000 + number AS n FROM numbers(10000)')}`,
    ],
    { sortingKey: 'shop % 2, city' },
    byCity,
  ],
  [
    'a ClickHouse table without places',
    'clickhouse',
    [
      'CREATE TABLE t (id Int64, city Int64, shop Int64) ENGINE = Memory',
      `INSERT INTO t ${customers('SELECT number AS n FROM numbers(20000)')}`,
    ],
    {},
    byCity,
  ],
  [
    'a view in PostgreSQL, sorted by what has no order there',
    'postgres',
    [
      `CREATE VIEW t AS SELECT *, '{}'::json AS doc FROM (${customers(series)} ORDER BY random()) s`,
    ],
    { kind: 'view' },
    byCity,
  ],
  [
    'a partitioned table in PostgreSQL',
    'postgres',
    [
      'CREATE TABLE t (id int, city int, shop int) PARTITION BY LIST (shop)',
      ...[0, 1, 2].map((n) => `CREATE TABLE t${n} PARTITION OF t FOR VALUES IN (${n})`),
      `INSERT INTO t ${customers(series)}`,
    ],
    { kind: 'partitioned' },
    byCity,
  ],
  [
    'a view in MariaDB',
    'mysql',
    [`CREATE VIEW t AS ${customers('SELECT seq AS n FROM seq_1_to_5000')}`],
    { kind: 'view' },
    byCity,
  ],
]

test.each(kept)('pages neither repeat nor lose rows: %s', async (_, engine, made, table, sort) => {
  await withSqlEngine(engine, async (run, schema) => {
    for (const sql of made) await run(sql)
    const target = { schema, table: 't' }
    const info = SchemaInfo.parse({
      schemas: [],
      tables: [{ schema, name: 't', kind: 'table', rowCountEstimate: null, ...table }],
      columns: ['id', 'city', 'shop'].map((name, at) => ({
        ...target,
        name,
        dataType: 'int',
        ordinal: at + 1,
      })),
    })
    const ids = new Set<unknown>()
    for (let page = 0; page < PAGES; page++) {
      const { sql, params } = buildDataSql({
        ...target,
        dialect: dialectFor(engine),
        sort,
        filters: [],
        page,
        pageSize: PAGE_SIZE,
        allColumns: ['id', 'city', 'shop'],
        hiddenColumns: new Set(),
        filterExceptions: new Map([['doc', 'json']]),
        ...rowOrder(info, engine, target, sort),
      })
      for (const [id] of await run(sql, params)) ids.add(String(id))
    }
    expect(ids.size).toBe(PAGES * PAGE_SIZE)
  })
})

test('a table with thousands of partitions is in order only if the user sorts it', () => {
  const target = { schema: 'public', table: 'events' }
  const orderOf = (partitions: number, sort: TableSort[] = []) => {
    const partitionOf = { schema: 'public', name: 'events' }
    const parts = Array.from({ length: partitions }, (_, at) => ({ name: `p${at}`, partitionOf }))
    const tables = [{ name: 'events', kind: 'partitioned' }, ...parts]
    const info = SchemaInfo.parse({
      schemas: [],
      tables: tables.map((table) => ({
        schema: 'public',
        kind: 'table',
        rowCountEstimate: null,
        ...table,
      })),
      columns: [
        { ...target, name: 'id', dataType: 'int', ordinal: 1, isPrimaryKey: true, keyPosition: 1 },
      ],
    })
    return rowOrder(info, 'postgres', target, sort)
  }
  expect(orderOf(100)).toMatchObject({ primaryKey: ['id'] })
  expect(orderOf(5_000)).toMatchObject({ primaryKey: [], isLoose: true })
  expect(orderOf(5_000, byCity)).toMatchObject({ primaryKey: ['id'] })
})
