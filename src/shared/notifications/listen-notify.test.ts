/*
 * Holds the channel and payload rules against a real PostgreSQL server, where one client both
 * listens and sends, and against the request schema alone, at its byte limits.
 */
import { Client } from 'pg'
import { expect, test } from 'vitest'
import { createPostgresDatabase, servers } from '../../../tests/support/servers'
import { isValidListenChannel, PgNotifyRequest, quoteListenChannel } from './listen-notify'

test('PostgreSQL listens to exactly the channel that was named', async () => {
  // The 21 euro signs take 3 bytes each, exactly the 63 bytes allowed.
  const channels = ['orders', 'Orders', 'my "own" channel.v2', "it's $1", '€'.repeat(21), 'select']
  const client = new Client({
    ...servers.postgres18,
    database: await createPostgresDatabase('postgres18'),
  })
  await client.connect()
  try {
    const heard: string[] = []
    client.on('notification', ({ channel }) => heard.push(channel))
    for (const channel of channels) await client.query(`LISTEN ${quoteListenChannel(channel)}`)
    // Awaiting each send keeps the notifications in the order of the list, which the comparison
    // needs.
    for (const channel of channels) await client.query('SELECT pg_notify($1, $2)', [channel, ''])
    expect(heard).toEqual(channels)
    expect(channels.every(isValidListenChannel)).toBe(true)
  } finally {
    await client.end()
  }
})

// An undefined problem means accepted: 3,999 two-byte letters and an x make 7,999 bytes, while
// 4,000 such letters make 8,000.
test.each([
  ['', 'invalid channel name'],
  ['x'.repeat(64), 'invalid channel name'],
  ['€'.repeat(22), 'invalid channel name'],
  ['two\nlines', 'invalid channel name'],
  ['del\u007f', 'invalid channel name'],
  ['orders', 'payload too large', 'é'.repeat(4_000)],
  ['orders', undefined, `${'é'.repeat(3_999)}x`],
])('channel %j: %s', (channel, problem, payload?: string) => {
  const { error } = PgNotifyRequest.safeParse({ channel, payload })
  expect(error?.issues[0]?.message).toBe(problem)
})
