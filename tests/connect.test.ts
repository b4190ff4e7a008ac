// A newcomer gets connected: with the keyboard alone, with a URL, through an SSH server, and after what
// goes wrong on the way.

import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { createMariaDbDatabase } from './support/mariadb'
import { startPasswordSshServer } from './support/password-ssh-server'
import { startRelay } from './support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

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

const openDatabase = async (sql = 'SELECT current_database()') => {
  await app.page.getByRole('textbox', { name: 'SQL editor' }).waitFor()
  const { rows } = await app.page.evaluate((sql) => ketrel.query.run(sql), sql)
  return rows[0]?.[0]
}
const savedNames = () =>
  app.page.evaluate(async () => (await ketrel.vault.list()).map(({ name }) => name))
const focused = () =>
  app.page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent.trim())
const hasFocus = (idOrText: string) => expect.poll(focused).toBe(idOrText)
const next = async (text: string) => {
  await app.page.keyboard.press('Tab')
  await app.page.keyboard.type(text)
}

test('with the keyboard alone, after a wrong password', async () => {
  const { keyboard } = app.page
  await hasFocus('conn-host')
  await next(String(port))
  await next(database)
  await next(user)
  await next('wrong')
  await keyboard.press('Enter')
  await app.page.getByRole('heading', { name: 'The password was rejected' }).waitFor()
  await hasFocus('conn-password')
  expect(await savedNames()).toEqual([])

  await keyboard.type(password) // replaces the wrong password
  await keyboard.press('Enter')
  await expect.poll(savedNames).toEqual([`${database} on localhost`])
  expect(await openDatabase()).toBe(database)
  await app.page.getByText('No TLS', { exact: true }).waitFor({ state: 'attached' }) // the server has none

  await keyboard.press('Control+k')
  await app.page.getByRole('dialog').getByRole('combobox').waitFor()
  await keyboard.type('new connection')
  await keyboard.press('Enter')
  await hasFocus('conn-host')
  await keyboard.type('127.0.0.1') // replaces the proposed one
  const host = () => app.page.locator('#conn-host').inputValue()
  await expect.poll(host).toBe('127.0.0.1')
  await app.page.getByRole('button', { name: 'Start over' }).click()
  await keyboard.type('10.0.0.1')
  await expect.poll(host).toBe('10.0.0.1')
})

test('a test that fails while one types elsewhere leaves the password alone', async () => {
  const { page } = app
  const relay = await startRelay(servers.postgres18, 0, { delayMs: 150 })
  await page.getByLabel('Port').fill(String(relay.port))
  await page.getByLabel('Password').fill('wrong')
  await page.getByRole('button', { name: 'Test connection' }).click()
  await page.getByLabel('Name', { exact: true }).click()
  await page.getByRole('heading', { name: 'The password was rejected' }).waitFor()
  await page.keyboard.type('Shop')
  expect(await page.getByLabel('Name', { exact: true }).inputValue()).toBe('Shop')
  expect(await page.getByLabel('Password').inputValue()).toBe('wrong')
  relay.stop()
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
  await page.getByLabel('Connection URL').fill(url.replace(`:${password}`, '')) // the password stays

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
  expect(await openDatabase()).toBe(database)
})

test('a stored password goes through no other tunnel than its own, but through that of a copy', async () => {
  const { page } = app
  const ssh = await startPasswordSshServer()
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Database').fill(database)
  await page.locator('#conn-password').fill(password)
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Leave it empty to keep the stored password.').waitFor()

  await page.getByLabel('Connect through').click()
  await page.getByLabel('SSH server').fill(ssh.address)
  await page.getByLabel('Log in with').click()
  await page.getByRole('option', { name: 'Password' }).click()
  await page.locator('#ssh-password').fill(ssh.password)
  await page.getByText('Type it again.').waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Trust and connect' }).click()
  await hasFocus('conn-password')
  await page.keyboard.type(password)
  await page.keyboard.press('Enter')
  expect(await openDatabase()).toBe(database)

  await page.evaluate(async () => {
    const [saved] = await ketrel.vault.list()
    await ketrel.vault.connectById((await ketrel.vault.duplicate(saved!.id)).id)
  })
})

