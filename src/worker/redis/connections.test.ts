import { afterAll, beforeEach, expect, test } from 'vitest'
import { redisConfig } from '../../../tests/support/redis'
import { servers } from '../../../tests/support/servers'
import { RedisConnections } from './connections'

const connections = new RedisConnections()
beforeEach(() => connections.connect(redisConfig(servers.redis, { database: '4' })))
afterAll(() => connections.disconnect())

test('the connection to another database closes after five minutes without use', async () => {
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
  const [first, second] = [connections.use(5, work), connections.use(5, work)]
  connections.disconnect()
  await expect(first).rejects.toThrow('not connected')
  await expect(second).rejects.toThrow('not connected')
  await expect(connections.use(5, work)).rejects.toThrow('not connected')
})
