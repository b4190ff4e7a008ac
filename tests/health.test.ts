// The health screen finds what is wrong with a server, and mends it with the user's consent.

import pg from 'pg'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

declare const ketrel: KetrelApi

let app: RunningApplication
let database: string
const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await onServer(`CREATE TABLE customers (id int PRIMARY KEY);
    CREATE TABLE orders (id int, customer int REFERENCES customers);
    INSERT INTO orders VALUES (1), (1)`)
  await onServer(`CREATE UNIQUE INDEX CONCURRENTLY broken ON orders (id)`).catch(() => {})
  app = await startApplication()
  await app.page.evaluate(() => ketrel.settings.set({ auditAllConnections: true }))
  await connectInWindow(app.page, database)
  await app.page.locator('.monaco-editor .view-lines').waitFor()
})
afterAll(() => app?.quit())

const button = (name: string | RegExp) =>
  app.page.getByRole('button', { name, exact: name === 'Close' })
const dialog = (name: string) => app.page.getByRole('dialog', { name })
const run = () => app.page.getByRole('button', { name: 'Run', exact: true }).click()

test('a finding is mended, recorded, and gone from the next run', async () => {
  const { page } = app
  await button('Health advisor').last().click()
  await button(/Unused \/ duplicate indexes 1 to review/).click()
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Indexes')
  await button('Drop invalid index…').click()
  await dialog('Drop invalid index').getByText('DROP INDEX CONCURRENTLY').waitFor()
  await run()
  await dialog('Run this statement?').getByRole('button', { name: 'Run' }).click()
  await page.getByText('Drop invalid index: done.').waitFor()
  await button('Close').click()
  await page.getByText('No invalid indexes').waitFor()
  await page.getByText(/^updated .*(now|ago)$/).waitFor()
  expect(await onServer(`SELECT FROM pg_class WHERE relname = 'broken'`)).toEqual([])
  const audited = await page.evaluate(() => ketrel.audit.list({}))
  expect(audited).toMatchObject([{ source: 'health', outcome: 'ok' }])
})

test('a fix does not wait for our own transaction', async () => {
  const { page } = app
  await page.keyboard.press('Escape')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.type('BEGIN')
  await page.keyboard.press('Control+Enter')
  await button('Roll back transaction').waitFor()
  await button('Health advisor').last().click()
  await page.getByRole('tab', { name: 'Indexes' }).click()
  await button('Create index…').click()
  await run()
  await page.getByText('This would wait for your open transaction').waitFor()
  await button('Close').click()
  await button('Roll back transaction').click()
  await button('Roll back transaction').waitFor({ state: 'detached' })
})

test('a fix that takes too long can be cancelled', async () => {
  const { page } = app
  const writer = new pg.Client({ ...servers.postgres18, database })
  await writer.connect()
  onTestFinished(() => writer.end())
  await writer.query('BEGIN; INSERT INTO orders VALUES (3)') // the build waits for it
  await page.getByRole('tab', { name: 'Indexes' }).click()
  await button('Create index…').click()
  await run()
  const building = `SELECT FROM pg_stat_progress_create_index WHERE datname = current_database()`
  await vi.waitUntil(async () => (await onServer(building)).length > 0)
  await page.keyboard.press('Escape') // closes nothing while the server works
  await dialog('Create index').getByRole('button', { name: 'Cancel' }).click()
  await dialog('Create index')
    .getByText(/^Cancelled\./)
    .waitFor()
  expect(await onServer(building)).toEqual([])
  await button('Close').click()
  await page.getByText('public.orders_customer_idx is invalid').first().waitFor()
  await page.keyboard.press('Escape')
  await page.locator('.monaco-editor .view-lines').waitFor()
})
