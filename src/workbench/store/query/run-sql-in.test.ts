import { expect, test } from 'vitest'
import { searchPathSql } from './run-sql-in'

test.each([
  ['app', '"$user", public', '"app", "$user", "public"'],
  ['public', 'App, "public", "My, own"', '"public", "app", "My, own"'],
  ['app', '""', '"app"'], // as a dump leaves it
  ['app', 'app,$user', '"app", "$user"'],
])('%s comes first, and the rest of %s stays behind it', (schema, setting, path) => {
  expect(searchPathSql(schema, setting)).toBe(`SET search_path TO ${path}`)
})
