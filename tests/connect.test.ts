// A newcomer gets connected: with the keyboard alone, with a URL, and through an SSH server.

import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { createPostgresDatabase, servers } from './support/servers'

declare const ketrel: KetrelApi

let app: RunningApplication
let database: string
const { port, user, password } = servers.postgres18

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
})
beforeEach(async () => {
  app = await startApplication()
  await app.page.locator('#conn-host').waitFor() // shown at once, since nothing is saved yet
})
afterEach(() => app.quit())

const openDatabase = async () => {
  const { rows } = await app.page.evaluate(() => ketrel.query.run('SELECT current_database()'))
  return rows[0]?.[0]
}
const savedNames = () =>
  app.page.evaluate(async () => (await ketrel.vault.list()).map(({ name }) => name))

test('with the keyboard alone, after a wrong password', async () => {
  const { keyboard } = app.page
  const next = async (text: string) => {
    await keyboard.press('Tab')
    await keyboard.type(text)
  }
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.id)).toBe('conn-host')
  await next(String(port))
  await next(database)
  await next(user)
  await next('wrong')
  await keyboard.press('Enter')
  await app.page.getByRole('heading', { name: 'The password was rejected' }).waitFor()
  await expect.poll(() => app.page.evaluate(() => document.activeElement?.id)).toBe('conn-password')
  expect(await savedNames()).toEqual([])

  await keyboard.type(password) // over the wrong one
  await keyboard.press('Enter')
  await expect.poll(savedNames).toEqual([`${database} on localhost`])
  await expect.poll(openDatabase).toBe(database)
})

test('with a pasted URL, through an SSH server that has to be confirmed', async () => {
  const { page } = app
  const url = `postgres://${user}:${password}@localhost:${port}/${database}`
  await page.evaluate((url) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', url)
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.body.dispatchEvent(paste)
  }, url)
  await expect.poll(() => page.locator('#conn-db').inputValue()).toBe(database)
  // A URL on the screen never shows the password.
  expect(await page.getByLabel('Connection URL').inputValue()).not.toContain(password)

  const { ssh } = servers
  await page.getByLabel('Connect through').click()
  await page.getByLabel('SSH server').fill(`${ssh.user}@${ssh.host}:${ssh.port}`)
  await page.getByLabel('Log in with').click()
  await page.getByRole('option', { name: 'Key file' }).click()
  await page.locator('#ssh-key-file').fill(ssh.privateKeyFile)

  const connect = () => page.getByRole('button', { name: 'Connect', exact: true }).click()
  await connect()
  await page.getByRole('button', { name: 'Don’t connect' }).click()
  await page.getByRole('heading', { name: 'The SSH server was not confirmed' }).waitFor()
  await connect()
  await page.getByRole('button', { name: 'Trust and connect' }).click()
  await expect.poll(savedNames).toHaveLength(1)
  await expect.poll(openDatabase).toBe(database)
})
