/*
 * Checks that a database message is reduced to a fixed label and code, without the values it
 * quotes. Each row is a test titled by its message. A SQLSTATE in the message beats the rule's
 * usual code: 42S22 replaces 42703.
 */
import { expect, test } from 'vitest'
import { describeDbErrorSafely } from './describe-db-error-safely'

// The first matching rule wins, so 'timeout after a deadlock' gives 40P01. In the last row
// 'timeout' stands after CONTEXT, which is cut off before matching.
test.each([
  ['duplicate key value violates unique constraint "a" (SQLSTATE 23505)', 'duplicate key (23505)'],
  [
    'invalid input syntax for type integer: "postal code 90210"',
    'invalid value (22P02)', // a value is no code
  ],
  ['failed with code: 90210', 'the statement failed'], // nor is this
  ['no such table: orders', 'table does not exist (42P01)'],
  ['column "email" of relation "users" does not exist', 'column does not exist (42703)'],
  ['Unknown column ada in field list, sqlstate=42S22', 'column does not exist (42S22)'],
  ['timeout after a deadlock', 'deadlock (40P01)'],
  ['A Safe Run is waiting.', 'another Safe Run is waiting'],
  ['broken page, SQLSTATE=xx001', 'the statement failed (XX001)'],
  ['ada@example.org is odd', 'the statement failed'],
  ['odd\nCONTEXT: PL/pgSQL function check_timeout() line 3 at RAISE', 'the statement failed'],
])('%s', (message, description) => expect(describeDbErrorSafely(message)).toBe(description))
