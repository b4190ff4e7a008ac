import { expect, test } from 'vitest'
import { checkMemoryText, MEMORY_MAX_NOTES } from './check-memory-text'

const notes = Array.from({ length: MEMORY_MAX_NOTES }, (_, i) => ({
  id: String(i),
  text: `Note ${i}`,
}))

test('a note is new, short, and has a place', () => {
  const add = (text: string, existing = notes.slice(1)) => checkMemoryText(text, existing)
  expect(add(' Prices\n are  net. ')).toEqual({ ok: true, text: 'Prices are net.' })
  expect(add('\n ')).toEqual({ ok: false, error: 'Write a note first.' })
  expect(add('x'.repeat(501))).toMatchObject({ error: 'A note can be at most 500 characters.' })
  expect(add('NOTE  7')).toMatchObject({ error: 'Already remembered.' })
  expect(add('New', notes)).toMatchObject({ error: expect.stringContaining('Forget one first.') })
  expect(checkMemoryText('NOTE 7', notes, { selfId: '7' })).toEqual({ ok: true, text: 'NOTE 7' })
})

test.each([
  [true, 'The column holds hashed passwords.'],
  [true, 'Password: orders.total_cents'],
  [true, 'The api key is stored encrypted in settings'],
  [true, "token_count = 'n/a'"],
  [false, 'password: Sommer'],
  [false, 'The password for reports is "abcd"'],
  [false, 'PGPASSWORD=abcdefabcdef'],
  [false, 'the pw of the replica is hunter2'],
  [false, 'see postgres://ada:lovelace@db/shop'],
  [false, 'It works with ghp_abcdefghijklmnopqrstuvwxyz'],
  [false, 'Ask for s3cr as usual'], // the connection's own
])('may be kept, %s: %s', (ok, text) => {
  expect(checkMemoryText(text, [], { secrets: ['s3cr', 'a'] }).ok).toBe(ok)
})
