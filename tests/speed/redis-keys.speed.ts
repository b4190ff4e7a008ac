// A hundred thousand listed keys scroll like a hundred.
import { test } from 'vitest'
import { startApplication } from '../support/application'
import { connectToRedis } from '../support/connect-to-redis'
import { holdScrolling } from '../support/measure'
import { openRedis, redisConfig } from '../support/redis'
import { servers } from '../support/servers'

const DATABASE = 8
const KEYS = 100_000

test('scrolling among 100,000 keys', async () => {
  const redis = await openRedis(servers.redis, DATABASE)
  const names = Array.from({ length: KEYS }, (_, n) => [`session:${n}`, 'x'])
  // Each round takes 10,000 pairs off the front of the list and flattens them to key, value, key,
  // value, as MSET expects. Ten rounds empty it, and no single command grows too large.
  while (names.length > 0) await redis.mset(names.splice(0, 10_000).flat())

  const app = await startApplication()
  const { page } = app
  await connectToRedis(page, redisConfig(servers.redis, { database: String(DATABASE) }))
  const more = page.getByRole('button', { name: 'Load more keys' })
  const all = page.getByText('100,000 keys', { exact: true })
  // Loads batch after batch until the full count is shown. The button may be disabled or gone in
  // between; a failed look counts as not enabled, and the loop looks again.
  while (!(await all.isVisible())) if (await more.isEnabled().catch(() => false)) await more.click()
  const tree = page.getByRole('tree', { name: 'Redis keys' })
  // At 60 frames a second, 50 px a frame make 3,000 px a second.
  await holdScrolling(tree, 'down by 3,000 px a second', { top: 50 })
  await holdScrolling(tree, 'dragging the scroll bar', { top: 2_400 })
  await app.quit()
})
