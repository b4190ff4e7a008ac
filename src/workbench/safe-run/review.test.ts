import { expect, test } from 'vitest'
import { reviewOrder } from './review-order'
import { formatCountdown, rowsLabel, safeRunWarning, statementFirstLine } from './review-words'

test.each([
  [
    1_500,
    20,
    [
      'This touches 1,500 rows, more than your Safe Run threshold of 1,000.',
      'about 20 rows but 1,500 changed',
    ],
  ],
  [1_000, 1_000, []],
  [100, 0, ['about 0 rows but 100 changed']],
  [99, 1, []],
  [5_000, null, ['5,000 rows']],
])('%d rows, %s expected', (affected, estimate, warnings) => {
  const { messages } = safeRunWarning(affected, estimate, 1_000)
  expect(messages).toEqual(warnings.map((words) => expect.stringContaining(words)))
})

test('counts, times and statements are written for the reader', () => {
  expect([300_000, 29_001, 9_000, 725_000, -5].map(formatCountdown)).toEqual([
    ...['5:00', '0:30', '0:09', '12:05', '0:00'],
  ])
  expect([rowsLabel(1), rowsLabel(12_000), rowsLabel(1, false)]).toEqual([
    ...['1 row', '12,000 rows', '1+ row'],
  ])
  expect(statementFirstLine('\n-- why\n  UPDATE t\nSET a = 1')).toBe('UPDATE t')
})

test('a changed column that would be out of sight follows the key', () => {
  const column = (name: string) => ({ width: 100, isKey: name === 'id', isChanged: name === 'c' })
  const order = (roomPx: number) => reviewOrder(['a', 'id', 'b', 'c', 'd'].map(column), roomPx)
  expect(order(400)).toEqual([0, 1, 2, 3, 4])
  expect(order(399)).toEqual([1, 3, 0, 2, 4])
})
