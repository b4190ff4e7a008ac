import { expect, test } from 'vitest'
import { fieldNameErrors, indexNameError } from './name-errors'

test.each([
  ['orders-2026.05_a', undefined],
  ['', 'required'],
  ['a'.repeat(256), '255'],
  ['..', 'cannot be'],
  ['-a', 'start with'],
  ['Logs', 'lowercase'],
  ['.kibana', 'only'],
  ['a*', 'only'],
])('the index name "%s"', (name, words) => {
  const error = indexNameError(name)
  if (words === undefined) expect(error).toBeUndefined()
  else expect(error).toContain(words)
})

test('of two fields with one name, the second is refused', () => {
  expect(fieldNameErrors(['a', ' b', 'a', 'A'])).toEqual([
    undefined,
    'no leading/trailing whitespace',
    'duplicate name (also at row 1)',
    undefined,
  ])
})
