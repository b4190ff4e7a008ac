/*
 * Tests ClickHouse literals against a running server, since only the server can tell whether a
 * written value reads back the same. One worker and one database, set up before the first test,
 * serve the whole file. Queries go through the worker, which exports them to a temporary file; the
 * tests then run that file as SQL, parse it as JSON, or compare single literals from sqlLiteral.
 */
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  clickhouseConfig,
  createClickhouseDatabase,
  runOnClickhouse,
} from '../../../tests/support/clickhouse'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import type { ExportFormat } from './export-job'
import { sqlLiteral } from './sql-insert'
import { dialectFor } from '../engines/sql-dialect'

let database: string
let worker: TestWorker

beforeAll(async () => {
  // The order counts: connect needs the name of the database that was just created, and a worker
  // to ask.
  worker = await startWorker()
  database = await createClickhouseDatabase()
  await worker.ask('connect', { config: clickhouseConfig(database) })
})
afterAll(() => worker.stop())

/**
 * Has the worker write the result to a file and returns its text. The random name keeps exports
 * apart.
 */
async function exported(sql: string, format: ExportFormat): Promise<string> {
  const filePath = join(tmpdir(), `${crypto.randomUUID()}.${format}`)
  try {
    await worker.ask('exportQuery', { sql, filePath, format, targetTable: 'copied' })
    return readFileSync(filePath, 'utf8')
  } finally {
    // force keeps a missing file from raising an error here, which would hide the one that made
    // the export fail.
    rmSync(filePath, { force: true })
  }
}

/**
 * Each key names a column and holds its declared type and the SQL expression for its value.
 * Backslashes are read twice, by JavaScript and by ClickHouse: four of them before xdeadbeef leave
 * one in the stored text, which then looks like bytes but is none. Numbers such as
 * 9007199254740993, which is 2^53 + 1, would be rounded if they ever became a JavaScript number.
 */
const columns = {
  text: ['String', `'it\\'s \\\\ \\n\\t\\0 é \\\\x41'`],
  bytes: ['String', `unhex('00ff27')`],
  hex: ['String', `'\\\\xdeadbeef'`],
  hash: ['FixedString(16)', `MD5('a')`],
  maybe: ['LowCardinality(Nullable(String))', 'NULL'],
  big: ['Int128', '-170141183460469231731687303715884105728'],
  exact: ['Decimal(38, 4)', `'12345678901234567890.5'`],
  ratio: ['Float64', '-inf'],
  moment: [`DateTime64(6, 'UTC')`, `'2024-01-02 03:04:05.678901'`],
  flags: ['Array(Bool)', '[true, false]'],
  texts: ['Array(Nullable(String))', `['it\\'s', '\\xff', NULL, 'a, b']`],
  numbers: ['Array(UInt64)', '[18446744073709551615, 1]'],
  exacts: ['Array(Decimal(38, 2))', `['123456789012345678901.25', '1.50']`],
  wide: ['Array(Array(Int256))', `[['123456789012345678901234567890'], []]`],
  ratios: ['Array(Float64)', '[1.5, nan, -inf, 1e300]'],
  days: ['Array(Date)', `['2024-01-02']`],
  none: ['Map(String, String)', 'map()'],
  ordered: ['Map(UInt8, Array(String))', `map(2, ['b'], 1, [])`],
  counts: ['Map(String, UInt64)', `map('it\\'s', 18446744073709551615)`],
  pair: ['Tuple(UInt8, String)', `(1, 'x')`],
  single: ['Tuple(Array(UInt8))', 'tuple([1])'],
  named: ["Tuple(`b, c` Nullable(UInt64), a Enum8('x, (' = 1))", `(NULL, 'x, (')`],
  deep: ['Array(Tuple(k String, v Map(String, Decimal(9, 1))))', `[('k', map('a', 1.5))]`],
  doc: ['JSON', `'{"b":[1,9007199254740993],"a":{"it\\'s":null,"url":"a/b"}}'`],
  area: ['Polygon', '[[(0, 0), (1.5, 0), (1, 1)]]'],
} as const

test('INSERT statements bring back what the server held, in every kind of column', async () => {
  const declared = Object.entries(columns).map(([name, [type]]) => `${name} ${type}`)
  const values = Object.values(columns).map(([, value]) => value)
  for (const table of ['source', 'copied']) {
    await runOnClickhouse(database, `CREATE TABLE ${table} (${declared.join()}) ENGINE = Memory`)
  }
  // Values go in by position, so they must stand in the same order as the declared columns. Both
  // lists come from the same object, which ensures it.
  await runOnClickhouse(database, `INSERT INTO source SELECT ${values.join()}`)
  // The exported statements name the table copied, so running them fills it from the file alone.
  await worker.query(await exported('SELECT * FROM source', 'sql'))
  // hex makes the comparison one of bytes: the ff in unhex('00ff27') is not valid UTF-8 and might
  // not survive as text on its way here.
  const names = Object.keys(columns).map((name) => `hex(toString(${name}))`)
  const read = (table: string) => runOnClickhouse(database, `SELECT ${names.join()} FROM ${table}`)
  expect(await read('copied')).toEqual(await read('source'))
})

test('JSON files hold documents and maps as such', async () => {
  const sql = `SELECT '{"a":1,"b":[1.5]}'::JSON AS doc, map('x', 1) AS m, [1] AS list`
  // Parsing first makes spacing irrelevant, but a document or map written as a quoted string would
  // still fail.
  expect(JSON.parse(await exported(sql, 'json'))).toEqual([
    { doc: { a: 1, b: [1.5] }, m: { x: 1 }, list: [1] },
  ])
})

test('a hidden value stays a text', () => {
  // The type promises an array and the value is not one, so a quoted text is expected in place of
  // brackets.
  expect(sqlLiteral('•••', { dataTypeName: 'Array(UInt8)' }, dialectFor('clickhouse'))).toBe(
    `'•••'`,
  )
})

test('loaded rows are copied as texts, too, unless the result holds bytes', async () => {
  // Gives the literal of the first cell of a result, so the SQL must return at least one row.
  const column = (sql: string) =>
    worker
      .query(sql)
      .then(({ columns, rows }) => sqlLiteral(rows[0]![0], columns[0]!, dialectFor('clickhouse')))
  expect(await column(`SELECT '\\\\xdeadbeef' AS hash`)).toBe(`'\\\\xdeadbeef'`)
  expect(await column(`SELECT ['\\\\xdeadbeef'] AS hashes`)).toBe(`['\\\\xdeadbeef']`)
  // The same hex digits call for two literals: the text that begins with \x stays a quoted text,
  // alone or in an array, while the four real bytes are written with unhex.
  expect(await column(`SELECT unhex('deadbeef') AS hash`)).toBe(`unhex('deadbeef')`)
})
