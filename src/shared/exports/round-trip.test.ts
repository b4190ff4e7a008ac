// Do exported values come back the same? Rows are written as a driver delivers them, run or imported
// on a real engine, and read again.

import * as duckdb from '@duckdb/node-api'
import Database from 'better-sqlite3'
import mysql from 'mysql2/promise'
import pg from 'pg'
import { afterEach, describe, expect, test } from 'vitest'
import {
  createPostgresDatabase,
  servers,
  type PostgresServer,
} from '../../../tests/support/servers'
import { duckdbConverter } from '../../worker/duckdb/cells'
import { cellConverter } from '../../worker/postgres/cells'
import { dialectFor, type SqlDialect } from '../engines/sql-dialect'
import { translatePlaceholders } from '../engines/translate-placeholders'
import { CsvParser } from '../imports/csv-parser'
import type { CsvExportOptions } from './export-job'
import type { Row } from '../results/query-result'
import { createExportStreamer } from './create-export-streamer'
import { DEFAULT_CSV_OPTIONS } from './csv-text'

interface Engine {
  run(sql: string, params?: unknown[]): Promise<unknown>
  rows(sql: string): Promise<Row[]>
  close(): Promise<void>
}

interface Column {
  name: string
  declared: string // the type in CREATE TABLE
  dataTypeName: string // the type as the driver names it
  cells: unknown[] // null stands for itself; one row for each cell
  notInCsv?: true // a CSV file does not say that a field holds bytes or a list
}

const nastyTexts = [
  `it's "quoted" \\ \\\\ \\n \\x41 \\' ; -- /* $1 ? */ \`x\` %_`,
  'line\nfeed\r\ncarriage\rtab\t\u001a \\r \\r1',
  'many lines\r\n'.repeat(2_000),
  'é 😀 \u00a0 \u2028 =SUM(A1) ,;|',
  '',
  'NULL',
  '=1',
  "'=1",
]
const bytes = ['\\x005cff270a', '\\x', '\\x00ff']

let engine: Engine
afterEach(() => engine.close())

describe.each<PostgresServer>(['postgres15', 'postgres18'])('%s', (server) => {
  const columns: Column[] = [
    { name: 'text "x"', declared: 'text', dataTypeName: 'text', cells: nastyTexts },
    { name: 'bytes', declared: 'bytea', dataTypeName: 'bytea', cells: bytes },
    { name: 'flag', declared: 'boolean', dataTypeName: 'bool', cells: [true, false] },
    { name: 'int', declared: 'int', dataTypeName: 'int4', cells: [-5, 0] },
    {
      name: 'big',
      declared: 'bigint',
      dataTypeName: 'int8',
      cells: ['9223372036854775807', '-9223372036854775808'],
    },
    {
      name: 'float',
      declared: 'float8',
      dataTypeName: 'float8',
      cells: [0.1 + 0.2, 5e-324, NaN, -Infinity],
    },
    { name: 'exact', declared: 'numeric', dataTypeName: 'numeric', cells: ['1.500', 'NaN'] },
    {
      name: 'list',
      declared: 'text[]',
      dataTypeName: 'text[]',
      cells: ['{"a\\\\b","c\\"d",NULL,"it, \'s"}'],
    },
    {
      name: 'moment',
      declared: 'timestamptz',
      dataTypeName: 'timestamptz',
      cells: ['2024-01-02 03:04:05.678901+00', 'infinity'],
    },
    {
      name: 'doc',
      declared: 'jsonb',
      dataTypeName: 'jsonb',
      cells: [
        ...[{ a: [1.5, "it's\n\\"] }, [], 5, true],
        ...[JSON.stringify('a "text"\\'), '"12"', 'null', '[1.10, 12345678901234567890]'],
      ],
    },
    {
      name: 'raw',
      declared: 'json',
      dataTypeName: 'json',
      cells: [{ a: null }, 'null', 0, '1e400', '{"a": 1, "a": 2}'],
    },
  ]
  roundTrips(() => openPostgres(server), dialectFor('postgres'), columns)
})

