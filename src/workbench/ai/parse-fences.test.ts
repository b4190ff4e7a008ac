/*
 * Checks how parseFences splits whole answers: prose alone, a closed block between prose, a block
 * still open, and a fence with more than the language on its line, which stays text.
 */
import { expect, test } from 'vitest'
import { parseFences } from './parse-fences'

const text = (text: string) => ({ kind: 'text', text })
const code = (lang: string, code: string, isOpen = false) => ({ kind: 'code', lang, code, isOpen })

test.each([
  ['Plain words', [text('Plain words')]],
  [
    'Try\n```sql\n\n  SELECT 1\n```\nor not',
    [text('Try\n'), code('sql', '  SELECT 1\n'), text('\nor not')],
  ],
  ['```\nDELETE FROM t', [code('', 'DELETE FROM t', true)]], // still being written
  ['```sql SELECT 1```', [text('```sql SELECT 1```')]],
])('%j', (answer, pieces) => {
  expect(parseFences(answer)).toEqual(pieces)
})
