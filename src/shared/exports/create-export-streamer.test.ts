import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { dialectFor } from '../engines/sql-dialect'
import type { ExportFormat } from './export-job'
import type { ColumnMeta, Row } from '../results/query-result'
import { createExportStreamer, type ExportStreamerOptions } from './create-export-streamer'
import { csvEscape, DEFAULT_CSV_OPTIONS } from './csv-text'

const moment = new Date('2024-01-02T03:04:05.678Z')

test('a CSV file has a byte-order mark, a header and quoted fields where they need it', () => {
  const rows = [
    [1, 'a,b'],
    [null, 'say "hi"\n'],
  ]
  expect(written('csv', ['id', '=name'], [rows, [], [[moment, { a: [1n] }]]])).toBe(
    '\uFEFFid,\'=name\r\n1,"a,b"\r\n,"say ""hi""\n"\r\n' +
      '2024-01-02T03:04:05.678Z,"{""a"":[""1""]}"\r\n',
  )
  const csv = { ...DEFAULT_CSV_OPTIONS, header: false, lineEnding: 'lf' } as const
  expect(written('csv', ['id'], [], { csv })).toBe('\uFEFF')
  expect(written('csv', ['id'], [[[1], [2]]], { csv })).toBe('\uFEFF1\n2\n')
})

test('only texts that a spreadsheet would run as a formula get an apostrophe', () => {
  const fields = ['=SUM(A1)', '@x', '-', '-12.5', '+1e5', '-.5', '-1.', -5, Infinity]
  expect(fields.map((field) => csvEscape(field))).toEqual([
    "'=SUM(A1)",
    "'@x",
    "'-",
    '-12.5',
    '+1e5',
    '-.5',
    '-1.',
    '-5',
    'Infinity',
  ])
  expect(csvEscape('=1', { ...DEFAULT_CSV_OPTIONS, formulaGuard: false })).toBe('=1')
  expect(csvEscape('=1+1', { ...DEFAULT_CSV_OPTIONS, quote: "'" })).toBe("'''=1+1'")
  expect(csvEscape(null, { ...DEFAULT_CSV_OPTIONS, nullAs: 'NULL' })).toBe('NULL')
  expect(['', 'NULL'].map((text) => csvEscape(text))).toEqual(['""', '"NULL"'])

  const spent = processorTime()
  csvEscape(`-${'1'.repeat(1_000_000)}x`)
  expect(spent()).toBeLessThan(1_000)
})

test('a JSON file keeps the order of the columns, equal names and numbers that JSON lacks', () => {
  const columns = ['id', 'id', 'id_2', '2024', '__proto__']
  const batches = [[[1, NaN, 2n ** 64n, { at: moment, list: [] }, 'é\n']], [[null]]]
  expect(written('json', columns, batches)).toBe(`[
  {
    "id": 1,
    "id_2": "NaN",
    "id_2_2": "18446744073709551616",
    "2024": {
      "at": "2024-01-02T03:04:05.678Z",
      "list": []
    },
    "__proto__": "é\\n"
  },
  {
    "id": null
  }
]
`)
  expect(written('json', ['id'], [])).toBe('[\n\n]\n')
})

test('a document that came as its text is a document in the file, and a mask is a string', () => {
  const texts = ['"12"', 'null', '[1.10, 1e400, 12345678901234567890]', '•••']
  const rows = [texts.map((text) => [text])]
  const members = written('json', ['d:jsonb'], rows).replace(/\s/g, '')
  expect(members).toBe(
    '[{"d":"12"},{"d":null},{"d":[1.10,1e400,12345678901234567890]},{"d":"•••"}]',
  )
  expect(written('sql', ['d:jsonb'], rows)).toContain(`('"•••"'::jsonb)`)
})

test('INSERT statements follow the dialect, and PostgreSQL without one', () => {
  const rows = [[[true, moment, '\\x0102']]]
  expect(written('sql', ['a"b', 'c', 'd:bytea'], rows)).toBe(
    `INSERT INTO target_table ("a""b", "c", "d") VALUES (TRUE, '2024-01-02T03:04:05.678Z', '\\x0102');\n`,
  )
  const options = { dialect: dialectFor('clickhouse'), targetTable: 'db.t' }
  expect(written('sql', ['a`b', 'c', 'd'], rows, options)).toBe(
    "INSERT INTO db.t (`a\\`b`, `c`, `d`) VALUES (true, '2024-01-02 03:04:05.678', '\\\\x0102');\n",
  )
})

/** A column is given by its name, or by its name and type. */
function written(
  format: ExportFormat,
  names: string[],
  batches: Row[][],
  options?: ExportStreamerOptions,
): string {
  const columns = names.map((column): ColumnMeta => {
    const [name = '', dataTypeName = 'text'] = column.split(':')
    return { name, dataTypeName, dataTypeID: 0 }
  })
  const pieces: string[] = []
  const streamer = createExportStreamer(format, columns, (piece) => pieces.push(piece), options)
  streamer.begin()
  for (const rows of batches) streamer.writeRows(rows)
  streamer.end()
  return pieces.join('')
}
