/*
 * Runs the search over short lists of texts and checks which texts come out changed, then checks
 * the sentence made from such a result. Each case lays its own options over one shared plain
 * search, so a row names only what differs from it.
 */
import { expect, test } from 'vitest'
import { describeReplacements, replaceTexts, type FindOptions } from './replace-texts'

const plain: FindOptions = {
  find: 'a',
  replace: 'b',
  caseSensitive: false,
  wholeCell: false,
  regex: false,
}

// The last item lists the changed texts alone: in the first row 'c' and null are missing from it,
// since a text without a match is passed over.
test.each<[string, Partial<FindOptions>, before: (string | null)[], after: string[]]>([
  ['any case', {}, ['Aaa', 'c', null], ['bbb']],
  ['the same case', { caseSensitive: true }, ['Aaa'], ['Abb']],
  ['signs as they are', { find: '.(', replace: '$&$1' }, ['x.(y', 'xxy'], ['x$&$1y']],
  ['whole cells', { wholeCell: true }, ['a', 'ab'], ['b']],
  [
    'whole cells by alternatives',
    { wholeCell: true, regex: true, find: 'a|c' },
    ['c', 'cb'],
    ['b'],
  ],
  ['groups', { regex: true, find: '(\\w)-(\\w)', replace: '$2-$1' }, ['x-y'], ['y-x']],
  ['empty texts by an expression', { regex: true, find: '^$' }, ['', 'x'], ['b']],
  ['no empty texts otherwise', { find: ' ' }, [''], []],
  ['characters of two units', { regex: true, find: '.', replace: 'x' }, ['🙂'], ['x']],
  ['escapes that mean nothing', { regex: true, find: '\\-' }, ['1-2'], ['1b2']],
  ['what stays the same', { find: 'B' }, ['b'], []],
])('%s', (_, options, before, after) => {
  const { changed, error } = replaceTexts(before, { ...plain, ...options })
  expect(error).toBeUndefined()
  expect(changed.map(({ text }) => text)).toEqual(after)
})

test('says what is going to change', () => {
  const say = (texts: string[], options: Partial<FindOptions> = {}) =>
    describeReplacements(replaceTexts(texts, { ...plain, ...options }))
  // Three replacements in one cell are worth telling. Below, two cells with one match each make
  // both counts 2, so the number in brackets is left out.
  expect(say(['Aaa'])).toBe('1 cell will change (3 replacements).')
  expect(say(['a', 'a'])).toBe('2 cells will change.')
  expect(say(['x'])).toBe('No matches.')
  expect(say(['x'], { regex: true, find: '(' })).toMatch(/^Invalid regular expression: /)
})
