/*
 * Checks where typing a closing bracket or quote takes the caret, in SQL texts that are read as
 * postgres.
 */
import { expect, test } from 'vitest'
import { typedClosing } from './typed-closing'

// `|` stands for the caret, and `^` for where typing the sign takes it; without one the editor decides.
test.each([
  [')', 'select f(g(x|)^)'],
  [')', 'select f(\n  x\n|\n)^ from t'],
  [')', 'select (1; select f(x|)^; select (2'],
  [')', 'select f(g(x|)'],
  [')', "select f('a|)')"],
  [')', 'select f(x -- |\n)'],
  [')', 'select f(x| + 1)'],
  [')', 'create function f() returns int as $a$ begin return (1|)^; end $a$ language plpgsql'],
  ['}', 'select {d: 1|}^'],
  ["'", "select * from t where a like 'x' escape '\\|'^"],
  ["'", "select f('a\n  b|'^)"],
  ["'", "select 'it|'"],
])('%s typed in %s', (sign, marked) => {
  const text = marked.replace(/[|^]/g, '')
  // The caret mark goes first, so that the place counts in the clean text: `f(x|)^` gives caret 3
  // and target 4, just behind the bracket.
  const target = marked.replace('|', '').indexOf('^')
  expect(typedClosing(text, marked.indexOf('|'), sign, 'postgres')).toBe(
    target < 0 ? undefined : target,
  )
})

test('a quote that ends an open name is added alone', () => {
  const text = 'select 1 as total"(x)'
  expect(typedClosing(text, text.length, '"', 'postgres')).toBe('alone')
  // Its two quotes pair up, so no name is open at the caret and the editor decides.
  expect(typedClosing('select "a"', 10, '"', 'postgres')).toBeUndefined()
})
