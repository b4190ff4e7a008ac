// The server has ended the idle session while the user was away, and the next thing they do is to save. Far away, where
// everything takes 300 ms.

import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { atEnd } from './support/at-end'
import { commitInWindow } from './support/commit-in-window'
import { createMariaDbDatabase, runOnMariaDb } from './support/mariadb'
import { startRelay } from './support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

const engines = {
  PostgreSQL: async () => {
    const database = await createPostgresDatabase('postgres18')
    const onServer = async (sql: string) =>
      (await runOnPostgres('postgres18', database, sql)).map(Object.values)
    const endSessions = () =>
      onServer(`SELECT pg_terminate_backend(pid) FROM pg_stat_activity
        WHERE datname = current_database() AND application_name ~ '^ketrel'`)
    return { label: /^Postgre/, server: servers.postgres18, database, onServer, endSessions }
  },
  MariaDB: async () => {
    const database = await createMariaDbDatabase()
    const onServer = (sql: string) => runOnMariaDb(database, sql)
    const endSessions = async () => {
      const found = await onServer(
        `SELECT id FROM information_schema.processlist WHERE db = '${database}' AND id <> connection_id()`,
      )
      for (const [id] of found) await onServer(`KILL ${String(id)}`)
    }
    return { label: /^MySQL/, server: servers.mariadb, database, onServer, endSessions }
  },
}

describe.each(Object.entries(engines))('%s', (_, open) => {
  let app: RunningApplication
  let engine: Awaited<ReturnType<typeof open>>

  beforeAll(async () => {
    engine = await open()
    await engine.onServer('CREATE TABLE goods (id int PRIMARY KEY, name varchar(20))')
    await engine.onServer(`INSERT INTO goods VALUES (1, 'old')`)
    await engine.onServer('CREATE TABLE people (id int PRIMARY KEY, town text, name text)')
    await engine.onServer(`INSERT INTO people VALUES (1, 'Ulm', 'Ann')`)
    const relay = await startRelay(engine.server, 0, { delayMs: 150 })
    atEnd(relay.stop)
    app = await startApplication()
    const { page } = app
    await page.getByRole('radio', { name: engine.label }).click()
    await page.getByLabel('Host').fill('127.0.0.1')
    await page.getByLabel('Port').fill(String(relay.port))
    await page.getByLabel('User').fill(engine.server.user)
    await page.getByLabel('Database').fill(engine.database)
    await page.getByLabel('Password').fill(engine.server.password)
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
    await page.getByRole('treeitem', { name: 'goods' }).click()
    await page.getByRole('button', { name: 'Click to allow edits.' }).click()
  })
  afterAll(() => app.quit())

  const pause = async () => {
    await engine.endSessions()
    await app.page.waitForTimeout(1_000) // until the client has heard of it
  }

  test('the first save goes through without a word, and so does the next statement', async () => {
    const { page } = app
    await page.getByRole('gridcell', { name: 'old' }).click()
    await page.keyboard.type('new')
    await page.keyboard.press('Enter')
    await pause()
    await commitInWindow(page)
    expect(await engine.onServer('SELECT name FROM goods')).toEqual([['new']])

    await page.keyboard.press('Control+t')
    await page.locator('.monaco-editor .view-lines').click()
    await page.keyboard.insertText(`UPDATE goods SET name = 'newest' WHERE id = 1`)
    await pause()
    await page.keyboard.press('Control+Enter')
    await expect
      .poll(() => engine.onServer('SELECT name FROM goods'), { timeout: 10_000 })
      .toEqual([['newest']])
    expect(await page.getByText(/connection was lost|try again/i).count()).toBe(0)
  })

  test('a statement runs once it is confirmed, though the connection is back by then', async () => {
    const { page } = app
    await page.locator('.monaco-editor .view-lines').click()
    await page.keyboard.press('Control+a')
    await page.keyboard.insertText('TRUNCATE TABLE goods')
    await pause()
    await page.keyboard.press('Control+Enter')
    await page.getByRole('dialog').waitFor()
    await page.waitForTimeout(3_000) // the user reads the question
    await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
    await expect
      .poll(() => engine.onServer('SELECT name FROM goods'), { timeout: 10_000 })
      .toEqual([])
  })

  test('an edit does not go to another record that has taken the key meanwhile', async () => {
    const { page } = app
    await page.getByRole('treeitem', { name: 'people' }).click()
    await page.getByRole('gridcell', { name: 'Ulm' }).click()
    await page.keyboard.type('Graz')
    await page.keyboard.press('Enter')
    await engine.onServer('TRUNCATE TABLE people')
    await engine.onServer(`INSERT INTO people VALUES (1, 'Ulm', 'Bob')`)
    await pause()
    await page.keyboard.press('Control+s')
    await page.getByRole('dialog').getByText('was changed by someone else').waitFor()
    expect(await engine.onServer('SELECT town FROM people')).toEqual([['Ulm']])
  })
})
