// The top bar never names another schema than the one in which SQL runs: whoever trusts it changes that schema's tables.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { newDataFolder, startApplication, type RunningApplication } from './support/application'
import { startRelay, type Relay } from './support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'
import { postgresConfig } from './support/worker'

let app: RunningApplication
let database: string
let far: Relay
const role = `clerk_${process.pid}`

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE SCHEMA chinook; CREATE SCHEMA office;
     CREATE TABLE customer AS SELECT 0 AS changed; CREATE TABLE chinook.customer AS SELECT 0 AS changed;
     CREATE ROLE ${role} LOGIN SUPERUSER PASSWORD 'x'; ALTER ROLE ${role} SET search_path = office, public`,
  )
  far = await startRelay(servers.postgres18, 0, { delayMs: 150 })
  const connections = [
    { id: 'far', name: 'Far', host: '127.0.0.1', port: far.port },
    { id: 'clerk', name: 'Clerk', user: role, password: 'x' },
    { id: 'pool', name: 'Pool', ...servers.pgbouncer.transaction },
  ].map((settings) => postgresConfig('postgres18', database, settings))
  const folder = newDataFolder()
  const first = await startApplication(folder)
  await first.page.evaluate(async (configs) => {
    for (const config of configs) await ketrel.vault.save(config)
    await ketrel.settings.set({ lastConnectionId: 'far', autoConnectOnLaunch: true })
  }, connections)
  await first.quit()
  app = await startApplication(folder)
  await app.page.locator('.monaco-editor .view-lines').waitFor()
})
afterAll(async () => {
  await app?.quit()
  far?.stop()
  await runOnPostgres('postgres18', database, `DROP ROLE ${role}`)
})

const bar = () => app.page.getByRole('banner')
const runHere = () => bar().getByRole('button', { name: 'Run SQL here' })
const says = (text: string) =>
  expect.poll(async () => (await bar().innerText()).replace(/\s+/g, ' ')).toContain(text)
const type = async (sql: string, key = 'Control+Enter') => {
  const { page } = app
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(sql)
  await page.keyboard.press(key)
}
const list = async (schema: string) => {
  await bar().getByTitle('Switch schema').click()
  await app.page.getByRole('option', { name: schema }).click()
}
const connectTo = async (name: string) => {
  await bar().getByRole('button', { name: 'Switch connection or database' }).click()
  await app.page.getByRole('menuitem', { name: new RegExp(`^${name}`) }).click()
  await says(name)
}
const changed = () =>
  runOnPostgres(
    'postgres18',
    database,
    'SELECT p.changed AS public, c.changed AS chinook FROM customer p, chinook.customer c',
  )

test('choosing a schema lists it, and only a press lets SQL run there', async () => {
  await list('chinook')
  await says('chinook · SQL runs in public')
  await type('UPDATE customer SET changed = changed + 1 WHERE changed < 9')
  await expect.poll(changed).toEqual([{ public: 1, chinook: 0 }])
  await app.page.getByText(/1 row/).first().waitFor() // until then the press is refused, and says why
  await runHere().click()
  await type('UPDATE customer SET changed = changed + 1 WHERE changed < 9') // does not wait for the bar
  await expect.poll(changed).toEqual([{ public: 1, chinook: 1 }])
  await runHere().waitFor({ state: 'detached' })
  await type('SHOW search_path')
  await app.page.getByRole('gridcell', { name: 'chinook, "$user", public' }).waitFor()
})

test('a transaction, a dump and a lost connection change it, and the bar says so', async () => {
  await type('BEGIN; SET search_path = office; SELECT 1', 'Control+Shift+Enter')
  await says('chinook · SQL runs in office')
  await type('SELECT 1 / 0')
  await says('Transaction failed')
  await runHere().click()
  await app.page.getByRole('alert').getByText('Roll it back first').waitFor()
  await app.page.keyboard.press('Escape')
  await bar().getByLabel('Roll back transaction').click()
  await runHere().waitFor({ state: 'detached' })

  await type(`SELECT pg_catalog.set_config('search_path', '', false)`)
  await says('chinook · SQL runs in no schema')
  far.cut()
  await type('SELECT 4711')
  await app.page.getByRole('gridcell', { name: '4711' }).waitFor()
  await says('chinook · SQL runs in no schema')
  await runHere().click()
  await runHere().waitFor({ state: 'detached' })
})

test('a Safe Run that waits and a pooler keep it, and the bar says why', async () => {
  const { page } = app
  await list('public')
  await says('public · SQL runs in chinook')
  await type('UPDATE customer SET changed = 7 WHERE changed < 9', 'Control+a')
  await page.getByRole('button', { name: 'Safe Run' }).click()
  await page.getByRole('button', { name: /^Commit/ }).waitFor()
  await runHere().click()
  await page.getByRole('alert').getByText('A Safe Run is waiting for your decision').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Roll back' }).click()
  await page
    .getByText(/rolled back/i)
    .first()
    .waitFor()

  await connectTo('Pool')
  await list('chinook')
  await says('chinook · SQL runs in public')
  await runHere().click()
  await page.getByRole('alert').getByText('SET was not sent').waitFor()
  await page.keyboard.press('Escape')
})

test('a role with a path of its own starts there, whatever was listed last', async () => {
  await connectTo('Clerk')
  await says('Clerk : ')
  await expect.poll(() => bar().innerText()).toContain('office')
  await list('chinook')
  await says('chinook · SQL runs in office')
  await connectTo('Far')
  await connectTo('Clerk')
  await says('chinook · SQL runs in office')
})
