// From the text of a JSON or NDJSON file to the cells of a table.

import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { JsonArrayStream } from './json-array-stream'
import { jsonCell, jsonKeys, parseJsonObject, type JsonCellKind } from './json-objects'
import { LineSplitter } from './line-splitter'

test('the objects of an array arrive whole, however the text is cut', () => {
  // Braces, brackets and escaped quotes within strings must not change the depth. The last string
  // ends in an escaped backslash, so the quote after it does close the string.
  const objects = ['{"a":"}\\"]\\\\"}', '{"b":[{"c":1},[]]}', '{}', '{"d":"\\\\"}']
  // The byte order mark counts as blank, and the comma before the closing bracket is accepted.
  const text = `\uFEFF [ ${objects.join(' , ')}, ] \n`
  // Size 1 parts every backslash from the character it escapes, so that state has to survive from
  // one push to the next. The last size passes the text in one piece.
  for (let size = 1; size <= text.length; size++) {
    const stream = new JsonArrayStream()
    const found: string[] = []
    for (let at = 0; at < text.length; at += size) {
      found.push(...stream.push(text.slice(at, at + size)))
    }
    stream.end()
    expect(found).toEqual(objects)
  }
})

test.each([
  ['{"a":1}', 'Expected a JSON array of objects (or NDJSON), found a single object'],
  ['id,name', 'Expected a JSON array of objects'],
  ['[1,2]', 'Every array element must be an object'],
  ['[{}] []', 'Unexpected content after the closing ]'],
  [' \n', 'The file is empty'],
  ['[{}', 'The JSON array is not closed'],
  ['[{"a":', 'The JSON array is not closed'],
])('%j fails: %s', (text, message) => {
  const stream = new JsonArrayStream()
  // The last three texts pass push and fail only in end. An Error is compared by its whole
  // message; a plain string would also match as a part, and the second message begins the first.
  expect(() => {
    stream.push(text)
    stream.end()
  }).toThrow(new Error(message))
})

test('lines arrive whole and without the blank ones', () => {
  const splitter = new LineSplitter()
  // Here a CRLF is cut in two, a lone CR ends a line, and the last line has no break, so only end
  // returns it.
  const chunks = ['{"a"', ':1}\r', '\n \n{"b":2}\r{"c"', ':3}\n', ' {"d":4} ']
  expect(chunks.flatMap((chunk) => splitter.push(chunk))).toEqual(['{"a":1}', '{"b":2}', '{"c":3}'])
  expect(splitter.end()).toEqual(['{"d":4}'])
  expect(splitter.end()).toEqual([])
})

test('a line that arrives in thousands of pieces is not searched anew for each', () => {
  const splitter = new LineSplitter()
  const piece = 'x'.repeat(3_000)
  const spent = processorTime()
  // Only the new piece may be searched for breaks. Searching all 30 million characters gathered so
  // far on each push would add up to about 150 billion.
  for (let count = 0; count < 10_000; count++) splitter.push(piece)
  expect(spent()).toBeLessThan(2_000)
  expect(splitter.push('\n')[0]).toHaveLength(30_000_000)
})

test('cells hold numbers as they are written', () => {
  // As JavaScript numbers, the id would end in 992, 1.5e9999 would be Infinity and -0 would lose
  // its sign. The digits within the string must stay unmarked.
  const text =
    '{"id":9007199254740993,"sum":12345678901234567.89,"far":[1.5e9999,-0,{"1":1.50}],' +
    '"small":0.0000001,"text":"\\"1.50 9007199254740993","whole":1.0,"k":1e3,"ok":true,"no":null}'
  const object = parseJsonObject(text)
  const cells = (kind: JsonCellKind) =>
    Array.from(object.values(), (value) => jsonCell(value, kind))
  const far = '[1.5e9999,-0,{"1":1.50}]'
  // Arrays and objects are written as JSON even for a text column; only a plain string loses its
  // quotes and escapes.
  expect(cells('text')).toEqual([
    ...['9007199254740993', '12345678901234567.89', far, '0.0000001'],
    ...['"1.50 9007199254740993', '1.0', '1e3', 'true', null],
  ])
  expect(cells('json')).toEqual([
    ...['9007199254740993', '12345678901234567.89', far, '0.0000001'],
    ...['"\\"1.50 9007199254740993"', '1.0', '1e3', 'true', null],
  ])
  // 1.0 and 1e3 are rewritten as integers the server accepts. The id is beyond the safe range, so
  // its digits are passed on untouched.
  expect(['whole', 'k', 'id'].map((key) => jsonCell(object.get(key), 'integer'))).toEqual([
    ...['1', '1000', '9007199254740993'],
  ])
  expect(() => parseJsonObject('[1]')).toThrow('Expected a JSON object')
  expect(() => parseJsonObject('{"id":9007199254740993,}')).toThrow(SyntaxError)
})

test('names keep their order, also those that are numbers', () => {
  // JavaScript would list the names as 10, 2024, name. The string holding an escaped "9": looks
  // like such a name and must come back unchanged.
  const document = '{"b":1.50,"10":" \\"9\\":","2":{"x":[{"a":1,"0":2}]}}'
  const object = parseJsonObject(`{"name":"a", "2024" : ${document}, "10":1}`)
  expect(jsonCell(object.get('2024'), 'json')).toBe(document)
  expect(jsonKeys([object, parseJsonObject('{"c":1,"name":1}')])).toEqual([
    ...['name', '2024', '10', 'c'],
  ])
})
