// Two long results are laid side by side while the page stays usable.
import { expect, test } from 'vitest'
import { DEFAULT_COMPARE_OPTIONS } from '../../src/workbench/store/compare/compare-records'
import { compareResults } from '../../src/workbench/store/compare/compare-results'

const columns = ['id', 'name', 'price', 'at', 'note', 'amount', 'town', 'more']
const types = ['int4', 'text', 'numeric', 'timestamptz', 'text', 'int8', 'text', 'text']

/**
 * The note differs in every hundredth row: n = 0, 100, 200 and so on. That makes 2,000 of the
 * 200,000 rows, and 198,000 stay the same. Since `n` is in each row, no two rows are alike, and
 * the count also holds without a key.
 */
function rows(changed: string) {
  return Array.from({ length: 200_000 }, (_, n) => [
    ...[n, `name ${n}`, `${n}.50`, '2026-01-02 03:04:05+00', n % 100 ? 'same' : changed],
    ...[String(n * 7), 'Graz', null],
  ])
}

test.each([
  ['with a key', ['id']],
  ['by whole rows', []],
])('two results of 200,000 rows %s', async (_name, keys) => {
  const [a, b] = ['old', 'new'].map((note) => ({ columns, types, rows: rows(note) }))
  let last = performance.now()
  let longest = 0
  const startedAt = last
  // Measures the work since the last pause, then lets other tasks run. The clock starts again only
  // after the pause, so waiting does not count as work.
  const yieldFn = async () => {
    longest = Math.max(longest, performance.now() - last)
    await new Promise((resolve) => setTimeout(resolve))
    last = performance.now()
  }
  const options = { ...DEFAULT_COMPARE_OPTIONS, keys }
  const { summary } = await compareResults(a!, b!, options, { yieldFn })
  const seconds = (performance.now() - startedAt) / 1000
  console.log(`${seconds.toFixed(2)} s, longest slice ${longest.toFixed(0)} ms`)
  expect(summary.unchanged).toBe(198_000)
  expect(seconds).toBeLessThan(3)
  expect(longest).toBeLessThan(100)
})
