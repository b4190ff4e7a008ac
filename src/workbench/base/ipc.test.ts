/*
 * Checks that the proxy looks for the global bridge at each read: importing it without one must
 * not throw.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ipc } from './ipc'

afterEach(() => vi.unstubAllGlobals())

test('reads the bridge object anew each time, and says what to do when there is none', () => {
  expect(() => ipc.query).toThrow(/^\[ketrel\] .*Restart the development server/)
  const query = { run: async () => {} }
  vi.stubGlobal('ketrel', { query })
  expect(ipc.query).toBe(query)
})
