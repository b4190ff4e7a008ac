import { expect, test } from 'vitest'
import { compareVersions } from './compare-versions'

test.each([
  ['1.10.0', '1.9.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.3', '1.2.3-rc.1', 1],
  ['1.2.3-alpha', '1.2.3-beta', -1],
  ['1.2.3-beta.9', '1.2.3-beta.10', -1],
  ['1.2.3-beta', '1.2.3-beta.1', -1],
])('%s and %s', (first, second, order) => {
  expect(compareVersions(first, second)).toBe(order)
  expect(compareVersions(second, first)).toBe(0 - order)
})
