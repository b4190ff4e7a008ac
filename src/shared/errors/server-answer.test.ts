/*
 * Checks from an error's codes alone whether isServerAnswer takes it for an answer of the database
 * or for a broken connection.
 */
import { expect, test } from 'vitest'
import { isServerAnswer } from './server-answer'

// Several rows hang on a pair of fields: errno counts only beside an sqlstate, so the -104 of a
// broken socket proves nothing, and the code 60 counts because a type stands next to it. 57P01 is
// a valid SQLSTATE, yet it announces the end of the connection.
test.each([
  ['PostgreSQL: undefined column', { code: '42703' }, true],
  ['PostgreSQL: ended by an administrator', { code: '57P01' }, false],
  ['a socket that broke, with a code that looks like a SQLSTATE', { code: 'EPIPE' }, false],
  ['a socket that broke', { code: 'ECONNRESET', errno: -104, syscall: 'read' }, false],
  ['MySQL: no such table', { code: 'ER_NO_SUCH_TABLE', errno: 1146, sqlstate: '42S02' }, true],
  ['MariaDB: auto_increment used up', { errno: 167, sqlstate: '22003' }, true],
  ['ClickHouse: no such table', { code: '60', type: 'UNKNOWN_TABLE' }, true],
  ['Redis: wrong type', { name: 'ReplyError' }, true],
  ['Redis: hung up', { name: 'AbortError' }, false],
  ['OpenSearch: no such index', { status: 404, name: 'ResponseError' }, true],
  ['no code at all', undefined, false],
])('%s', (_, info, isAnswer) => {
  expect(isServerAnswer(info)).toBe(isAnswer)
})
