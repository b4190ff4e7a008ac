// What the top bar is for: knowing where one is, getting elsewhere, and coming back after a loss.

import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { newDataFolder, startApplication, type RunningApplication } from './support/application'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { postgresConfig } from './support/worker'

let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    'CREATE SCHEMA archive; CREATE TABLE orders AS SELECT 1 AS id',
  )
  const shop = { ...postgresConfig('postgres18', database), id: 'shop', name: 'Shop' }
  const folder = newDataFolder()
  const first = await startApplication(folder)
  await first.page.evaluate(async (config) => {
    await ketrel.vault.save({ ...config, id: 'replica', name: 'Replica', port: 1 })
    await ketrel.vault.save(config)
    await ketrel.settings.set({
      connectionTags: { [config.id]: 'prod' },
      lastConnectionId: config.id,
      autoConnectOnLaunch: true,
    })
  }, shop)
  await first.quit()
  app = await startApplication(folder)
})
afterAll(() => app.quit())

const bar = () => app.page.getByRole('banner')

test('it says where the user is, and keeps the name in a narrow window', async () => {
  const { page } = app
  await expect
    .poll(() => bar().innerText())
    .toMatch(/PostgreSQL 18.*No TLS.*Shop.*public.*query-1\.sql.*PROD/s)
  await page.setViewportSize({ width: 600, height: 600 })
  // Of the database's long name there would be a letter.
  await expect.poll(() => bar().innerText()).not.toMatch(/No TLS|PostgreSQL|test_/)
  await expect.poll(() => bar().innerText()).toMatch(/Shop.*PROD/s)
  await page.setViewportSize({ width: 1440, height: 900 })
  await expect.poll(() => bar().innerText()).toContain('No TLS')
})

test('production asks before it loses data, and nothing runs after a Cancel', async () => {
  const { page } = app
  const count = () =>
    page.evaluate(async () => (await ketrel.query.run('SELECT count(*)::int FROM orders')).rows[0])
  const question = page.getByRole('dialog', { name: 'Run destructive query on production?' })
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.type('truncate orders')
  await page.keyboard.press('Control+Enter')
  await question.waitFor()
  await page.keyboard.press('Enter') // the focus is on Cancel
  await question.waitFor({ state: 'detached' })
  await expect.poll(() => count()).toEqual([1])
  await page.keyboard.press('Control+Enter')
  await question.getByRole('button', { name: 'Run anyway' }).click()
  await expect.poll(count).toEqual([0])
})

test('a transaction that the server has aborted can still be rolled back', async () => {
  const { page } = app
  const placesOf = (names: string[]) =>
    Promise.all(names.map(async (name) => (await bar().getByLabel(name).boundingBox())?.x))
  const fixed = ['Switch connection or database', 'Open anything', 'Reload schema']
  const places = await placesOf(fixed)
  await page.keyboard.press('Control+t')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.insertText('begin; select 1 / 0')
  await page.keyboard.press('Control+Shift+Enter')
  await bar().getByText('Transaction failed').waitFor()
  expect(await placesOf(fixed)).toEqual(places) // a click may be on its way to them
  await expect.poll(() => bar().getByLabel('Commit transaction').count()).toBe(0)
  await bar().getByLabel('Roll back transaction').click()
  await bar().getByText('Transaction failed').waitFor({ state: 'detached' })
  expect(await page.evaluate(async () => (await ketrel.query.run('SELECT 1')).rows)).toEqual([[1]])
})

test('a lost session comes back by itself', async () => {
  const worker = execFileSync('pgrep', ['-P', `${app.process.pid}`, '-f', 'ketrel-db-worker'])
  // The countdown lasts two seconds, which a test on a busy machine can sleep through.
  const said = await bar().evaluateHandle((element) => {
    const texts: string[] = []
    const changes = { childList: true, characterData: true, subtree: true }
    new MutationObserver(() => texts.push(element.textContent)).observe(element, changes)
    return texts
  })
  process.kill(Number(worker), 'SIGKILL')
  await expect
    .poll(async () => (await said.jsonValue()).join('\n'))
    .toContain('Connection to Shop lost — retrying in 2s')
  await bar().getByText('PROD').waitFor()
})

test('another connection is found and opened with the keyboard, and a failure explained', async () => {
  const { page } = app
  await bar().getByRole('button', { name: 'Switch connection or database' }).focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('repl')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Nothing is listening on this port').waitFor()
  await bar().getByRole('button', { name: 'Not connected — click to connect to Shop' }).click()
  await bar().getByText('PROD').waitFor()
})
