/*
 * Pins down which word of a command counts as its timeout: under a limit of 28,000 ms, a 0 becomes
 * 28 or, after BLOCK, 28000.
 */
import { expect, test } from 'vitest'
import { withBlockLimit } from './block-limit'

test.each([
  ['BLPOP q 0', 'BLPOP q 28'],
  ['blpop q 5.0', 'blpop q 5.0'],
  ['BLMPOP 0 1 q LEFT', 'BLMPOP 28 1 q LEFT'],
  ['XREAD COUNT 1 BLOCK 0 STREAMS s $', 'XREAD COUNT 1 BLOCK 28000 STREAMS s $'],
  ['XREADGROUP GROUP block 0 STREAMS s >', 'XREADGROUP GROUP block 0 STREAMS s >'],
  ['XREAD STREAMS block 0', 'XREAD STREAMS block 0'],
  ['WAIT 1 0', 'WAIT 1 0'],
])('%s is sent as %s', (typed, sent) => {
  expect(withBlockLimit(typed.split(' '), 28_000).join(' ')).toBe(sent)
})
