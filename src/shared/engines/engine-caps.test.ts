import { expect, test } from 'vitest'
import { engineCaps, isSqlEngine, NO_CAPS, PG_CAPS } from './engine-caps'

test('a missing engine has the features of PostgreSQL, but speaks no SQL', () => {
  expect(engineCaps(undefined)).toBe(PG_CAPS)
  expect(isSqlEngine(undefined)).toBe(false)
  expect(engineCaps('redis')).toBe(NO_CAPS)
  expect(['sqlite', 'duckdb', 'redis', 'other'].filter(isSqlEngine)).toEqual(['sqlite', 'duckdb'])
})
