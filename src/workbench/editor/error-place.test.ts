/*
 * Runs errorPlace on messages in the styles of several engines and compares the part of the
 * statement that it returns. A wrong offset shows up as a wrong word.
 */
import { expect, test } from 'vitest'
import { errorPlace } from './error-place'

const statement = "SELECT id,\n  'ö' fro, nme\nFROM orders"

test.each([
  ['column "nme" does not exist\nHINT: Try name.\nLINE 2, COLUMN 12', 'nme'],
  ['column nme does not exist\nHINT: Perhaps you meant "orders".\nLINE 2, COLUMN 12', 'nme'],
  ["You have an error in your SQL syntax near 'fro, nme\nFROM orders' at line 2", 'fro'],
  ['near "fro": syntax error', 'fro'],
  ['no such column: nme', 'nme'],
  ["Binder Error: no such column\n\nLINE 2:   'ö' fro, nme\n                   ^", 'nme'],
  ["Syntax error: failed at position 18 ('fro') (line 2, col 7)", 'fro'],
  ['relation "orders" does not exist', 'orders'],
  ['syntax error at end of input\nLINE 3, COLUMN 12', 'orders'],
  ["Table 'shop.orders' doesn't exist", 'orders'],
  ['division by zero', undefined],
  ['syntax error at end of input\nCONTEXT: PL/pgSQL function f() line 1 at EXECUTE', undefined],
  ['division by zero\nCONTEXT: PL/pgSQL function "orders"() line 3 at assignment', undefined],
])('%j lies at %s', (message, word) => {
  const place = errorPlace(statement, message)
  // An undefined place stays undefined here, which is what the last three cases expect.
  expect(place && statement.slice(place.start, place.end)).toBe(word)
})

test('a variable before it shifts the place', () => {
  const message = 'column "nme" does not exist\nLINE 1, COLUMN 12' // of SELECT $1, nme
  // Column 12 falls on "st_day" inside the variable, so the quoted nme is searched for and found
  // at 19.
  expect(errorPlace('SELECT :first_day, nme', message)).toEqual({ start: 19, end: 22 })
})

test('a word that occurs twice could be either, unless an arrow points at it', () => {
  expect(errorPlace('select a + a', 'column "a" does not exist')).toBeUndefined()
  const pointed = `syntax error at or near "a"\n\nLINE 1: select a b a\n${' '.repeat(19)}^`
  expect(errorPlace('select a b a', pointed)).toEqual({ start: 11, end: 12 })
})
