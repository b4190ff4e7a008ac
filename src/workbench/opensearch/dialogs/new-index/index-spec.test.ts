import { expect, test } from 'vitest'
import { EMPTY_SPEC, hiddenParts, indexBody, readIndexSpec } from './index-spec'

const roundTrip = (json: string) => indexBody(readIndexSpec(json)).replace(/\s/g, '')

test('a new index has one shard and one replica', () => {
  expect(indexBody(EMPTY_SPEC)).toBe(`{
  "settings": {
    "number_of_shards": 1,
    "number_of_replicas": 1
  }
}`)
})

test('what the form cannot show comes back as it was written', () => {
  const counts = '"settings":{"number_of_shards":2,"number_of_replicas":0'
  const json =
    `{${counts},"sort.missing":9007199254740993,"index":{"codec":"best_compression"}},` +
    '"mappings":{"properties":{' +
    '"__proto__":{"type":"text","fields":{"keyword":{"type":"keyword"}}},' +
    '"b":{"type":"text","fields":{"keyword":{"type":"keyword","ignore_above":256}}},' +
    '"1":{"type":"nested","properties":{"x":{"type":"long"}}},' +
    '"c":{"type":"scaled_float","scaling_factor":1.0}},"dynamic":false},' +
    '"aliases":{"all":{}},"10":[1e3],"2":{}}'
  expect(roundTrip(json)).toBe(json)

  const { fields } = readIndexSpec(json)
  expect(fields.map(({ type, definition }) => [type, definition !== undefined])).toEqual([
    ['text', false],
    ['text', true],
    ['unknown', true],
    ['scaled_float', true],
  ])
  expect(hiddenParts(readIndexSpec(json))).toEqual([
    '2 advanced setting(s) preserved (edit in JSON tab)',
    '3 field(s) have advanced options (locked in form, edit in JSON tab)',
    '1 mapping section(s) preserved (edit in JSON tab)',
    '2 top-level key(s) preserved: 10, 2',
  ])
})

test.each([
  ['in a group', '{"index":{"number_of_shards":"3","number_of_replicas":2}}', [3, 2]],
  ['with a prefix', '{"index.number_of_shards":4,"number_of_shards":9}', [4, 1]],
  ['not usable', '{"number_of_shards":"many","number_of_replicas":null}', [1, 1]],
])('reads the counts %s and writes them plainly', (_how, settings, [shards, replicas]) => {
  expect(roundTrip(`{"settings":${settings}}`)).toBe(
    `{"settings":{"number_of_shards":${shards},"number_of_replicas":${replicas}}}`,
  )
})

test('refuses a text that describes no index', () => {
  expect(() => readIndexSpec('[]')).toThrow('expected an object')
  expect(() => readIndexSpec('{"a":')).toThrow(SyntaxError)
})