describe('mariadb', () => {
  roundTrips(openMariadb, dialectFor('mysql'), [
    { name: 'text `x`', declared: 'text', dataTypeName: 'text', cells: [...nastyTexts, 'a\0b'] },
    { name: 'blob', declared: 'blob', dataTypeName: 'blob', cells: bytes, notInCsv: true },
    {
      name: 'binary',
      declared: 'varbinary(9)',
      dataTypeName: 'binary',
      cells: bytes,
      notInCsv: true,
    },
    { name: 'bits', declared: 'bit(9)', dataTypeName: 'bit', cells: ['\\x0105'], notInCsv: true },
    { name: 'double', declared: 'double', dataTypeName: 'double', cells: [0.1 + 0.2, 1e21] },
    { name: 'big', declared: 'bigint', dataTypeName: 'bigint', cells: ['9223372036854775807'] },
    { name: 'exact', declared: 'decimal(9,3)', dataTypeName: 'decimal', cells: ['1.500'] },
    {
      name: 'moment',
      declared: 'datetime(6)',
      dataTypeName: 'datetime',
      cells: ['2024-01-02 03:04:05.678901'],
    },
  ])
})

describe('sqlite', () => {
  roundTrips(openSqlite, dialectFor('sqlite'), [
    { name: 'text "x"', declared: 'text', dataTypeName: 'text', cells: [...nastyTexts, 'a\0b\0'] },
    { name: 'blob', declared: 'blob', dataTypeName: 'bytea', cells: bytes, notInCsv: true },
    { name: 'guid', declared: 'guid', dataTypeName: 'guid', cells: bytes, notInCsv: true },
    {
      name: 'real',
      declared: 'real',
      dataTypeName: 'real',
      cells: [0.1 + 0.2, 1e21, Infinity, -Infinity],
      notInCsv: true, // SQLite keeps the word Infinity as a text
    },
    { name: 'big', declared: 'integer', dataTypeName: 'integer', cells: ['9223372036854775807'] },
  ])
})

describe('duckdb', () => {
  roundTrips(openDuckdb, dialectFor('duckdb'), [
    {
      name: 'text "x"',
      declared: 'varchar',
      dataTypeName: 'varchar',
      cells: [...nastyTexts, 'a\0b'],
    },
    { name: 'blob', declared: 'blob', dataTypeName: 'blob', cells: bytes, notInCsv: true },
    { name: 'flag', declared: 'boolean', dataTypeName: 'boolean', cells: [true, false] },
    {
      name: 'double',
      declared: 'double',
      dataTypeName: 'double',
      cells: [0.1 + 0.2, 'NaN', -21805164866330930000],
    },
    { name: 'huge', declared: 'hugeint', dataTypeName: 'hugeint', cells: ['-' + '9'.repeat(38)] },
    {
      name: 'span',
      declared: 'interval',
      dataTypeName: 'interval',
      cells: ['-1 year 2 days 00:00:00.000005'],
    },
    {
      name: 'texts',
      declared: 'varchar[]',
      dataTypeName: 'varchar[]',
      cells: [[...nastyTexts, null], []],
      notInCsv: true,
    },
    {
      name: 'numbers',
      declared: 'double[2][]',
      dataTypeName: 'double[2][]',
      cells: [[[1.5, 'NaN'], null]],
      notInCsv: true,
    },
    {
      name: 'record',
      declared: 'struct("A, b" blob, c map(integer, varchar[]), d union(n integer, t varchar))[]',
      dataTypeName:
        'struct("a, b" blob, "c" map(integer, varchar[]), "d" union("n" integer, "t" varchar))[]',
      cells: [
        [
          {
            'A, b': '\\x00ff',
            c: [{ key: 1, value: ["it's\n"] }],
            d: { tag: 't', value: 'x' },
          },
        ],
      ],
      notInCsv: true,
    },
  ])
})

function roundTrips(open: () => Promise<Engine>, dialect: SqlDialect, columns: Column[]): void {
  test('INSERT statements', async () => {
    engine = await open()
    const rows = rowsOf(columns)
    await createTable(dialect, columns)
    const sql = exported('sql', columns, rows, { dialect, targetTable: 't' })
    await engine.run(sql.replace(/\r\n?/g, '\n')) // as an editor opens the file
    expect(await readTable(dialect, columns)).toEqual(rows)
  })

  const guarded = { ...DEFAULT_CSV_OPTIONS, header: false }
  const plain: CsvExportOptions = {
    delimiter: ';',
    header: false,
    quote: "'",
    nullAs: 'NULL',
    lineEnding: 'lf',
    formulaGuard: false,
  }
  test.each([
    ['guarded', guarded],
    ['plain', plain],
  ] as const)('CSV, %s', async (writtenAs, csv) => {
    engine = await open()
    const inCsv = columns.filter((column) => !column.notInCsv)
    const rows = rowsOf(inCsv)
    const text = exported('csv', inCsv, rows, { csv }).slice(1) // behind the byte-order mark
    const nullWord = csv.nullAs === 'NULL'
    const parser = new CsvParser({ ...csv, nullString: '', exported: writtenAs, nullWord })
    await createTable(dialect, inCsv)
    const placeholders = inCsv.map((_, index) => `$${index + 1}`).join(', ')
    for (const fields of [...parser.push(text), ...parser.end()]) {
      await engine.run(`INSERT INTO t VALUES (${placeholders})`, fields)
    }
    expect(await readTable(dialect, inCsv)).toEqual(rows)
  })
}

