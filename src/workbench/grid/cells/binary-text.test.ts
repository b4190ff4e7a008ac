/*
 * Checks how bytes are turned into hexadecimal, base64 and stored texts and back, which inputs are
 * refused, and where editing ends.
 */
import { expect, test } from 'vitest'
import {
  base64ToBytes,
  bytesToBase64,
  byteaEditable,
  byteaToBytes,
  bytesToByteaText,
  formatByteSize,
  formatHexView,
  parseHexInput,
} from './binary-text'

test('bytes are read in the forms in which people paste them', () => {
  const bytes = Uint8Array.of(0xde, 0xad, 0xbe, 0xef)
  for (const typed of ['\\xDE AD be ef', '0xdeadbeef', 'dead\nbeef']) {
    expect(parseHexInput(typed)).toEqual(bytes)
  }
  expect(base64ToBytes('3q2+\n7w==')).toEqual(bytes)
  expect(bytesToBase64(bytes)).toBe('3q2+7w==')
  expect(bytesToByteaText(bytes)).toBe('\\xdeadbeef')
  expect(byteaToBytes('\\xDEADBEEF')).toEqual(bytes)
  // Seventeen bytes fill one line of sixteen pairs and start a second, with no blank at a line's
  // end.
  expect(formatHexView(new Uint8Array(17))).toBe(`${'00 '.repeat(15)}00\n00`)
  // Refused here are an odd digit, letters beyond f and seven base64 characters, which are no
  // multiple of four.
  const unreadable = [parseHexInput('0x0'), parseHexInput('gg'), base64ToBytes('3q2+7w=')]
  expect([...unreadable, byteaToBytes('\\Xff'), byteaToBytes('ff')]).toEqual(
    Array(5).fill(undefined),
  )
})

test('long values, and those in another form, are not edited', () => {
  // 4096 bytes are the last editable size. A text without the \x form has no size and counts as
  // too long.
  const editable = [null, `\\x${'00'.repeat(4096)}`, `\\x${'00'.repeat(4097)}`, 'abc']
  expect(editable.map(byteaEditable)).toEqual([true, true, false, false])
  expect([0, 1, 1023, 1536, 4096, 1024 ** 2].map(formatByteSize)).toEqual([
    ...['0 bytes', '1 byte', '1023 bytes', '1.5 KB', '4.0 KB', '1.0 MB'],
  ])
})
