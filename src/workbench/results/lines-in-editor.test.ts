import { expect, test } from 'vitest'
import { linesInEditor } from './lines-in-editor'

test.each([
  ['no column "a"\nLINE 6, COLUMN 12', 'no column "a"\nLINE 30, COLUMN 12'],
  ["syntax error near 'x' at line 6", "syntax error near 'x' at line 30"],
  ["near 'x' at line 6 (statement 2 of 3)", "near 'x' at line 30 (statement 2 of 3)"],
  [
    'Syntax error: failed at position 9 (line 6, col 3)',
    'Syntax error: failed at position 9 (line 30, col 3)',
  ],
  ['LINE 6: select a b\n               ^', 'LINE 30: select a b\n                ^'],
  ['the line 6 of the file is too long', 'the line 6 of the file is too long'],
  ['no price at line 6', 'no price at line 6'],
  ['invalid XML\nline 6: Premature end of data', 'invalid XML\nline 6: Premature end of data'],
])('%s', (error, shown) => {
  expect(linesInEditor(error, 24)).toBe(shown)
  expect(linesInEditor(error)).toBe(error)
})
