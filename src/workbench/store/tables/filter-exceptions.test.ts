import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { clickhouseConfig, createClickhouseDatabase } from '../../../../tests/support/clickhouse'
import { createMariaDbDatabase, mysqlConfig } from '../../../../tests/support/mariadb'
import { createPostgresDatabase } from '../../../../tests/support/servers'
import {
  fileConfig,
  postgresConfig,
  startWorker,
  type TestWorker,
} from '../../../../tests/support/worker'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { binaryColumns } from './binary-columns'
import { cellToText } from './cell-to-text'
import { filterExceptions } from './filter-exceptions'
import { buildCountSql } from './table-page-sql'

const sqliteFile = join(tmpdir(), `ketrel-filter-${process.pid}.db`)
let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
afterAll(async () => {
  await worker.stop()
  rmSync(sqliteFile, { force: true })
})

interface Engine {
  open(): Promise<ConnectionConfig>
  readonly create: readonly string[] // two rows, which differ in every column
  readonly alsoFound?: readonly (readonly [column: string, value: string])[]
}

const engines: Record<string, Engine> = {
  clickhouse: {
    open: async () => clickhouseConfig(await createClickhouseDatabase()),
    create: [
      `CREATE TABLE t (list Array(Nullable(String)), numbers Array(UInt64), days Array(Date),
         m Map(UInt8, UInt64), pair Tuple(UInt8, Nullable(String)), named Tuple(a UInt8, b String),
         doc JSON, ratios Array(Float64), ratio Nullable(Float64), high Float32, low Float32,
         bytes String, text String) ENGINE = Memory`,
      `INSERT INTO t VALUES (['it\\'s', NULL], [18446744073709551615], ['2024-01-02'], map(2, 3, 1, 4),
         (1, NULL), (1, 'x'), '{"a":{"b":[1]}}', [nan], nan, inf, 0.1, unhex('ff'),
         '["x"]')`,
      `INSERT INTO t VALUES ([], [], [], map(), (2, ''), (2, ''), '{}', [], 1, 1, 1, '', '')`,
    ],
    alsoFound: [
      ['m', '{2:3,1:4}'],
      ['list', `['it\\'s',NULL]`],
    ],
  },
  duckdb: {
    open: async () => ({
      id: 'test',
      name: 'Test',
      engine: 'duckdb',
      host: 'local',
      port: 1,
      user: '',
      database: ':memory:',
      password: '',
      ssl: false,
      readOnly: false,
      duckdb: { files: [] },
    }),
    create: [
      `CREATE TABLE t AS SELECT map {'a"b': 18446744073709551615} AS m, union_value(n := 5) AS u,
         [1, NULL] AS list, {'a b': 'it''s'} AS s, '\\x00\\xFFa'::blob AS bytes,
         interval '1 month 90 seconds' AS during, 0.1::float AS ratio, 'x' AS text`,
      `INSERT INTO t VALUES (map {}, 6, [], {'a b': ''}, '', interval '1 day', 1, '')`,
    ],
    alsoFound: [['m', `{'a"b'=18446744073709551615}`]],
  },
  mysql: {
    open: async () => mysqlConfig(await createMariaDbDatabase()),
    alsoFound: [
      ['bits', '257'],
      ['long_ratio', '16777216'],
      ['at', '0000-00-00'],
    ],
    create: [
      `SET SESSION sql_mode = ''`,
      `CREATE TABLE t (ratio float, long_ratio float, price float(7, 3), bits bit(9), since year,
         day date, at datetime(3), stamp timestamp NULL, text varchar(5))`,
      `INSERT INTO t VALUES (1.1, 16777216, 0.1, 257, 0, '2024-00-00', 0, 0, 'x'),
         (2, 1, 3, 0, 2000, '2024-01-01', '2024-01-01', '2024-01-01', '')`,
      `SET SESSION sql_mode = 'TRADITIONAL'`,
    ],
  },
  sqlite: {
    async open() {
      writeFileSync(sqliteFile, '')
      return fileConfig('sqlite', sqliteFile)
    },
    create: [
      `CREATE TABLE t (zip, hash, n, id, whole, bytes, words, part blob, high real, low double, text text)`,
      `INSERT INTO t VALUES ('01234', '73e90211', 5, 9007199254740993, 5.0, X'35', 'a b', '7', 9e999, -9e999, 'x'),
         ('1234', 'b', '6', 9007199254740992, 6, '5', 'Infinity', 8, 1, 2, '')`,
    ],
  },
  postgres: {
    open: async () => postgresConfig('postgres18', await createPostgresDatabase('postgres18')),
    create: [
      `CREATE TABLE t (doc json, long_doc json, binary_doc jsonb, x xml, spot point, area box,
         shape polygon, ratio float4, days daterange, list text[], text text)`,
      `INSERT INTO t VALUES ('{"a" : [1,  2]}', '{"n" : 9007199254740993}', '{"b": 1.50}', '<a>b</a>',
         '(1,2.5)', '(1,1),(0,0)', '((0,0),(1,1),(1,0))', 1.1, '[2024-01-01,)', '{"a b",NULL}', 'x')`,
      `INSERT INTO t VALUES ('{}', '[]', '{}', 'x', '(2,1)', '(2,2),(1,1)', '((0,0),(1,1),(2,0))',
         1, 'empty', '{}', '')`,
    ],
    alsoFound: [['doc', '{"a":[1,2.0]}']],
  },
}

const schemas: Record<string, string> = { duckdb: 'main', sqlite: 'main', postgres: 'public' }

test.each(Object.entries(engines))(
  'a filter on %s finds the row whose cell it was made from, whatever the cell holds',
  async (engine, { open, create, alsoFound = [] }) => {
    const config = await open()
    await worker.ask('connect', { config })
    for (const sql of create) await worker.query(sql)
    const { info } = await worker.ask('introspect', {})
    const place = { schema: schemas[engine] ?? config.database, table: 't' }
    const table = {
      ...place,
      dialect: dialectFor(engine),
      binaryColumns: binaryColumns(info as SchemaInfo, engine, place),
      filterExceptions: filterExceptions(info as SchemaInfo, engine, place),
    }
    const count = async (column: string, op: '=' | '!=', value: string) => {
      const { sql, params } = buildCountSql({ ...table, filters: [{ id: 'f', column, op, value }] })
      return Number((await worker.query(sql, { params })).rows[0]![0])
    }
    const { columns, rows } = await worker.query('SELECT * FROM t ORDER BY text DESC')
    for (const [at, { name }] of columns.entries()) {
      const value = cellToText(rows[0]![at])!
      const found = [await count(name, '=', value), await count(name, '!=', value)]
      expect({ name, found }).toEqual({ name, found: [1, 1] })
    }
    for (const [column, value] of alsoFound) expect(await count(column, '=', value)).toBe(1)
  },
)
