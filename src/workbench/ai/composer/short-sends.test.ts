/*
 * Checks the short line made from the long one; each long form also names its test.
 */
import { expect, test } from 'vitest'
import { shortSends } from './short-sends'

// Agent, model and row data never reach the short form.
test.each([
  [
    'Codex · default model · Schema: 12 tables · Current tab: sent · Row data: off · Images: 2 · Memory: 3 notes',
    '12 tables + tab + 2 images · Memory: 3 notes',
  ],
  [
    'Local · llama · Schema: off · Current tab: off · Row data: off · Images: 1',
    'Schema off + 1 image',
  ],
  ['Local · llama · Overview: sent · Row data: off', 'Overview'],
])('%s', (sends, short) => {
  expect(shortSends(sends)).toBe(short)
})
