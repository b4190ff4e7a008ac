/*
 * Pins down which thrown values count as a lost connection and how ConnectionLostError words its
 * message. The table sends strings, Errors and plain objects through isConnectionLostError; the
 * last test hands the messages that the constructor built to isConnectionLostMessage.
 */
import { expect, test } from 'vitest'
import {
  ConnectionLostError,
  isConnectionLostError,
  isConnectionLostMessage,
} from './connection-lost'

// The words "connection lost" count at the start of a text, in any case, while socket codes count
// anywhere as whole words. A numeric code such as 1064 is passed over, so the message decides. A
// plain object is not lost even with ECONNRESET in its message, since it is no Error.
test.each<[unknown, boolean]>([
  ['', false],
  ['Connection LOST while reading', true],
  ['the client said: connection lost', false],
  ['Error: Connection terminated by user', true],
  ['read ECONNRESET', true],
  ['getaddrinfo ENOTFOUND db.example', true],
  ['getaddrinfo EAI_AGAIN db.example', true],
  // errors of a statement whose names hold a socket code
  ['relation "salepipeline" does not exist', false],
  ['java.io.FileNotFoundException: data.csv', false],
  [Object.assign(new Error(''), { code: 'ECONNREFUSED' }), true],
  [Object.assign(new Error('syntax error'), { code: 1064 }), false],
  [Object.assign(new Error('no living connections'), { name: 'ConnectionError' }), true],
  [new ConnectionLostError('the worker stopped'), true],
  [{ message: 'read ECONNRESET' }, false],
  [undefined, false],
])('%o: lost %s', (thrown, lost) => {
  expect(isConnectionLostError(thrown)).toBe(lost)
})

test('the marker is put in front of a reason once', () => {
  const messages = ['timed out', 'Connection lost: timed out'].map(
    (reason) => new ConnectionLostError(reason).message,
  )
  // The check for the prefix ignores case, so the second reason keeps its capital and gets no
  // second marker.
  expect(messages).toEqual(['connection lost: timed out', 'Connection lost: timed out'])
  expect(messages.every(isConnectionLostMessage)).toBe(true)
})
