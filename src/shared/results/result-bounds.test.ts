import { expect, test } from 'vitest'
import type { Row } from './query-result'
import {
  appendBoundedRows,
  emptyBoundState,
  estimateCellBytes,
  estimateRowBytes,
  nextCursorChunk,
} from './result-bounds'

// Texts count two bytes for each UTF-16 unit, so the emoji, a pair, weighs 4. `[1,2]` is five
// characters of JSON, thus 10; a big integer inside an object makes JSON.stringify throw, which
// gives the flat 64.
test.each<[unknown, number]>([
  [null, 4],
  ['', 0],
  ['😀', 4],
  [false, 8],
  [10n, 24],
  [new Date(0), 24],
  [new Uint8Array(3), 3],
  [[1, 2], 10],
  [{ id: 10n }, 64],
])('%o weighs %s bytes', (cell, bytes) => {
  expect(estimateCellBytes(cell)).toBe(bytes)
})

/**
 * 8 for the row itself, 4 for null, 6 for the text and 8 for the number.
 */
const small: Row = [null, 'abc', 1] // 26 bytes

// What is kept, whether rows were refused, and whether reading stops.
test.each<
  [string, { batch: Row[]; maxRows?: number; maxBytes?: number }, [number, boolean, boolean]]
>([
  ['an empty batch ends the read', { batch: [] }, [0, false, true]],
  ['exactly the row cap is complete', { batch: [small, small], maxRows: 2 }, [2, false, false]],
  ['a row too many', { batch: [small, small, small], maxRows: 2 }, [2, true, true]],
  ['exactly the byte cap fits', { batch: [small, small], maxBytes: 52 }, [2, false, false]],
  ['one byte too many', { batch: [small, small, []], maxBytes: 51 }, [1, true, true]],
  ['a first row above the byte cap', { batch: [small], maxBytes: 25 }, [0, true, true]],
])('%s', (_, { batch, maxRows, maxBytes }, [kept, truncated, stops]) => {
  // With a cap of 51, the second row would reach 52 and is refused. The empty row behind it weighs
  // 8 and would fit, but reading has stopped, so no gap arises.
  const state = emptyBoundState()
  expect(appendBoundedRows(state, batch, maxRows, maxBytes)).toBe(stops)
  expect(state).toMatchObject({ truncated, bytes: kept * 26 })
  expect(state.rows).toHaveLength(kept)
})

test('the next fetch aims at four megabytes', () => {
  const rowOf = (bytes: number): Row => ['x'.repeat((bytes - 8) / 2)]
  expect(estimateRowBytes(rowOf(10_000))).toBe(10_000)
  const chunks = [[], [small], [rowOf(8_390)], [rowOf(10_000)], [rowOf(2 ** 20)], [rowOf(2 ** 23)]]
  // 4,194,304 / 8,390 is 499.9, rounded down to 499; at 8 MB a row the quotient falls to 0 and is
  // raised to 1.
  expect(chunks.map((rows) => nextCursorChunk(rows))).toEqual([100, 500, 499, 419, 4, 1])
})