/** Every column's cells below each other, with nulls where a column has fewer. */
function rowsOf(columns: Column[]): Row[] {
  const height = Math.max(...columns.map((column) => column.cells.length)) + 1
  return Array.from({ length: height }, (_, row) =>
    columns.map((column) => column.cells[row] ?? null),
  )
}

function exported(
  format: 'csv' | 'sql',
  columns: Column[],
  rows: Row[],
  options: Parameters<typeof createExportStreamer>[3],
): string {
  let text = ''
  const metas = columns.map(({ name, dataTypeName }) => ({ name, dataTypeName, dataTypeID: 0 }))
  const streamer = createExportStreamer(format, metas, (piece) => (text += piece), options)
  streamer.begin()
  for (const row of rows) streamer.writeRows([row])
  streamer.end()
  return text
}

async function createTable(dialect: SqlDialect, columns: Column[]): Promise<void> {
  const declared = columns.map((column) => `${dialect.quoteIdent(column.name)} ${column.declared}`)
  await engine.run(`CREATE TABLE t (${declared.join(', ')})`)
}

function readTable(dialect: SqlDialect, columns: Column[]): Promise<Row[]> {
  const names = columns.map((column) => dialect.quoteIdent(column.name))
  return engine.rows(`SELECT ${names.join(', ')} FROM t`)
}

async function openPostgres(server: PostgresServer): Promise<Engine> {
  const client = new pg.Client({
    ...servers[server],
    database: await createPostgresDatabase(server),
    options: '-c timezone=UTC',
    types: {
      getTypeParser: (oid: number) => cellConverter(oid) ?? String,
    } as pg.CustomTypesConfig,
  })
  await client.connect()
  return {
    run: (sql, params) => client.query(sql, params),
    rows: async (sql) => (await client.query({ text: sql, rowMode: 'array' })).rows,
    close: () => client.end(),
  }
}

async function openMariadb(): Promise<Engine> {
  const database = `test_${crypto.randomUUID().replaceAll('-', '')}`
  const connection = await mysql.createConnection({
    ...servers.mariadb,
    multipleStatements: true,
    dateStrings: true,
    supportBigNumbers: true,
    bigNumberStrings: true,
    rowsAsArray: true,
  })
  await connection.query(`CREATE DATABASE ${database}; USE ${database}`)
  return {
    run(sql, params) {
      if (!params) return connection.query(sql)
      const translated = translatePlaceholders(sql, params, { backslashEscapes: true })
      return connection.execute(translated.sql, translated.params as string[])
    },
    async rows(sql) {
      const [rows] = await connection.query<mysql.RowDataPacket[][]>(sql)
      return rows.map((row) => row.map(hexOfBytes))
    },
    async close() {
      await connection.query(`DROP DATABASE ${database}`)
      await connection.end()
    },
  }
}

async function openSqlite(): Promise<Engine> {
  const database = new Database(':memory:')
  return {
    async run(sql, params) {
      if (!params) return database.exec(sql)
      const translated = translatePlaceholders(sql, params)
      return database.prepare(translated.sql).run(translated.params)
    },
    async rows(sql) {
      const rows = database.prepare(sql).raw().safeIntegers().all() as Row[]
      return rows.map((row) =>
        row.map((cell) => (typeof cell === 'bigint' ? String(cell) : hexOfBytes(cell))),
      )
    },
    async close() {
      database.close()
    },
  }
}

async function openDuckdb(): Promise<Engine> {
  const instance = await duckdb.DuckDBInstance.create(':memory:')
  const connection = await instance.connect()
  return {
    run: (sql, params) => connection.run(sql, params as string[]),
    async rows(sql) {
      const reader = await connection.runAndReadAll(sql)
      return reader.convertRows(duckdbConverter(duckdb, 'UTC'))
    },
    async close() {
      connection.closeSync()
      instance.closeSync()
    },
  }
}

function hexOfBytes(cell: unknown): unknown {
  return Buffer.isBuffer(cell) ? `\\x${cell.toString('hex')}` : cell
}
