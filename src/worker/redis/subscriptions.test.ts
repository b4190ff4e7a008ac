import { expect, onTestFinished, test, vi } from 'vitest'
import { redisConfig } from '../../../tests/support/redis'
import { servers } from '../../../tests/support/servers'
import { RedisConnections } from './connections'
import { openOnNodes } from './open-on-nodes'
import { Subscriptions } from './subscriptions'

vi.mock(import('./open-on-nodes'), { spy: true })

test('a look for new masters that outlives its connection opens nothing with the next one', async () => {
  const connections = new RedisConnections()
  const subscriptions = new Subscriptions(connections)
  onTestFinished(() => {
    subscriptions.end()
    connections.disconnect()
  })
  await connections.connect(redisConfig(servers.redisCluster[0]!))
  await subscriptions.subscribe('__keyevent@0__:set', false)
  const masters = await connections.useNodes(undefined, async (nodes) => nodes)

  let answer = (_: unknown) => {}
  const answered = new Promise<unknown>((resolve) => (answer = resolve))
  const look = vi.spyOn(connections, 'useNodes').mockReturnValueOnce(answered)
  await expect.poll(() => look.mock.calls).toHaveLength(1)
  vi.mocked(openOnNodes).mockClear()
  subscriptions.end()
  await connections.connect(redisConfig(servers.redis))
  answer(masters)
  await subscriptions.subscribe('news', false) // has its turn after the look
  expect(openOnNodes).not.toHaveBeenCalled()
})
