/*
 * Checks notifications against a real server, both through a worker, whose events carry what was
 * heard, and through a PgListener used directly. The tests share one worker and one database, so
 * each starts by connecting again and emptying the events, and the last one first waits until the
 * earlier listener connection is gone. Notifications arrive on their own time, so most checks on
 * them poll.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'
import type { PgNotification } from '../../shared/notifications/listen-notify'
import { PgListener } from './listener'

let worker: TestWorker
let database: string

beforeAll(async () => {
  worker = await startWorker()
  database = await createPostgresDatabase('postgres18')
})
beforeEach(async () => {
  await worker.ask('connect', { config: postgresConfig('postgres18', database) })
  worker.events.length = 0
})
afterAll(() => worker.stop())

const received = () =>
  worker.events.flatMap((event) => (event.kind === 'pgNotification' ? [event.notification] : []))
const payloads = () => received().map(({ payload }) => payload)
/**
 * Asks over a separate connection, and finds the listener's session by its application name.
 */
const listeners = () =>
  runOnPostgres(
    'postgres18',
    'postgres',
    `SELECT pid FROM pg_stat_activity WHERE datname = $1 AND application_name = 'ketrel-listen'`,
    [database],
  )

test('hears a channel by its exact name, also while a transaction is open', async () => {
  const channel = 'Orders "new"'
  await worker.ask('pgListen', { channel })
  // Listening twice must not deliver twice, and the single pgUnlisten below must be enough to end
  // the connection.
  await worker.ask('pgListen', { channel })
  // This transaction is not committed here. A notification sent inside it would be held back until
  // the commit.
  await worker.query('BEGIN')
  await worker.ask('pgNotify', { channel, payload: 'hello' })
  await expect.poll(received).toMatchObject([{ channel, payload: 'hello' }])
  await worker.ask('pgUnlisten', { channel })
  await expect.poll(listeners).toEqual([])
  await expect(worker.ask('pgListen', { channel: 'a\nb' })).rejects.toThrow('Invalid channel name.')
})

test('a flood is cut, and says by how much', async () => {
  const heard: PgNotification[] = []
  const flooded = new PgListener(() => postgresConfig('postgres18', database))
  flooded.listener = (notification) => heard.push(notification)
  try {
    await flooded.listen('flood')
    // Time stands still, so that all of it is one flood however slowly it arrives.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    // Of the 1,250 sent, the first 200 are handed on and the other 1,050 are only counted.
    await worker.query(`SELECT pg_notify('flood', n::text) FROM generate_series(1, 1250) n`)
    await flooded.listen('other') // its answer comes behind the notifications
    // Fires the timer that was held back, so that the count of dropped notifications is reported.
    vi.runOnlyPendingTimers()
  } finally {
    vi.useRealTimers()
    await flooded.close()
  }
  expect(heard.slice(0, -1).map(({ payload }) => payload)).toEqual(
    Array.from({ length: 200 }, (_, n) => String(n + 1)),
  )
  expect(heard.at(-1)).toMatchObject({
    channel: '(ketrel)',
    pid: 0,
    payload: '1,050 notifications were dropped: the channel is faster than the viewer can show.',
  })
})

test('a lost listener is announced, and listening again resumes', async () => {
  await expect.poll(listeners).toEqual([]) // of the test before
  await worker.ask('pgListen', { channel: 'news' })
  const [listener] = await listeners()
  await runOnPostgres('postgres18', 'postgres', 'SELECT pg_terminate_backend($1)', [listener!.pid])
  await expect
    .poll(payloads)
    .toEqual(['The listener connection was lost. Start listening again to resume.'])
  // The user's own connection must survive the loss of the listener's.
  expect(await worker.query('SELECT 1')).toMatchObject({ rows: [[1]] })
  await worker.ask('pgListen', { channel: 'news' })
  await worker.ask('pgNotify', { channel: 'news', payload: 'back' })
  // Looks at the last payload only, since the announcement of the loss is still in the list.
  await expect.poll(() => payloads().at(-1)).toBe('back')
})
