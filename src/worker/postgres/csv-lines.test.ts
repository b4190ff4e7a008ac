/*
 * Checks that CsvLines writes wire bytes as the same text that formatCsvRow makes, and that its
 * pieces hold little spare memory. Each test calls begin, add and take in that order, since begin
 * sets the kinds by which add reads the cells.
 */
import { expect, test } from 'vitest'
import { DEFAULT_CSV_OPTIONS, formatCsvRow } from '../../shared/exports/csv-text'
import { CsvLines } from './csv-lines'
import { WireRow } from './wire-reader'

const TEXT = 25

function wireRow(cells: readonly string[]): WireRow {
  const count = Buffer.alloc(2)
  count.writeUInt16BE(cells.length)
  const written = cells.flatMap((cell) => {
    const length = Buffer.alloc(4)
    length.writeInt32BE(Buffer.byteLength(cell))
    return [length, Buffer.from(cell)]
  })
  const bytes = Buffer.concat([Buffer.alloc(5), count, ...written])
  return new WireRow(bytes.length, bytes)
}

test.each(['empty', 'NULL'] as const)(
  'texts are written as in every other export, with NULL as %s',
  (nullAs) => {
    // Plain cells such as 'x' and 'NULLS' are copied byte by byte. 'NULL' matches the four-byte
    // word check and '=1' fails on its first byte, so both go through csvEscape.
    const cells = ['', 'NULL', 'NULLS', "'=1", '=1', '-1', 'a,b', 'x']
    const options = { ...DEFAULT_CSV_OPTIONS, nullAs }
    const lines = new CsvLines(options)
    lines.begin(cells.map((name) => ({ name, dataTypeID: TEXT }) as never))
    lines.add(wireRow(cells))
    expect(Buffer.concat(lines.take().pieces).toString()).toBe(
      `${formatCsvRow(cells, options)}\r\n`,
    )
  },
)

test('a row with many long cells needs about as much memory as its text', () => {
  const cells = Array.from(
    { length: 1_000 },
    (_, index) => '"'.repeat(50) + 'ä'.repeat(1_000 + index),
  )
  const lines = new CsvLines(DEFAULT_CSV_OPTIONS)
  lines.begin(cells.map((_, index) => ({ name: `c${index}`, dataTypeID: TEXT }) as never))
  lines.add(wireRow(cells))
  const { pieces } = lines.take()
  const text = Buffer.concat(pieces)
  expect(text.toString() === `${formatCsvRow(cells, DEFAULT_CSV_OPTIONS)}\r\n`).toBe(true)
  // Pieces can be views of one buffer, so the set counts each buffer once, at its full size with
  // unused room.
  const buffers = [...new Set(pieces.map(({ buffer }) => buffer))]
  const held = buffers.reduce((sum, { byteLength }) => sum + byteLength, 0)
  expect(held).toBeLessThan(4 * text.length)
})
