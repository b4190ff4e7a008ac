/*
 * Checks that missingFileError finds the missing file although the message names it as a folder,
 * with slashes of either kind, and returns undefined when the session does not have that file.
 */
import { expect, test } from 'vitest'
import { missingFileError } from './duckdb-error'

test.each([
  ['/home/ann/a b.csv', 'Cannot access file "/home/ann/a b.csv/**/*.csv"'],
  ['C:\\Data\\a b.csv', 'Cannot access file "C:\\Data\\a b.csv\\**\\*.csv"'],
  ['C:\\Data\\a b.csv', 'Cannot access file "C:/Data/a b.csv/**/*.csv"'],
])('%s is missed by %s', (path, complaint) => {
  const error = new Error(`Permission Error: ${complaint} - file system operations are disabled`)
  expect(missingFileError(error, ['/tmp/other.csv', path])).toContain(`no longer at ${path}`)
  expect(missingFileError(error, ['/tmp/other.csv'])).toBeUndefined()
})
