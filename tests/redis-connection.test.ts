// Connects to Redis through the form, where a list of sentinels may bring its own login, and hears messages.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi, KetrelEvents } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { servers } from './support/servers'

declare const ketrel: KetrelApi
declare const ketrelEvents: KetrelEvents

let app: RunningApplication
beforeAll(async () => {
  app = await startApplication()
})
afterAll(() => app?.quit())

test('the login for sentinels is never shown or stored with the host', async () => {
  const { page } = app
  const { port, user, password, master } = servers.redisSentinel
  const address = `127.0.0.1:${port}/${encodeURIComponent(master.name)}`
  await page.getByRole('radio', { name: 'Redis' }).click()
  await page.getByLabel('Host').fill(`sentinel://${user}:${password}@${address}`)
  await page.locator('#conn-password').fill(master.password)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.getByRole('button', { name: 'Move it there' }).click()
  await page.getByRole('button', { name: 'Connect', exact: true }).click()

  const overview = () => page.evaluate(() => ketrel.redis.overview().catch(() => null))
  await expect.poll(overview).toMatchObject({ mode: 'sentinel' })
  const saved = await page.evaluate(() => ketrel.vault.list())
  expect(saved).toMatchObject([{ host: `sentinel://${address}`, redis: { sentinelUser: user } }])
  const texts = [await page.content(), JSON.stringify(saved)]
  for (const file of ['ketrel.db', 'ketrel.db-wal']) {
    texts.push(readFileSync(join(app.dataFolder, file), 'latin1'))
  }
  expect(texts.filter((text) => text.includes(password))).toEqual([])

  // The saved connection logs in to the sentinels with the stored login.
  await page.evaluate((id) => ketrel.vault.connectById(id), saved[0]!.id)
  expect(await overview()).toMatchObject({ mode: 'sentinel' })
})

test('messages of a channel reach the page', async () => {
  const message = await app.page.evaluate(async () => {
    const received = new Promise((resolve) => ketrelEvents.on('ketrel:redis:pubsub', resolve))
    await ketrel.redis.subscribe('news')
    await ketrel.redis.command(['PUBLISH', 'news', 'hello'])
    return received
  })
  expect(message).toMatchObject({ channel: 'news', message: 'hello', pattern: false })
})
