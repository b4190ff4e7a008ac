// The health screens of Redis and OpenSearch say what is wrong with a server, and what it would not tell.

import { Redis } from 'ioredis'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { connectToOpenSearch } from './support/connect-to-opensearch'
import { connectToRedis } from './support/connect-to-redis'
import { startOpenSearch } from './support/opensearch-server'
import { openRedis, redisConfig } from './support/redis'
import { servers } from './support/servers'

/**
 * Exists in the page and not in the test process, so it can be used just inside page.evaluate().
 */
declare const ketrel: KetrelApi

const DATABASE = 7

let app: RunningApplication
// Each test has a window of its own, so connections and settings do not carry over.
beforeEach(async () => {
  app = await startApplication()
})
afterEach(() => app.quit())

/**
 * exact counts for names given as text. For a pattern it has no effect, hence the ^ in those
 * below.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
const section = (name: string) => app.page.getByRole('region', { name, exact: true })
const openHealth = () => button('Health advisor').last().click()

test('Redis: big and hot keys are found, and a client is disconnected once the user agrees', async () => {
  const { page } = app
  const server = servers.redisSentinel.master // whose policy no other test relies on
  const redis = await openRedis(server, DATABASE)
  // Redis counts how often a key is used just under an LFU policy, and hot keys are found from
  // that. The policy holds for the whole server, so it is put back, while flushdb empties the one
  // database.
  await redis.config('SET', 'maxmemory-policy', 'allkeys-lfu')
  onTestFinished(async () => {
    await redis.config('SET', 'maxmemory-policy', 'noeviction')
    await redis.flushdb()
  })
  // Writing one byte at an offset of 2 MiB makes Redis fill the space before it, which gives a
  // value of 2,097,153 bytes without sending them.
  await redis.setrange('video*:1', 2 * 1024 ** 2, 'x')
  await redis.set('plain', 'x')
  const { host, port, password } = server
  // Without a retry a killed client ends for good, and its status can be awaited. Otherwise it
  // would come back under another id.
  const mailer = new Redis({ host, port, password, retryStrategy: () => null })
  onTestFinished(() => mailer.disconnect())
  const id = String(await mailer.client('ID'))

  await page.evaluate(() => ketrel.settings.set({ safeModeDefault: 'confirm-writes' }))
  await page.reload()
  await connectToRedis(page, redisConfig(server, { database: String(DATABASE) }))
  await openHealth()
  await button('Run sample').click()
  await section('Big keys').getByText('video*:1 (string) uses').waitFor()
  await section('Hot keys').getByText('Hottest: ').waitFor()
  // Keys without a prefix, like plain, have no pattern in common, so this group offers none to
  // search by. That of video* does, and the next sample then takes one key of the two.
  await button(/^\(no prefix\) — /).press('Enter')
  await expect.poll(() => button('Use as MATCH').count()).toBe(0)
  await button(/^video\* — /).click()
  await button('Use as MATCH').click()
  await button('Run sample').click()
  await page.getByText('1 keys sampled').waitFor()

  await button(`Kill client ${id}…`).click()
  const question = page.getByRole('dialog', { name: `Kill client ${id}?` })
  await question.getByRole('button', { name: 'Cancel' }).click()
  // An answer on the same connection shows that Cancel has left it alone.
  expect(await mailer.ping()).toBe('PONG')
  await button(`Kill client ${id}…`).click()
  // The exact name is that of the button in the dialog. The one in the list also has the id and an
  // ellipsis.
  await button('Kill client').click()
  await expect.poll(() => mailer.status).toBe('end')
  await question.waitFor({ state: 'hidden' })
  await button(`Kill client ${id}…`).waitFor({ state: 'detached' })
})

test('Redis: what a cluster node shows, and no killing on a read-only connection', async () => {
  const { page } = app
  await connectToRedis(page, redisConfig(servers.redisCluster[0]!, { readOnly: true }))
  await openHealth()
  await page.getByText('those of the first node of the cluster').waitFor()
  await section('Memory').getByText('(no limit)').waitFor()
  // The button is there on a read-only connection, but cannot be pressed.
  expect(
    await button(/^Kill client/)
      .first()
      .isDisabled(),
  ).toBe(true)
})

test('OpenSearch: a refused check says which right is missing, and the others are shown', async () => {
  const { page } = app
  const disk = { shards: '9', 'disk.percent': '97', 'disk.used': '97', 'disk.total': '100' }
  const { config, answers, lastAsked } = await startOpenSearch([
    [/_cat\/allocation$/, { json: [{ node: 'node-1', ...disk }] }],
    [/_nodes\/hot_threads$/, { text: '::: {node-1}{x}\n', type: 'text/plain' }],
  ])
  await connectToOpenSearch(page, config)
  // Placed in front of the other answers, and after connecting, so that the refusal meets the
  // health screen and not the connection.
  answers.unshift([/_cluster\/health$/, { status: 403, json: { error: { reason: 'no' } } }])
  await openHealth()
  await page.getByText('node-1 is past the flood-stage watermark (97% used)').waitFor()
  await section('Hot threads').getByText('1 node(s) sampled').waitFor()
  const cluster = section('Cluster health and unassigned shards')
  await expect.poll(() => cluster.innerText()).toMatch(/needs cluster monitor permission\s+403 on/)
  // With the health of the cluster refused, there is no known unassigned shard to explain, and the
  // server must not be asked about one.
  expect(lastAsked(/allocation\/explain/)).toBeUndefined()
})
