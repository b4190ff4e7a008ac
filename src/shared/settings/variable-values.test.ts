/*
 * Checks content with `toEqual` and, where nothing changed, identity with `toBe`, because a caller
 * tells by the object whether to save.
 */
import { expect, test } from 'vitest'
import { rememberVariableValues } from './variable-values'

const text = (value: string) => ({ mode: 'text' as const, value })

test('the newest value comes first, once, and eight are kept', () => {
  // `a` moves up without a second entry; `full` already holds eight, so `9` pushes out `8`.
  const history = { id: ['b', 'a'], full: ['1', '2', '3', '4', '5', '6', '7', '8'] }
  expect(rememberVariableValues(history, { id: text('a'), full: text('9') })).toEqual({
    id: ['a', 'b'],
    full: ['9', '1', '2', '3', '4', '5', '6', '7'],
  })
})

test('secrets, blanks and NULL are not remembered', () => {
  const history = { id: ['a'] }
  const values = {
    id: text('a'),
    user_password: text('hunter2'),
    apiKey: text('sk-1'),
    db_pwd: text('hunter2'),
    privateKey: text('MIIE'),
    blank: text(' '),
    nothing: { mode: 'null' as const, value: 'x' },
  }
  expect(rememberVariableValues(history, values)).toBe(history)
  // Dropping the remembered `db_pwd` gives a new object, so only content can match.
  expect(rememberVariableValues({ ...history, db_pwd: ['hunter2'] }, values)).toEqual(history)
})
