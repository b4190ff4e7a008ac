/*
 * Runs `jsonReader` against a real in-memory DuckDB and reads back through the SQL it returns.
 * Each case writes its content to a file in a temporary folder, then compares columns, rows and
 * whether the format is still detected for each query. One connection and one folder serve all
 * tests, and they are released after the last one.
 */
import { DuckDBInstance } from '@duckdb/node-api'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { fileReader } from '../../shared/data-files/create-view-sql'
import { jsonReader } from './json-reader'

/**
 * The space and the apostrophe in the folder's name make each test fail if a path is not quoted
 * properly in SQL.
 */
const folder = mkdtempSync(join(tmpdir(), "ketrel it's "))
const instance = await DuckDBInstance.create(':memory:')
const connection = await instance.connect()
afterAll(() => {
  connection.closeSync()
  instance.closeSync()
  rmSync(folder, { recursive: true })
})

/**
 * The same file is overwritten for each kind, so calls have to be awaited one after the other.
 */
async function read(kind: 'json' | 'ndjson', content: string) {
  const path = join(folder, `file.${kind}`)
  writeFileSync(path, content)
  const file = { path, view: 'file', kind, reader: fileReader(path, kind), misfits: [] }
  const found = await jsonReader(connection, file)
  const result = await connection.runAndReadAll(`SELECT * FROM ${found}`)
  return {
    detects: !found.includes('auto_detect = false'),
    columns: result.columnNames(),
    rows: result.getRowsJson(),
  }
}

const many = (line: string) => line.repeat(30_000) // more than DuckDB looks at by itself

test('what first occurs late is there, with its digits', async () => {
  const { columns, rows } = await read('ndjson', `${many('{"a":1}\n')}{"a":5.75,"late":"x"}\n`)
  expect([columns, rows.length, rows.at(-1)]).toEqual([['a', 'late'], 30_001, [5.75, 'x']])
  // 18446744073709551615 is 2^64 - 1, more than a JavaScript number holds exactly, hence the
  // comparison with a text.
  const list = await read('json', `[${many('{"a":1},')}{"a":18446744073709551615}]`)
  expect([list.rows.length, list.rows.at(-1)]).toEqual([30_001, ['18446744073709551615']])
})

// In "13-01-24" the 13 can only be a day and in "01-13-2024" only the second number can be, so
// both become 2024-01-13. "01-02-2024" allows either order and stays a text.
test.each<[string, string, string[], unknown[][]]>([
  [
    'a list of documents',
    `[{"it's":1,"n":{"X":[1,2]}},{"at":"2024-01-02T10:11:12Z"}]`,
    ["it's", 'n', 'at'],
    [
      ['1', { X: ['1', '2'] }, null],
      [null, null, expect.stringContaining('2024-01-02')],
    ],
  ],
  [
    'one document',
    '{"a":"0123","b":[{"c":1},{"c":2}]}',
    ['a', 'b'],
    [['0123', [{ c: '1' }, { c: '2' }]]],
  ],
  [
    'dates of two kinds',
    '[{"d":"13-01-24","e":"01-13-2024"},{"d":"14-01-24"}]',
    ['d', 'e'],
    [
      ['2024-01-13', '2024-01-13'],
      ['2024-01-14', null],
    ],
  ],
  ['a date that may be two', '[{"d":"01-02-2024"}]', ['d'], [['01-02-2024']]],
  [
    'dates within lists and documents as texts',
    '[{"logins":["2024-01-02T03:04:05Z","2024-01-03T03:04:05Z"],"o":{"day":"13-01-24"}}]',
    ['logins', 'o'],
    [[['2024-01-02T03:04:05Z', '2024-01-03T03:04:05Z'], { day: '13-01-24' }]],
  ],
])('reads %s', async (_, content, columns, rows) => {
  expect(await read('json', content)).toEqual({ detects: false, columns, rows })
})

test('names that differ in case are told apart only by detection', async () => {
  // `A` and `a` collide, so no explicit list of columns is tried and the detecting reader remains.
  expect(await read('json', '[{"A":1,"a":2,"day":"13-01-24"}]')).toMatchObject({
    detects: true,
    rows: [['1', '2', '13-01-24']],
  })
})
