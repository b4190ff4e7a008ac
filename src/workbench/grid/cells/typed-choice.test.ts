/*
 * Checks which label typed letters select and what an editor starts with when a character opens
 * it.
 */
import { expect, test } from 'vitest'
import { labelTyped, typedStart } from './typed-choice'

const labels = ['new', 'Open', 'pending', 'paid', 'packing']

// No label begins with "pp", so the repeated letter steps through pending, paid and packing, and
// wraps after the last. "paix" repeats no single letter and finds nothing.
test.each([
  ['o', null, 'Open'],
  ['op', 'Open', 'Open'], // not "pending"
  ['pac', 'paid', 'packing'],
  ['pp', 'pending', 'paid'],
  ['pp', 'packing', 'pending'],
  ['paix', 'paid', undefined],
  ['x', null, undefined],
])('%s after %s chooses %s', (typed, current, label) => {
  expect(labelTyped(labels, typed, current)).toBe(label)
})

test('the character that opens an editor is the first of a date and of a document', () => {
  const start = (kind: Parameters<typeof typedStart>[0], typed: string) =>
    typedStart(kind, typed, labels, ['true', 'false'])
  expect([start('date', '2'), start('enum', 'o')]).toEqual(['2', 'Open'])
  expect([start('bool', 'T'), start('bool', '0')]).toEqual(['true', 'false'])
  expect([start('json', '3'), start('array', '{')]).toEqual(['3', '{'])
  expect([start('bytea', 'a'), start('bool', 'n')]).toEqual([undefined, undefined])
})
