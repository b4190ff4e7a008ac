/*
 * Runs displayValue over pairs of values and field types.
 */
import { expect, test } from 'vitest'
import { displayValue } from './display-value'

// Only a geo_point swaps a bare pair. The object under c sits at depth 3, past DEEPEST_SHOWN, so
// it shrinks to {…}.
test.each([
  [null, null, null],
  [[13.4, 52.5], 'geo_point', '52.5, 13.4'],
  [[13.4, 52.5], null, '13.4, 52.5'],
  [{ lat: 52.5, lon: 13.4 }, null, '52.5, 13.4'],
  [{ type: 'Point', coordinates: [13.4, 52.5] }, 'geo_point', '52.5, 13.4'],
  [[], null, ''],
  [[1, null, 'a'], null, '1, null, a'],
  [{ a: { b: { c: { d: 1 } } }, e: ['x', {}] }, null, '{a: {b: {c: {…}}}, e: ["x", {}]}'],
])('%j as %s reads %s', (value, type, text) => {
  expect(displayValue(value, type)).toBe(text)
})
