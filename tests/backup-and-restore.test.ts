// A database is backed up and restored in the window, with the machine's own pg_dump, pg_restore and psql.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { newDataFolder, startApplication, type RunningApplication } from './support/application'
import { chooseFile } from './support/choose-file'
import { paste } from './support/paste'
import { createPostgresDatabase, holdStatements, runOnPostgres, servers } from './support/servers'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-backups-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

let app: RunningApplication
let source: string
let target: string
const read = (database: string, sql: string) => runOnPostgres('postgres15', database, sql)

beforeAll(async () => {
  source = await createPostgresDatabase('postgres15')
  target = await createPostgresDatabase('postgres15')
  await read(
    source,
    `CREATE TABLE visits (day date, page text) PARTITION BY RANGE (day);
     CREATE TABLE visits_2026 PARTITION OF visits FOR VALUES FROM ('2026-01-01') TO ('2027-01-01');
     INSERT INTO visits VALUES ('2026-05-01', 'home'), ('2026-06-01', 'about');
     CREATE TABLE secrets (word text)`,
  )
  app = await startApplication()
  const { page } = app
  const { host, port, password } = servers.postgres15
  await page.getByLabel('Host').fill(host)
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Database').fill(source)
  await page.locator('#conn-password').fill(password)
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.locator('.monaco-editor .view-lines').waitFor()
})

async function open(command: string) {
  await app.page.keyboard.press('Control+k')
  await app.page.keyboard.type(command)
  await app.page.keyboard.press('Enter')
  return app.page.getByRole('dialog')
}
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })

async function chooseBackup(name: string): Promise<void> {
  const dialog = await open('Restore database')
  await chooseFile(app.page, join(folder, name), button('File…').click())
  await dialog.getByRole('combobox', { name: 'Database' }).click()
  await app.page.getByRole('option', { name: target }).click()
}

async function restore(): Promise<void> {
  await button('Restore…').dblclick() // only the next press confirms it
  await button(`Restore into "${target}"`).click()
}

test('a partitioned table is backed up by itself, with its rows, and restored elsewhere', async () => {
  const { page } = app
  const dialog = await open('Back up database')
  await dialog.getByRole('tab', { name: 'Tables' }).click()
  await expect.poll(() => button('Back up').isDisabled()).toBe(true)
  await dialog.getByRole('checkbox', { name: 'public.visits' }).click()
  await read(
    source, // as a job does every night, while Ketrel is open
    `CREATE TABLE visits_2027 PARTITION OF visits FOR VALUES FROM ('2027-01-01') TO ('2028-01-01');
     INSERT INTO visits VALUES ('2027-01-01', 'new')`,
  )
  await chooseFile(page, join(folder, 'visits.dump'), button('Browse…').click())
  await button('Back up').click()
  await dialog.getByText(/^Backup finished \(.* KB\)\.$/).waitFor()
  await page.keyboard.press('Escape')

  await chooseBackup('visits.dump')
  await restore()
  await dialog.getByText('Restore finished.').waitFor()
  await page.keyboard.press('Escape')
  const pages = await read(target, 'SELECT page FROM visits ORDER BY day')
  expect(pages).toEqual([{ page: 'home' }, { page: 'about' }, { page: 'new' }])
  expect(await read(target, `SELECT FROM pg_class WHERE relname = 'secrets'`)).toEqual([])
})

test('neither begins while it would wait for our own transaction', async () => {
  const { page } = app
  const runInEditor = async (sql: string) => {
    await page.locator('.monaco-editor .view-lines').click()
    await page.keyboard.press('Control+a')
    await paste(page, sql)
    await page.keyboard.press('Control+Enter')
  }
  await runInEditor('BEGIN')
  await button('Commit transaction').waitFor()
  await runInEditor('ALTER TABLE secrets ADD n int')
  await vi.waitUntil(
    async () =>
      (await read(source, `SELECT FROM pg_locks WHERE relation = 'secrets'::regclass`)).length > 0,
  )
  const dialog = await open('Back up database')
  await chooseFile(page, join(folder, 'held.dump'), button('Browse…').click())
  await button('Back up').click()
  await dialog.getByText('This would wait for your open transaction').waitFor()
  await page.keyboard.press('Escape')

  await chooseBackup('visits.dump')
  await dialog.getByRole('combobox', { name: 'Database' }).click()
  await page.getByRole('option', { name: source }).click()
  await button('Restore…').click()
  await button(`Restore into "${source}"`).click()
  await dialog.getByText('This would wait for your open transaction').waitFor()
  await page.keyboard.press('Escape')
  await button('Roll back transaction').click()
  await button('Commit transaction').waitFor({ state: 'detached' })
})

test('when Ketrel is killed, a restore in a single transaction leaves nothing', async () => {
  const held = await holdStatements('postgres15', target)
  const sql = `CREATE TABLE half (id int);\nSELECT ${held.wait};\nCREATE TABLE whole (id int);\n`
  writeFileSync(join(folder, 'slow.sql'), sql)
  await chooseBackup('slow.sql')
  await app.page.getByRole('checkbox', { name: /^Single transaction/ }).click()
  await restore()
  await expect.poll(held.count).toBe(1)
  await app.page.keyboard.press('Escape') // closes nothing while psql works
  await button('Cancel restore').waitFor()
  app.process.kill('SIGKILL')
  await app.ended
  await held.release()
  const sessions = `SELECT FROM pg_stat_activity WHERE datname = '${target}'`
  await vi.waitUntil(async () => (await read('postgres', sessions)).length === 0)
  expect(await read(target, `SELECT FROM pg_class WHERE relname IN ('half', 'whole')`)).toEqual([])
})

test('an open SQLite database is copied to another file', async () => {
  const path = join(folder, 'notes.db')
  new Database(path).exec('CREATE TABLE notes (text); INSERT INTO notes VALUES (1)').close()
  app = await startApplication(newDataFolder())
  const { page } = app
  await page.getByRole('radio', { name: 'SQLite' }).click()
  await chooseFile(page, path, page.locator('#conn-file').press('Enter'))
  await expect.poll(() => page.locator('#conn-file').inputValue()).toBe(path)
  await button('Connect').click()
  await page.locator('.monaco-editor .view-lines').waitFor()
  const dialog = await open('Export database file copy')
  await chooseFile(page, join(folder, 'copy.db'), button('Choose file and copy…').click())
  await dialog.getByText(/^Saved .* KB to/).waitFor()
  const copy = new Database(join(folder, 'copy.db'), { readonly: true })
  expect(copy.prepare('SELECT text FROM notes').pluck().all()).toEqual([1])
  copy.close()
  await app.quit()
})
