/*
 * Checks that the edits turn one text into the other, and that a caret keeps its place meanwhile.
 * The caret is a mark in the text, cut out before the edits and put back afterwards, so comparing
 * one string covers both.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { placeAfterEdits, textEdits } from './text-edits'

/** `|` stands for the caret. */
function change(marked: string, after: string): string {
  const offset = marked.indexOf('|')
  const before = marked.replace('|', '')
  const edits = textEdits(before, after)
  let made = ''
  let copied = 0
  for (const { start, end, text } of edits) {
    // Edits count their places in the text before, so they must come in order and without overlap;
    // what lies between two is copied.
    made += before.slice(copied, start) + text
    copied = end
  }
  expect(made + before.slice(copied)).toBe(after)
  const place = placeAfterEdits(before, edits, offset)
  return `${after.slice(0, place)}|${after.slice(place)}`
}

const fill = (count: number) => Array.from({ length: count }, (_, n) => `f(${n});\n`).join('')

// The last row needs some 12,000 word changes, far above the 500 that the word comparison follows,
// so it is compared line by line.
test.each([
  ['a new layout', 'delete from t;|select a', 'DELETE FROM\n  t;\n\n|SELECT\n  a'],
  ['capitals', 'delete from t;\nsel|ect a', 'DELETE FROM\n  t;\n\nSEL|ECT\n  a'],
  ['the end of a word', 'delete from t;\nselect a|=1', 'DELETE FROM\n  t;\n\nSELECT\n  a| = 1'],
  ['the end of a statement', 'select 1;|  select 2', 'SELECT\n  1;|\n\nSELECT\n  2'],
  ['an empty line', 'select 1;\n\n|\n\nselect 2', 'SELECT\n  1;|\n\nSELECT\n  2'],
  ['an indentation', 'select 1;\n  |  select 2', 'SELECT\n  1;\n\n|SELECT\n  2'],
  ['lines before it', 'a;\nselect| 2;\nb', 'SET x;\na;\nselect| 2;\nSET y;\nb'],
  [
    'changes at both ends of a long text',
    `alter a;\n${fill(2_000)}|delete b;\n${fill(2_000)}alter c`,
    `set t;\nalter a;\n${fill(2_000)}|delete b;\n${fill(2_000)}alter c not valid;\ncheck c`,
  ],
  [
    'a word replaced everywhere',
    `${fill(1_500)}|delete b;\n${fill(1_500)}`,
    `${fill(1_500).replaceAll('f', 'x.ff')}|delete b;\n${fill(1_500).replaceAll('f', 'x.ff')}`,
  ],
])('a caret stays at its word through %s', (_what, marked, expected) => {
  // The expected text serves twice: without its mark as the new text, with it as the result.
  expect(change(marked, expected.replace('|', ''))).toBe(expected)
})

// The word comparison gives up after 500 changes, and since each text is a single line, one edit
// replaces the differing part.
test('texts that have nothing in common take no time', () => {
  const words = (letter: string) => Array.from({ length: 50_000 }, (_, n) => letter + n).join(' ')
  const spent = processorTime()
  expect(change(`|${words('a')}`, words('b'))).toBe(`|${words('b')}`)
  expect(spent()).toBeLessThan(2_000)
})
