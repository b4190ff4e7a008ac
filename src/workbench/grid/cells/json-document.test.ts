import { expect, test } from 'vitest'
import { minifyJson, prettyJson } from '../../../shared/json-text'
import { matchingPaths } from '../inspection/json-paths'
import { readValue } from '../inspection/shown-value'
import { jsonDeleteAt, jsonSetAt, parseJsonLeaf, readJson, writeJson } from './json-document'

const long = '{"n":9007199254740993,"f":0.12345678901234567890,"e":1.0e+2,"s":"a\\"b,: ]"}'

test('numbers keep their digits, whatever is done to the document', () => {
  const pretty = prettyJson(` ${long} `)!
  expect(pretty.split('\n')[1]).toBe('  "n": 9007199254740993,')
  expect(minifyJson(pretty)).toBe(long)
  const changed = jsonSetAt(readJson(long)!, ['s'], parseJsonLeaf('12345678901234567890'))
  expect(writeJson(changed)).toBe(long.replace('"a\\"b,: ]"', '12345678901234567890'))
})

test('a document of thousands of levels is not taken apart, which would end in an error page', () => {
  const nested = (levels: number) => '['.repeat(levels) + ']'.repeat(levels)
  const value = { typeName: 'jsonb', text: nested(4_000) }
  expect(readValue(value)).toEqual({ document: undefined, formatted: value.text })
  expect(matchingPaths(readJson(nested(400))!, '[0]')?.size).toBe(400)
})

test('parts are set, appended and taken out without touching the rest', () => {
  const document = readJson('{"a":[1,{"b":[]}],"__proto__":2,"a2":{}}')!
  const set = (path: (string | number)[], text: string) =>
    writeJson(jsonSetAt(document, path, parseJsonLeaf(text)))
  expect(set(['a', 1, 'b', 0], 'null')).toBe('{"a":[1,{"b":[null]}],"__proto__":2,"a2":{}}')
  expect(set(['a', 0, 'x'], '')).toBe('{"a":[{"x":""},{"b":[]}],"__proto__":2,"a2":{}}')
  expect(writeJson(jsonDeleteAt(document, ['a', 0]))).toBe('{"a":[{"b":[]}],"__proto__":2,"a2":{}}')
  expect(writeJson(jsonDeleteAt(document, ['__proto__']))).toBe('{"a":[1,{"b":[]}],"a2":{}}')
  expect(writeJson(document)).toBe('{"a":[1,{"b":[]}],"__proto__":2,"a2":{}}')
})

test('members keep their places, also those whose names are numbers', () => {
  const document = readJson('{"name":"a","2024":1,"10":{"b":1,"1":2}}')!
  const changed = jsonSetAt(jsonSetAt(document, ['name'], 'b'), ['10', '0'], null)
  expect(writeJson(changed)).toBe('{"name":"b","2024":1,"10":{"b":1,"1":2,"0":null}}')
  expect(writeJson(jsonDeleteAt(changed, ['10', 'b']))).toBe(
    '{"name":"b","2024":1,"10":{"1":2,"0":null}}',
  )
})

test.each([
  ['42', '42'],
  ['"42"', '"42"'],
  [' true ', 'true'],
  ['[1]', '"[1]"'],
  [' two words', '" two words"'],
  ['  ', '""'],
])('a leaf typed as %j is %s', (typed, value) => {
  expect(writeJson(parseJsonLeaf(typed))).toBe(value)
})

test('another layout changes nothing but the blanks', () => {
  const text = '{"b":1,"2":"\\u00e9, [x] ","1":{},"b":[{},[]]}'
  const pretty =
    '{\n  "b": 1,\n  "2": "\\u00e9, [x] ",\n  "1": {},\n  "b": [\n    {},\n    []\n  ]\n}'
  expect(prettyJson(text)).toBe(pretty)
  expect(minifyJson(pretty)).toBe(text)
  expect(prettyJson('{a}')).toBeUndefined()
})