test('edits do not follow a connection to the same address behind another SSH server', async () => {
  const { page } = app
  const sql = `CREATE TABLE notes (id int PRIMARY KEY, name text); INSERT INTO notes VALUES (1, 'old')`
  await runOnPostgres('postgres15', 'postgres', `CREATE DATABASE ${database}`)
  for (const server of ['postgres18', 'postgres15'] as const) {
    await runOnPostgres(server, database, sql)
  }
  const first = await startPasswordSshServer()
  const second = await startPasswordSshServer(servers.postgres15)
  const question = page.getByRole('dialog', { name: 'Uncommitted edits' })
  const typeLogin = async (address: string) => {
    await page.getByLabel('SSH server').fill(address)
    await page.locator('#ssh-password').fill(first.password)
    await page.locator('#conn-password').fill(password)
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
  }

  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Database').fill(database)
  await page.getByLabel('Connect through').click()
  await page.getByLabel('Log in with').click()
  await page.getByRole('option', { name: 'Password' }).click()
  await typeLogin(first.address)
  await page.getByRole('button', { name: 'Trust and connect' }).click()
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('notes')
  await page.keyboard.press('Enter')
  await page.getByRole('gridcell', { name: 'old' }).waitFor()
  await page.getByRole('button', { name: 'Click to allow edits.' }).click()
  await page.getByRole('gridcell', { name: 'old' }).click()
  await page.keyboard.type('new')
  await page.keyboard.press('Enter')
  await page.getByRole('gridcell', { name: 'new' }).waitFor()

  const pointTo = async ({ address }: { address: string }) => {
    await page.getByRole('button', { name: 'Switch connection or database' }).click()
    await page.getByRole('menuitem', { name: /^Edit / }).click()
    await typeLogin(address)
  }
  await pointTo(second)
  await page.getByRole('button', { name: 'Trust and connect' }).click()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await pointTo(first)
  await page.getByRole('gridcell', { name: 'new' }).waitFor()
  expect(await question.count()).toBe(0)
})

test('to MariaDB through a tunnel with the keyboard alone, but not after the server’s key changed', async () => {
  const { page } = app
  const { keyboard } = page
  const { mariadb, ssh } = servers
  const name = await createMariaDbDatabase()
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.press(key)
  }
  await hasFocus('conn-host')
  await press('Shift+Tab', 'Shift+Tab', 'Shift+Tab', 'Shift+Tab', 'ArrowRight')
  await hasFocus('MySQL')
  await press('Tab', 'Tab', 'Tab')
  for (const text of [mariadb.host, String(mariadb.port), name, mariadb.user, mariadb.password]) {
    await next(text)
  }
  await press('Tab', 'Tab', 'Tab', 'Space') // past TLS and its further options
  await keyboard.type(`${ssh.user}@${ssh.host}:${ssh.port}`)
  await next('k') // Key file
  await hasFocus('ssh-login')
  await next(`${ssh.privateKeyFile}.pub`)
  await press('Enter')
  await page.getByRole('heading', { name: 'This is the public half of the key' }).waitFor()
  await hasFocus('ssh-key-file')
  await keyboard.type(ssh.privateKeyFile)
  await press('Enter')
  await hasFocus('Don’t connect')
  await press('Tab', 'Enter')
  expect(await openDatabase('SELECT database()')).toBe(name)

  const store = new Database(join(app.dataFolder, 'ketrel.db'))
  store.exec(
    `UPDATE settings SET value = replace(value, 'AAAAC3', 'BBBBC3') WHERE key = 'sshKnownHosts'`,
  )
  store.close()
  const reconnecting = page.evaluate(async () => {
    const [saved] = await ketrel.vault.list()
    return ketrel.vault.connectById(saved!.id).then(() => 'connected', String)
  })
  await page.getByRole('heading', { name: 'The SSH server shows another key' }).waitFor()
  await hasFocus('Don’t connect')
  await press('Enter')
  expect(await reconnecting).toContain('no longer has the key that you trusted')
})

test('in the smallest window, a failure from the list and a test are told in sight', async () => {
  const { page } = app
  const isInSight = (text: string | RegExp) =>
    page.getByText(text, { exact: true }).evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
  await page.setViewportSize({ width: 960, height: 600 })
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Password').fill('wrong')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: /^postgres on localhost/ }).dblclick()
  await hasFocus('conn-password')
  expect(await isInSight('The password was rejected')).toBe(true)
  expect(await isInSight('The password was rejected.')).toBe(true) // under its field

  await page.keyboard.type(password)
  await page.getByRole('button', { name: 'Test connection' }).press('Enter')
  expect(await isInSight(/^Connected in/)).toBe(true)
  expect(await focused()).toBe('Test connection')
})

test('a double click on a dead connection opens no other, and its notes can be read', async () => {
  const { page } = app
  await page.evaluate(async () => {
    for (const name of ['prod', 'dead', 'further one']) {
      const server = { host: '127.0.0.1', port: 1, user: 'ann', password: '', database: name }
      await ketrel.vault.save({ id: name, name, engine: 'postgres', ssl: false, ...server })
    }
  })
  await page.reload()
  const row = page.getByRole('button', { name: /^dead/ })
  const place = await row.boundingBox()
  await row.dblclick()
  await page.getByRole('heading', { name: 'Nothing is listening on this port' }).waitFor()
  expect(await row.boundingBox()).toEqual(place)

  await row.focus()
  await app.pressKeys('shift+F10')
  await page.getByRole('menuitem', { name: 'Database memory…' }).click()
  await page.getByRole('heading', { name: 'Memory for dead' }).waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(focused).toMatch(/^dead/)
})
