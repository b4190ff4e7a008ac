/*
 * Checks how translatePlaceholders turns $1, $2, … into question marks or inline values, and which
 * of them it leaves alone or refuses. No database takes part: the returned SQL and params are
 * compared as plain data.
 */
import { expect, test } from 'vitest'
import { dialectFor } from './sql-dialect'
import { translatePlaceholders } from './translate-placeholders'

// Each ? takes a value of its own, so $1 used twice gives a, b, a, and ($2) =$01 gives b, a,
// because '01' is read as the number 1. Two values are bound in every row, and one that no ? asks
// for is left out.
test.each([
  ['SELECT $1, $2, $1', 'SELECT ?, ?, ?', ['a', 'b', 'a']],
  ['($2) =$01', '(?) =?', ['b', 'a']],
  ["SELECT '$1', $1", "SELECT '$1', ?", ['a']],
  ["\"$1\" `$1` 'it''s $1' $2", "\"$1\" `$1` 'it''s $1' ?", ['b']],
  ['a$1 x_$2 $$1', 'a$1 x_$2 $$1', []],
  ["-- $1\n$1 /* $2 ' */ $2 -- $9", "-- $1\n? /* $2 ' */ ? -- $9", ['a', 'b']],
  ["'it\\' $1", "'it\\' ?", ['a']],
  ["$1 'never closed $2", "? 'never closed $2", ['a']],
])('%s', (statement, sql, params) => {
  expect(translatePlaceholders(statement, ['a', 'b'])).toEqual({ sql, params })
})

test('where backslashes escape, they do so in quotes but not in backquotes', () => {
  const statement = "SELECT 'it\\'s $1', `a\\`, $1"
  const translated = translatePlaceholders(statement, [7], { backslashEscapes: true })
  expect(translated.sql).toBe("SELECT 'it\\'s $1', `a\\`, ?")
})

test('a negative value written inline never starts a comment', () => {
  const inline = dialectFor('clickhouse').literal
  // The text before $1 ends in a minus and that of -5 begins with one, so a space parts them.
  // Without a ? to fill, params stays empty.
  expect(translatePlaceholders('a -$1 AND b = $2', [-5, [1, "it's"]], { inline })).toEqual({
    sql: "a - -5 AND b = [1, 'it\\'s']",
    params: [],
  })
})

test.each([
  ['$0', 'placeholder $0 has no bound value (2 given)'],
  ['$1 $3', 'placeholder $3 has no bound value (2 given)'],
])('%s fails', (statement, message) => {
  expect(() => translatePlaceholders(statement, [1, 2])).toThrow(message)
})
