/*
 * Checks the fast comparison against the browser's collator on 3,000 generated names, and against
 * one short order written out by hand.
 */
import { expect, test } from 'vitest'
import { naturalCompare } from './natural-compare'

test('gives the order of the browser’s own comparison', () => {
  const slow = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare
  const letters = ' !"#$%&\'()*+,-./001299:;<=>?@AaBbZz[\\]^_`{|}~éß'
  let seed = 1
  // The fixed seed gives the same names in each run; the products stay below 2^53 and are
  // therefore exact.
  const next = (end: number) => (seed = (seed * 48_271) % 2_147_483_647) % end
  const names = Array.from({ length: 3_000 }, () =>
    Array.from({ length: next(7) }, () => letters[next(letters.length)]).join(''),
  )
  const sorted = names.toSorted(naturalCompare)
  expect(sorted).toEqual(names.toSorted((a, b) => slow(a, b) || (a < b ? -1 : a > b ? 1 : 0)))
  expect(['b10', 'B2', 'b02', 'a'].toSorted(naturalCompare)).toEqual(['a', 'B2', 'b02', 'b10'])
})
