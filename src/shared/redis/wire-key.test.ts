import { expect, test } from 'vitest'
import { decodeKey, displayRedisKey, encodeKey, readEscapedKey } from './wire-key'

test.each([
  ['a text', 'user:1', 'user:1'],
  ['a backslash in a text', 'a\\b', 'a\\b'],
  ['no byte at all', '', ''],
  ['a byte order mark', '\ufeffa', '\ufeffa'],
  ['a text that begins like a binary key', '\0a', '\0\\x00a'],
  ['bytes that are no text', [0xff, 0x0a, 0x5c, 0x22], '\0\\xff\\x0a\\\\"'],
  ['half a character', [0xe2, 0x82], '\0\\xe2\\x82'],
  ['an encoded surrogate', [0xed, 0xa0, 0x80], '\0\\xed\\xa0\\x80'],
])('%s keeps its bytes', (_, key, wire) => {
  const bytes = typeof key === 'string' ? new TextEncoder().encode(key) : Uint8Array.from(key)
  expect(encodeKey(bytes)).toBe(wire)
  const decoded = decodeKey(wire)
  expect(typeof decoded === 'string' ? new TextEncoder().encode(decoded) : decoded).toEqual(bytes)
  expect(displayRedisKey(wire)).toBe(wire.replace('\0', ''))
})

test.each(['\0\\', '\0\\X41', '\0\\x4', '\0\\n'])('%o names no key', (wire) => {
  expect(() => decodeKey(wire)).toThrow('malformed binary key')
})

test.each([
  ['old:\\xff\\xfe:1', [...Buffer.from('old:'), 0xff, 0xfe, ...Buffer.from(':1')]],
  ['é\\\\\\xff', [0xc3, 0xa9, 0x5c, 0xff]],
  ['plain', 'plain'],
  ['\\xf', undefined],
])('%s, typed over the name of a binary key', (typed, key) => {
  const isText = typeof key !== 'object'
  expect(readEscapedKey(typed)).toBe(isText ? key : encodeKey(Uint8Array.from(key)))
})
