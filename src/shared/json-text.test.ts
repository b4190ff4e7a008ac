import { expect, test } from 'vitest'
import { processorTime } from '../../tests/support/processor-time'
import { layOutJson } from './json-text'

const laidOut = (pieces: string[], lines?: number) => [...layOutJson(pieces, lines)].join('\n')

test('a text in pieces is laid out like the whole, wherever it was cut', () => {
  const json = String.raw`{"a\"b\\": [1.50, -2e+10, true], "c": {}, "ü\n": [ ], "d" :"x, {y} \\"}`
  const whole = laidOut([json])
  expect(whole).toContain(String.raw`  "d": "x, {y} \\"`)
  for (let size = 1; size < 9; size++) {
    const pieces = json.match(new RegExp(`.{1,${size}}`, 'g'))!
    expect([laidOut(pieces), laidOut(pieces, 2)]).toEqual([whole, whole])
  }
})

test('a text of ten megabytes within a document is read in one go', () => {
  const long = `"${'x'.repeat(10_000_000)}"`
  const pieces = Array.from({ length: 10_001 }, (_, n) => long.slice(n * 1_000, (n + 1) * 1_000))
  const spent = processorTime()
  expect(laidOut(['[', ...pieces, ']'])).toHaveLength(long.length + 6)
  expect(spent()).toBeLessThan(1_000)
})
