// A day's work on a server that is 300 ms away, over a line that stalls now and then.

import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { commitInWindow } from './support/commit-in-window'
import { createMariaDbDatabase, runOnMariaDb } from './support/mariadb'
import { startRelay, type Relay } from './support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'

const CREATE = 'CREATE TABLE goods (id int PRIMARY KEY, name varchar(20))'
const FILL = `INSERT INTO goods VALUES (1, 'Tent'), (2, 'Stove'), (3, 'Lamp')`

/**
 * Each entry gives the same three things, so the tests need not know the engine. onServer goes to
 * the server directly, past the slow line, and returns rows as arrays; PostgreSQL's come as
 * objects and are converted.
 */
const engines = {
  PostgreSQL: async () => {
    const database = await createPostgresDatabase('postgres18')
    const onServer = async (sql: string) =>
      (await runOnPostgres('postgres18', database, sql)).map((row) => Object.values(row))
    return { server: servers.postgres18, database, onServer }
  },
  MySQL: async () => {
    const database = await createMariaDbDatabase()
    return {
      server: servers.mariadb,
      database,
      onServer: (sql: string) => runOnMariaDb(database, sql),
    }
  },
}

// The tests of an engine build on one another. The names go from Tent, Stove, Lamp to Canoe, then
// Kettle, then a fourth row Rope, then Torch, so none of them can be run alone or moved.
describe.each(['PostgreSQL', 'MySQL'] as const)('%s far away', (engine) => {
  let app: RunningApplication
  let relay: Relay
  let onServer: (sql: string) => Promise<unknown[][]>
  const names = async () => (await onServer('SELECT name FROM goods ORDER BY id')).flat()

  beforeAll(async () => {
    // The rest is taken as one object because onServer is already declared outside; destructuring
    // it here would make a second variable that the tests do not see.
    const { server, database, ...rest } = await engines[engine]()
    onServer = rest.onServer
    await onServer(CREATE)
    await onServer(FILL)
    // The application connects to the relay's port, not to the server's. A delay of 150 ms in each
    // direction makes the 300 ms of a round trip.
    relay = await startRelay(server, 0, { delayMs: 150, until: 'goods' })
    app = await startApplication()
    const { page } = app
    await page.getByRole('radio', { name: engine }).click()
    await page.getByLabel('Host').fill('127.0.0.1')
    await page.getByLabel('Port').fill(String(relay.port))
    await page.getByLabel('Database').fill(database)
    await page.getByLabel('User').fill(server.user)
    await page.getByLabel('Password').fill(server.password)
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
    await page.getByRole('treeitem', { name: 'goods' }).waitFor()
  })
  afterAll(async () => {
    await app.quit()
    relay.stop()
  })

  // This returns once the keys are pressed, not when the statement is done. Callers must wait for
  // something it brings to the page before they go on.
  async function run(sql: string): Promise<void> {
    const { page } = app
    await page.locator('.monaco-editor .view-lines').click()
    await page.keyboard.press('Control+a')
    await page.keyboard.insertText(sql)
    await page.keyboard.press('Control+Enter')
  }

  test('the tables show after a single login', () => {
    // At 300 ms each, six round trips already take 1.8 seconds, so one more query in a row would
    // be felt.
    expect(relay.roundTripsOfOne).toBeLessThanOrEqual(6)
  })

  test('a transaction outlives a stall, and is saved after it', async () => {
    const { page } = app
    await run('BEGIN')
    // The button appears when the transaction is open. Waiting for it keeps the update from being
    // sent ahead of the BEGIN.
    const commit = page.getByRole('button', { name: 'Commit transaction' })
    await commit.waitFor()
    await run(`UPDATE goods SET name = 'Canoe' WHERE id = 1`)
    await page.getByText(/1 row/).first().waitFor()
    await pause(16_000) // then the session is tried before it is used
    // The line is stopped before the press, so that the commit itself gets stuck on its way.
    void relay.stall()
    await commit.click()
    await pause(8_000)
    // The direct connection still sees the old names, which proves that the commit has not
    // arrived. Without this check the test would also pass if the stall had no effect.
    expect(await names()).toEqual(['Tent', 'Stove', 'Lamp'])
    relay.goOn()
    await expect.poll(names).toEqual(['Canoe', 'Stove', 'Lamp'])
    await commit.waitFor({ state: 'detached' })
    // The change may arrive and the page still report a failure, so the absence of such a message
    // is checked separately.
    expect(await page.getByText(/connection lost|rolled back/i).count()).toBe(0)
  })

  test('a cell is saved', async () => {
    const { page } = app
    await page.getByRole('treeitem', { name: 'goods' }).click()
    await page.getByRole('gridcell', { name: 'Stove', exact: true }).waitFor()
    // The grid is locked at first, and a double click on a cell would not open it for editing.
    await page.getByRole('button', { name: /Click to allow edits/ }).click()
    await page.getByRole('gridcell', { name: 'Stove', exact: true }).dblclick()
    await page.keyboard.press('Control+a')
    await page.keyboard.type('Kettle')
    await page.keyboard.press('Enter')
    await commitInWindow(page)
    expect(await names()).toEqual(['Canoe', 'Kettle', 'Lamp'])
  })

  test('a row that was added in a transaction shows once that is committed', async () => {
    const { page } = app
    await page.getByRole('tab', { name: /^query-1/ }).click()
    await run('BEGIN')
    const commit = page.getByRole('button', { name: 'Commit transaction' })
    await commit.waitFor()
    await run(`INSERT INTO goods VALUES (4, 'Rope')`)
    await page.getByText(/1 row/).first().waitFor()
    await page.getByRole('tab', { name: /goods/ }).click()
    // The table is in front when the commit is pressed, and nothing reloads it by hand. The new
    // row has to appear by itself.
    await page.getByRole('gridcell', { name: 'Kettle', exact: true }).click()
    await commit.click()
    await page.getByRole('gridcell', { name: 'Rope', exact: true }).waitFor()
  })

  // Returning here, while the tests are still being collected, means that those below are not even
  // registered for MySQL, rather than shown as skipped.
  if (engine === 'MySQL') return // which has no Safe Run

  test('a Safe Run is looked at and committed', async () => {
    const { page } = app
    await page.getByRole('tab', { name: /^query-1/ }).click()
    await page.locator('.monaco-editor .view-lines').click()
    await page.keyboard.press('Control+a')
    await page.keyboard.insertText(`UPDATE goods SET name = 'Torch' WHERE id = 3`)
    await page.keyboard.press('Control+Alt+Enter')
    const review = page.getByRole('region', { name: 'Safe Run review' })
    // The review shows the old and the new value before anything is final, and the commit is
    // pressed only after that has been seen.
    await review.getByText('Lamp → Torch').waitFor()
    await review.getByRole('button', { name: /^Commit/ }).click()
    await review.getByText('Committed').waitFor()
    expect(await names()).toEqual(['Canoe', 'Kettle', 'Torch', 'Rope'])
  })

  test('whoever closes a dialog before the answer still reads what became of the change', async () => {
    const { page } = app
    await page.getByRole('tab', { name: /goods/ }).click()
    await page.getByRole('button', { name: 'More', exact: true }).click()
    await page.getByRole('menuitem', { name: 'Generate mock rows…' }).click()
    const dialog = page.getByRole('dialog', { name: 'Generate mock rows' })
    // The table is read again once it is in front, and the new rows would wait behind that.
    await page.waitForTimeout(2_000)
    // The stall begins before the press, and its promise is awaited after it, so the dialog is
    // closed while the request is under way and its answer is still missing.
    const sent = relay.stall()
    await dialog.getByRole('button', { name: /^Generate/ }).click()
    await sent
    await dialog.getByRole('button', { name: 'Cancel' }).dblclick() // the first press stops it, the second closes
    await dialog.waitFor({ state: 'detached' })
    relay.goOn()
    // Either notice is accepted: whether the change was stopped or went through is decided only
    // when the line moves again. What matters is that the page tells it though the dialog is gone.
    await page.getByText(/^(Mock rows for|Added 10 mock rows to) goods$/).waitFor()
  })
})
