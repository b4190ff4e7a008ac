/*
 * Checks when two long texts lose their common beginning and how much of it remains.
 */
import { expect, test } from 'vitest'
import { changeInView } from './change-in-view'

const text = 'A long description that begins like the other one'

// The shared text has 49 characters. By default 10 of them stay before the change; with 8 fitting
// characters a quarter stays, the 2 in "…ne.".
test.each([
  ['fits', 'short', 'shorter', undefined, ['short', 'shorter']],
  ['ends differently', `${text}.`, `${text}!`, undefined, ['… other one.', '… other one!']],
  ['was only made longer', text, `${text}!`, undefined, ['… other one', '… other one!']],
  ['stands in a narrow column', `${text}.`, `${text}!`, 8, ['…ne.', '…ne!']],
  ['begins differently', `a ${text}`, `b ${text}`, undefined, [`a ${text}`, `b ${text}`]],
  ['became NULL', text.repeat(2), null, undefined, [text.repeat(2), null]],
  ['is the same', text.repeat(2), text.repeat(2), undefined, [text.repeat(2), text.repeat(2)]],
])('a change is in view when the text %s', (_, before, after, fittingChars, shown) => {
  expect(changeInView(before, after, fittingChars)).toEqual(shown)
})
