import { expect, test } from 'vitest'
import { dialectFor } from '../../shared/engines/sql-dialect'
import { parseClipboardBlock } from './clipboard-block'
import { formatRows, type CopyFormat } from './copy-formats'

const columns = [
  { name: 'id', dataTypeID: 23, dataTypeName: 'int4' },
  { name: 'no|te', dataTypeID: 25, dataTypeName: 'text' },
  { name: '2024', dataTypeID: 3802, dataTypeName: 'jsonb' },
]
const rows = [
  [1, 'a\tb "c"', { n: [1] }],
  [2, null, null],
  [null, ' x|y\r\nz', '"text"'],
]

test.each<[CopyFormat, string]>([
  ['tsv', '1\t"a\tb ""c"""\t"{""n"":[1]}"\n2\tNULL\tNULL\nNULL\t" x|y\r\nz"\t"""text"""'],
  ['csv-header', 'id,no|te,2024\n1,"a\tb ""c""","{""n"":[1]}"\n2,,\n," x|y\r\nz","""text"""'],
  [
    'markdown',
    '| id | no\\|te | 2024 |\n| --- | --- | --- |\n| 1 | a\tb "c" | {"n":[1]} |\n' +
      '| 2 | NULL | NULL |\n| NULL |  x\\|y<br>z | "text" |',
  ],
])('%s', (format, text) => {
  expect(formatRows(format, columns, rows, [0, 1, 2])).toBe(text)
})

test('in CSV an empty text is told from NULL by its quotes', () => {
  expect(formatRows('csv', columns, [[1, '', null]], [0, 1, 2])).toBe('1,"",')
})

test('JSON keeps numbers, documents and the order of the columns', () => {
  const text = formatRows('json', columns, [...rows, [Number.NaN, '1', null]], [1, 0, 2])
  expect(JSON.parse(text)).toEqual([
    { id: 1, 'no|te': 'a\tb "c"', 2024: { n: [1] } },
    { id: 2, 'no|te': null, 2024: null },
    { id: null, 'no|te': ' x|y\r\nz', 2024: 'text' },
    { id: 'NaN', 'no|te': '1', 2024: null },
  ])
  expect(text).toMatch(/^\[\n {2}\{\n {4}"no\|te": .*\n {4}"id": 1,\n {4}"2024": \{\n {6}"n"/)
})

test('JSON of a join keeps both columns of one name', () => {
  const [id, note] = columns
  const text = formatRows('json', [id!, note!, id!], [[1, 'a', 2]], [0, 1, 2])
  expect(JSON.parse(text)).toEqual([{ id: 1, 'no|te': 'a', id_2: 2 }])
})

test('a document that arrived as its text is a document in JSON, with all its digits', () => {
  const struct = { name: 'd', dataTypeID: 0, dataTypeName: 'struct("n" bigint, "t" varchar)' }
  const digits = '9007199254740993'
  expect(formatRows('json', [struct], [[{ n: digits, t: digits }]], [0])).toContain(
    `"d": {\n      "n": ${digits},\n      "t": "${digits}"\n    }`,
  )
  expect(formatRows('json', columns, [[1, '', '{"n": 9007199254740993}']], [2])).toContain(
    '"2024": {\n      "n": 9007199254740993\n    }',
  )
})

test('a copied INSERT is safe to run in the engine that it comes from', () => {
  const hostile = [[5, "\\'); DROP TABLE t; --", null]]
  const table = { schema: 'shop', name: 'My orders' }
  expect(formatRows('sql', columns, hostile, [0, 1])).toBe(
    `INSERT INTO "target_table" ("id", "no|te") VALUES ('5', '\\''); DROP TABLE t; --');`,
  )
  expect(formatRows('sql', columns, hostile, [0, 1], table, dialectFor('mysql'))).toBe(
    "INSERT INTO `shop`.`My orders` (`id`, `no|te`) VALUES ('5', '\\\\''); DROP TABLE t; --');",
  )
})

test.each<[string, (string | null)[][]]>([
  ['a\tb\r\n', [['a', 'b']]],
  ['a\n\n', [['a'], ['']]],
  ['"a\tb"\tsay "hi"', [['a\tb', 'say "hi"']]],
  ['NULL\t"NULL"\t', [[null, 'NULL', '']]],
  ['', [['']]],
  // Written as they are by a spreadsheet that quotes only values with a line break.
  [
    '"Top" left\t1\n"open\t2\nend\t"3" x',
    [
      ['"Top" left', '1'],
      ['"open', '2'],
      ['end', '"3" x'],
    ],
  ],
  ['"b""c\nd" e\tf', [['b"c\nd e', 'f']]],
])('pasting %j', (text, block) => {
  expect(parseClipboardBlock(text)).toEqual(block)
})

test('what was copied is pasted back', () => {
  const texts = [['a\tb', 'line\nbreak', '"quoted"', null, ' x ']]
  const textColumns = texts[0]!.map((_, index) => ({
    ...columns[1]!,
    name: `c${index}`,
  }))
  const copied = formatRows('tsv', textColumns, texts, [0, 1, 2, 3, 4])
  expect(parseClipboardBlock(copied)).toEqual(texts)
})
