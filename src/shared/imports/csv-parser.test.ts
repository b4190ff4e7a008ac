import { expect, test } from 'vitest'
import { CsvParser, type CsvCell } from './csv-parser'

const defaults = { delimiter: ',', quote: '"', nullString: null as string | null }
type Options = Partial<ConstructorParameters<typeof CsvParser>[0]>

test.each<[string, string, CsvCell[][], number[]?, Options?]>([
  [
    'line feeds',
    'a,b\n1,2\n',
    [
      ['a', 'b'],
      ['1', '2'],
    ],
    [1, 2],
  ],
  ['CRLF and CR', 'a\r\nb\rc', [['a'], ['b'], ['c']], [1, 2, 3]],
  ['empty lines', 'a\n\n\n \n', [['a'], [' ']], [1, 4]],
  ['line breaks in quotes', '"x\ny\r",1\nz', [['x\ny\r', '1'], ['z']], [1, 3]],
  [
    'quotes in quotes',
    '"say ""hi""",""""\n"b"c,d"e"',
    [
      ['say "hi"', '"'],
      ['bc', 'd"e"'],
    ],
  ],
  [
    'empty fields',
    'a,\n,\n',
    [
      ['a', ''],
      ['', ''],
    ],
  ],
  ['blanks', ' a , b ', [[' a ', ' b ']]],
  ['no quoting', '"a",b', [['"a"', 'b']], [1], { quote: '' }],
  ['empty is null', 'a,,""\n', [['a', null, '']], [1], { nullString: '' }],
  ['NULL is null', 'NULL,"NULL", NULL', [[null, 'NULL', ' NULL']], [1], { nullString: 'NULL' }],
  [
    'an export',
    `NULL,,"NULL",'=1,''=1,'-1,'a\n\n`,
    [[null, null, 'NULL', '=1', "'=1", "'-1", "'a"]],
    [1],
    { nullString: '', exported: 'guarded', nullWord: true },
  ],
  [
    'a spreadsheet has no quotes around NULL',
    'NULL,',
    [['NULL', null]],
    [1],
    { nullString: '', exported: 'guarded' },
  ],
  [
    'empty lines that are no NULL',
    'NULL\n\na\n\n',
    [[null], ['a']],
    [1, 3],
    { nullString: 'NULL', exported: 'plain' },
  ],
  [
    'an export of one column',
    '\'=1\r\n\r\n""\r\n\r\n',
    [["'=1"], [null], [''], [null]],
    [1, 2, 3, 4],
    { nullString: '', exported: 'plain' },
  ],
])('%s, however the text is cut', (_name, text, rows, lines, options) => {
  for (let size = 1; size <= text.length; size++) {
    const parser = new CsvParser({ ...defaults, ...options })
    const found: CsvCell[][] = []
    const foundLines: number[] = []
    for (let at = 0; at < text.length; at += size) {
      found.push(...parser.push(text.slice(at, at + size)))
      foundLines.push(...parser.rowLines)
    }
    found.push(...parser.end())
    foundLines.push(...parser.rowLines)
    expect(found).toEqual(rows)
    if (lines) expect(foundLines).toEqual(lines)
  }
})

test('options that contradict each other and an open quote are refused', () => {
  const created = (options: Partial<typeof defaults>) => () =>
    new CsvParser({ ...defaults, ...options })
  expect(created({ delimiter: '' })).toThrow('The delimiter must be one character')
  expect(created({ quote: '""' })).toThrow('The quote must be one character or empty')
  expect(created({ quote: ',' })).toThrow('Quote and delimiter must differ')

  const parser = new CsvParser(defaults)
  expect(parser.push('x,"unterminated\n')).toEqual([])
  expect(() => parser.end()).toThrow('The file ends inside a quoted field (unbalanced quote)')
})
