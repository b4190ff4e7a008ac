/*
 * Breaks the line between a worker and Redis in several ways, through relays, and checks what the
 * worker reports and whether it sends a write twice. A second client looks at the server directly
 * to count what really arrived. The tests on the shared server use database 2 and build on each
 * other: the last one counts the elements that the first left in `list`.
 */
import type { Redis } from 'ioredis'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import {
  openRedis,
  redisConfig,
  startOwnRedis,
  startRedisRelay,
} from '../../../tests/support/redis'
import { startRelay } from '../../../tests/support/relay'
import { servers } from '../../../tests/support/servers'
import { startWorker, WorkerRequestError, type TestWorker } from '../../../tests/support/worker'
import { CONNECTION_LOST } from '../../shared/errors/connection-lost'

let worker: TestWorker
let redis: Redis
beforeAll(async () => {
  worker = await startWorker()
  redis = await openRedis(servers.redis, 2)
})
afterAll(() => worker.stop())

const push = (key = 'list') =>
  worker.ask('redisWrite', { op: { kind: 'listPush', key, side: 'r', values: ['x'] } })
/**
 * Turns the outcome into a value to compare: `answered`, or the `fatal` field of the worker's
 * error.
 */
const lossOf = (request: Promise<unknown>) =>
  request.then(
    () => 'answered',
    (error: WorkerRequestError) => error.reply.fatal,
  )

test('a write whose answer was lost is reported, and not sent again', async () => {
  const relay = await startRedisRelay(servers.redis)
  await worker.ask('connect', { config: redisConfig(relay.address, { database: '2' }) })
  relay.loseAnswerTo('RPUSH')
  expect(await lossOf(push())).toBe(CONNECTION_LOST)
  // The server did carry out the push, so a second sending would make this 2.
  expect(await redis.llen('list')).toBe(1)
  await push() // the connection has come back, to the same database
  expect(await redis.llen('list')).toBe(2)
})

test('a line that falls silent is given up, but not while a typed command takes its time', async () => {
  const line = await startRelay(servers.redis)
  onTestFinished(() => line.stop())
  const address = { ...servers.redis, host: '127.0.0.1', port: line.port }
  await worker.ask('connect', { config: redisConfig(address, { database: '2' }) })
  // Not awaited, since its answer is to be held up behind the stalled line together with that of
  // the typed command.
  const pushed = push('silent')
  void line.stall()
  const typed = worker.ask('redisCommand', { parts: ['EVAL', `return 'done'`, '0'] })
  await new Promise((resolve) => setTimeout(resolve, 32_000)) // nobody waits for longer
  line.goOn()
  await pushed
  expect((await typed).result).toMatchObject({ reply: expect.anything() })
  void line.stall()
  // Now no typed command is under way, so the same silence counts as a lost connection.
  expect(await lossOf(push('silent'))).toBe(CONNECTION_LOST)
  line.goOn()
  await push('silent')
})

test('after a failover, the second attempt reaches the server that took over', async () => {
  const [before, after] = await Promise.all([startOwnRedis(), startOwnRedis()])
  const [old, successor] = await Promise.all([openRedis(before), openRedis(after)])
  // A copy that the relay is given as its target. Changing it in place later sends new connections
  // to the other server, as a name that now resolves elsewhere would.
  const named = { ...before }
  const relay = await startRedisRelay(named)
  await worker.ask('connect', { config: redisConfig(relay.address) })
  await push()
  // Makes the old master a replica, which refuses writes with READONLY.
  await old.replicaof(after.host, after.port)
  Object.assign(named, after)
  await expect(push()).rejects.toThrow('READONLY')
  await push()
  // The first push went to the old server and the second was refused, so only the third is here.
  expect(await successor.llen('list')).toBe(1)
})

test('a server that goes away is reported', async () => {
  const relay = await startRedisRelay(servers.redis)
  await worker.ask('connect', { config: redisConfig(relay.address, { database: '2' }) })
  relay.stop()
  expect(await lossOf(worker.ask('redisScan', {}))).toBe(CONNECTION_LOST)
  expect(await lossOf(push())).toBe(CONNECTION_LOST)
  await expect(push()).rejects.toThrow('the server does not answer')
  // The first test left two elements, so neither of the pushes above has arrived.
  expect(await redis.llen('list')).toBe(2)
})
