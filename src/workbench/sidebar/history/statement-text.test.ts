/*
 * Checks how names and single lines are cut from statements, including blank and huge ones.
 */
import { expect, test } from 'vitest'
import { defaultSnippetName, statementStart } from './statement-text'

// Covers the fallback name, the first line alone and the cut at 60 characters.
test.each([
  [' \n ', 'query'],
  ['\n  SELECT 1\r\nFROM t', 'SELECT 1'],
  ['x'.repeat(75), 'x'.repeat(60)],
])('%j is saved as %s', (sql, name) => {
  expect(defaultSnippetName(sql)).toBe(name)
})

test('a statement fits on one line, however it is laid out', () => {
  expect(statementStart('\n\tSELECT  a,\r\n    b\n', 40)).toBe('SELECT a, b')
  expect(statementStart(`SELECT ${'x'.repeat(9e6)}`, 10)).toBe('SELECT xxx')
})
