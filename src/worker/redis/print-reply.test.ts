/*
 * Prints replies for the command line and opens them again as the page does, expecting the same
 * text back.
 */
import { expect, test } from 'vitest'
import { openReply } from '../../shared/redis/open-reply'
import { printReply } from './print-reply'

const answer = { command: 'LRANGE', args: [], durationMs: 1 }

// The long text has 150,000 UTF-16 units, more than the 100,000 that travel whole, so it goes in
// pieces.
test.each([
  ['a short list', ['a', ['b']], '  1) a\n  2)   1) b'],
  ['a long text whose characters no piece may cut', 'x🎈'.repeat(50_000), 'x🎈'.repeat(50_000)],
  ['nothing', null, null],
])('the page reads what was printed: %s', (_, reply, text) => {
  expect(openReply(printReply({ ...answer, reply }))).toEqual({ ...answer, reply: text })
})
