/*
 * Runs one worker against real Redis servers: plain, over a socket, over TLS and behind a
 * sentinel. The first table lists configurations that must connect and answer a command, the
 * second those that must fail with a telling reason. The last test cuts both the sentinel and a
 * subscription, and expects messages to arrive again. The tests share the worker, which is told to
 * disconnect before each of them, so none starts with a database left open by another.
 */
import { readFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { openRedis, redisConfig } from '../../../tests/support/redis'
import { startRelay } from '../../../tests/support/relay'
import { servers } from '../../../tests/support/servers'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import type { ConnectionConfig } from '../../shared/connections/connection-config'

const { redis, redisSentinel, redisTls, tls } = servers
const { master } = redisSentinel
const ca = readFileSync(tls.caFile, 'utf8')

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
beforeEach(() => worker.ask('disconnect', {}))
afterAll(() => worker.stop())

const connect = (config: ConnectionConfig) => worker.ask('connect', { config })
const command = async (...parts: string[]) =>
  (await worker.ask('redisCommand', { parts })).result.reply

/**
 * The master's name is percent-encoded because the endpoint parser decodes whatever follows the
 * slash.
 */
const sentinelHost = `sentinel://127.0.0.1:${redisSentinel.port}/${encodeURIComponent(master.name)}`
/**
 * These log in to the sentinel only. The user and password of the master travel separately in the
 * configuration.
 */
const sentinelLogin = { sentinelUser: redisSentinel.user, sentinelPassword: redisSentinel.password }

// The last column is the mode that the overview must report. Behind a sentinel the role is still
// that of a master, since the sentinel only tells where the master is.
test.each<[string, ConnectionConfig, string]>([
  ['a server', redisConfig(redis), 'standalone'],
  ['a socket', redisConfig(redis, { host: `unix:${redis.socket}` }), 'standalone'],
  ['a user', redisConfig({ ...redis, ...redis.reader }), 'standalone'],
  ['TLS', redisConfig(redisTls, { ssl: true, tls: { mode: 'verify-full', ca } }), 'standalone'],
  [
    'TLS behind another address',
    redisConfig(redisTls, {
      host: '127.0.0.1',
      ssl: true,
      tls: { mode: 'verify-full', ca, servername: 'localhost' },
    }),
    'standalone',
  ],
  [
    'a sentinel that knows the master',
    redisConfig(master, { host: sentinelHost, redis: sentinelLogin }),
    'sentinel',
  ],
])('connects to %s', async (_, config, mode) => {
  const { serverVersion } = await connect(config)
  expect(serverVersion).toMatch(/^\d+\.\d+/)
  const { info } = await worker.ask('redisOverview', {})
  expect(info).toMatchObject({ redisVersion: serverVersion, mode, role: 'master', dbCount: 16 })
  expect(await command('GET', 'public:missing')).toBeNull()
  expect(await worker.ask('testConnect', { config })).toMatchObject({
    engine: 'redis',
    serverVersion,
  })
})

// The cluster row names a node on port 1 first, and the reason expected is still the certificate
// error of the second node.
test.each<[string, ConnectionConfig, string]>([
  ['a wrong password', redisConfig(redis, { password: 'wrong', database: '1' }), 'WRONGPASS'],
  ['no password', redisConfig(redis, { password: '' }), 'NOAUTH'],
  [
    'a database that is not there',
    redisConfig(redis, { database: '99' }),
    'DB index is out of range',
  ],
  ['a closed port', redisConfig({ ...redis, port: 1 }), 'ECONNREFUSED'],
  [
    'a certificate for another name',
    redisConfig(redisTls, { host: '127.0.0.1', ssl: true, tls: { mode: 'verify-full', ca } }),
    "does not match certificate's altnames",
  ],
  [
    'a cluster whose certificate bears another name',
    redisConfig(redisTls, {
      host: `cluster://127.0.0.1:1,127.0.0.1:${redisTls.port}`,
      ssl: true,
      tls: { mode: 'verify-full', ca },
    }),
    "does not match certificate's altnames",
  ],
  [
    'a master that the sentinel does not know',
    redisConfig(master, { host: `${sentinelHost}x`, redis: sentinelLogin }),
    'All sentinels are unreachable',
  ],
  ['a sentinel that wants a login', redisConfig(master, { host: sentinelHost }), 'NOAUTH'],
])('says why it cannot connect: %s', async (_, config, reason) => {
  await expect(connect(config)).rejects.toThrow(reason)
  // A failed attempt must leave no session behind, so a command finds no open database.
  await expect(command('PING')).rejects.toThrow('No database is open')
})

test('a subscription comes back though no sentinel answered for a while', async () => {
  const sentinel = { host: '127.0.0.1', port: redisSentinel.port }
  const { port, stop } = await startRelay(sentinel)
  // The worker reaches the sentinel through the relay, so that stopping the relay hides the
  // sentinel while the master stays up.
  const host = sentinelHost.replace(String(sentinel.port), String(port))
  await connect(redisConfig(master, { host, redis: sentinelLogin }))
  await worker.ask('redisSubscribe', { channel: 'news', pattern: false })
  // This client goes straight to the master, and so keeps working while the sentinel is out of
  // reach.
  const redis = await openRedis(master, 5)

  stop()
  // Ends the connections that are subscribed. To come back, the worker has to ask the sentinel for
  // the master again, and the relay is already stopped.
  await redis.call('CLIENT', 'KILL', 'TYPE', 'pubsub')
  await pause(500) // in which the client asks once more, and gives up
  // It has to be the same port, since the worker's configuration still names it.
  const relay = await startRelay(sentinel, port)
  onTestFinished(relay.stop)
  // Redis keeps no messages for later subscribers, so each poll publishes anew. A single message
  // sent before the subscription was back would be lost.
  const isHeard = async () => {
    await redis.publish('news', 'back')
    return worker.events.some(
      (event) => event.kind === 'redisPubsub' && event.message.message === 'back',
    )
  }
  await expect.poll(isHeard).toBe(true)
})
