/*
 * Checks the path from a raw key value to what the user sees: pageItems takes out the elements,
 * buildModel lays them out, and the text helpers word the cells, sizes and footer. The cases
 * centre on the edges: binary and cut cells, wide streams, error replies and a short last line of
 * a dump.
 */
import { expect, test } from 'vitest'
import type { RedisCell, RedisKeyValue, RedisValueType } from '../../../shared/redis/records'
import { cellNote, cellStart, cellText } from './cell-text'
import { hexDump } from './hex-dump'
import { buildModel, pageItems, type TableModel } from './key-model'
import { footerSummary, keySize } from './key-texts'

const modelOf = (type: RedisValueType, value: unknown) => {
  const data: RedisKeyValue = { key: 'k', type, ttlMs: null, value }
  return buildModel(data, pageItems(data), 'k')
}
/**
 * Four bytes, of which the first two are not printable and the third is a quote, so each kind of
 * escaping occurs.
 */
const photo: RedisCell = { $binary: btoa('\xff\x00"a'), $bytes: 4 }

test('bytes and previews are shown, but only plain texts can be changed', () => {
  const hash = modelOf('hash', {
    items: [
      ['name', 'Ada'],
      ['photo', photo],
      [photo, 'x'],
    ],
    total: 1_234,
  }) as TableModel
  // Editing needs both cells to be plain text, so only the first row passes.
  expect(hash.rows.map((row) => hash.editable?.(row))).toEqual([true, false, false])
  // Removal needs just the field name: the binary value in the second row is no obstacle, the
  // binary field in the third is.
  expect(hash.rows.map((row) => hash.removeOp(row)?.kind)).toEqual([
    'hashDel',
    'hashDel',
    undefined,
  ])
  // Three rows are loaded out of a total of 1,234, so the footer names both numbers.
  expect([keySize(hash), footerSummary(hash)]).toEqual(['1,234 fields', '3 of 1,234 fields'])
  expect([cellText(photo), cellStart(photo), cellNote(photo)]).toEqual([
    ...['\\xff\\x00\\"a', '\\xff\\x00\\"a'],
    'binary · 4 B',
  ])

  // 2,097,152 bytes are 2 × 1024 × 1024, hence 2.0 MiB.
  const preview: RedisCell = { $text: 'begin', $bytes: 2_097_152, $truncated: true }
  expect([cellText(preview), cellNote(preview)]).toEqual(['begin… (2.0 MiB)', 'preview of 2.0 MiB'])
})

test('a stream has a column for each of the first 24 field names', () => {
  const fields = Array.from({ length: 30 }, (_, n) => [`f${n}`, String(n)])
  const items = [
    { id: '1700000000000-0', fields },
    {
      id: 'x',
      fields: [
        ['f1', 'a'],
        ['f1', 'b'],
      ],
    },
  ]
  const stream = modelOf('stream', { items, total: 2 }) as TableModel
  expect(stream.columns.map(({ name }) => name).slice(0, 3)).toEqual(['id', 'time', 'f0'])
  // The id and the time come on top of the 24 fields; f24 to f29 get no column.
  expect(stream.columns).toHaveLength(2 + 24)
  // Day and hour are left open because they depend on the time zone.
  expect(stream.rows[0]?.[1]).toMatch(/^2023-11-1\d \d\d:13:20\.000$/)
  // An id that holds no time gives null. The entry has f1 twice and the later value, b, wins; f0
  // and f2 are absent and so null.
  expect(stream.rows[1]?.slice(0, 5)).toEqual(['x', null, null, 'b', null])
  expect(footerSummary(stream)).toBe('2 entries')
})

// An error member counts only in an object: a stored JSON text that contains one is still json. An
// object with sizeBytes is large, although it carries an error as well.
test.each<[RedisValueType, unknown, string]>([
  ['string', '', 'string'],
  ['string', { truncated: true, sizeBytes: 9, error: 'too large' }, 'large'],
  ['json', '{"error": "mine"}', 'json'],
  ['json', { error: 'ERR' }, 'error'],
  ['stream', { error: 'NOPERM' }, 'error'],
  ['none', null, 'empty'],
  ['unknown', null, 'unsupported'],
])('%s %j is shown as %s', (type, value, kind) => {
  expect(modelOf(type, value).kind).toBe(kind)
})

test('the characters of a dump stand below one another', () => {
  // The line break is byte 0a and shows as a dot. The second line has one byte, padded so that its
  // character stands in the same column.
  expect(hexDump(new TextEncoder().encode('0123456789abcde\nf'))).toBe(
    `00000000  3031 3233 3435 3637 3839 6162 6364 650a  0123456789abcde.
00000010  66                                       f`,
  )
})
