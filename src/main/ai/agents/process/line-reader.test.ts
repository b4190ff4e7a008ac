/*
 * Feeds chunks to a reader with a tiny limit and compares the lines handed over and the count of
 * those skipped.
 */
import { expect, test } from 'vitest'
import { LineReader } from './line-reader'

const LONGEST = 10

function read(...chunks: (string | Buffer)[]) {
  const lines: string[] = []
  const reader = new LineReader((line) => lines.push(line), LONGEST)
  for (const chunk of chunks) reader.read(Buffer.from(chunk))
  reader.finish()
  return { lines, skipped: reader.skippedLines }
}

test('lines arrive whole, however their bytes do', () => {
  const owl = Buffer.from('🦉')
  // The owl takes four bytes and is cut after two, so decoding chunk by chunk would garble it.
  const { lines } = read('one\r\n\ntw', 'o\n', owl.subarray(0, 2), owl.subarray(2), '\nlast')
  expect(lines).toEqual(['one', 'two', '🦉', 'last'])
})

test('a line that is too long is left out, and the next one is read', () => {
  const [fits, tooLong] = ['0123456789', '0123456789a']
  expect(read(`${fits}\n${tooLong}\nnext\n`)).toEqual({ lines: [fits, 'next'], skipped: 1 })
  // The second chunk brings the line to 20 bytes; the third still belongs to it and is not counted
  // again.
  expect(read(fits, fits, `${fits}\nnext\n`)).toEqual({ lines: ['next'], skipped: 1 })
  expect(read(tooLong)).toEqual({ lines: [], skipped: 1 })
})
