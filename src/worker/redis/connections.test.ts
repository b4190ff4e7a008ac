/*
 * Checks when borrowed connections close, and when a silent line counts as lost, against real
 * servers. The first two tests share one `RedisConnections`, connected anew to database 4 before
 * each test, so work on database 5 needs a second connection. The last test opens its own
 * connections through a slowed relay.
 */
import { afterAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { redisConfig } from '../../../tests/support/redis'
import { startRelay } from '../../../tests/support/relay'
import { servers } from '../../../tests/support/servers'
import { send } from './commands'
import { RedisConnections } from './connections'

const connections = new RedisConnections()
beforeEach(() => connections.connect(redisConfig(servers.redis, { database: '4' })))
afterAll(() => connections.disconnect())

test('the connection to another database closes after five minutes without use', async () => {
  // Moves the clock that `closeIdle` compares with `lastUsed`, so that nobody has to wait.
  const inMinutes = (minutes: number) => connections.closeIdle(Date.now() + minutes * 60_000)
  await connections.use(5, async () => {
    expect(await inMinutes(60)).toBe(0) // a long walk must not lose its connection
  })
  expect(await inMinutes(4.9)).toBe(0)
  expect(await inMinutes(5)).toBe(1)
  expect(await inMinutes(60)).toBe(0) // the connection's own database stays open
})

test('a connection that is still opening when the session ends belongs to nobody', async () => {
  const work = async () => 'done'
  // The second call finds the entry that the first one left, so both wait for the same opening
  // client.
  const [first, second] = [connections.use(5, work), connections.use(5, work)]
  connections.disconnect()
  await expect(first).rejects.toThrow('not connected')
  await expect(second).rejects.toThrow('not connected')
  await expect(connections.use(5, work)).rejects.toThrow('not connected')
})

test('a large value gets through a slow line, although the server is silent for 18 s', async () => {
  const sent = (['redis', 'redisTls'] as const).map(async (server) => {
    const { port, stop } = await startRelay(servers[server], 0, { bytesPerSecond: 500_000 })
    onTestFinished(stop)
    const far = new RedisConnections()
    onTestFinished(() => far.disconnect())
    const tls = server === 'redisTls' && { ssl: true, tls: { mode: 'require' as const } }
    const address = { ...servers[server], host: '127.0.0.1', port }
    await far.connect(redisConfig(address, { ...tls }))
    // 9,000,000 bytes at 500,000 a second take 18 s, longer than the 15 s of silence allowed. Only
    // the shrinking send queue shows that the line is alive.
    const value = 'x'.repeat(9_000_000)
    return String(await far.use(0, (client) => send(client, ['SET', 'large', value, 'EX', '60'])))
  })
  expect(await Promise.all(sent)).toEqual(['OK', 'OK'])
})
