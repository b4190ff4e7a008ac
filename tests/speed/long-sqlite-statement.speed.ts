// A SQLite write that goes on and on, in the whole application with its watchdog. By default it outlasts the
// three pings that would end a silent worker; KETREL_SQLITE_SECONDS=600 makes it ten minutes.
import Database from 'better-sqlite3'
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { newDataFolder, startApplication } from '../support/application'
import { chooseFile } from '../support/choose-file'
import { holdTo } from '../support/measure'
import { fileConfig } from '../support/worker'

declare const ketrel: KetrelApi

const seconds = Number(process.env.KETREL_SQLITE_SECONDS ?? 70)

// Writes some 60 MB, more than SQLite's cache holds, and then looks for ever for one more row.
const ENDLESS = `WITH RECURSIVE n (x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n)
  INSERT INTO items (name) SELECT hex(randomblob(50)) FROM n WHERE x <= 500000`

test(`a statement of ${seconds} s blocks nothing, restarts nothing and can be cancelled`, async () => {
  const path = join(newDataFolder(), 'shop.db')
  new Database(path).exec(`CREATE TABLE items AS SELECT 'one' AS name`).close()
  const app = await startApplication()
  const { page } = app
  // Not awaited here, because the call ends only when the dialog has been answered, which
  // `chooseFile` does next.
  const picked = page.evaluate(() => ketrel.conn.pickSqliteFile('open'))
  await chooseFile(page, path, picked)
  await page.evaluate((config) => ketrel.conn.connect(config), fileConfig('sqlite', path))
  // Lists the ids of the application's child processes. A worker that was ended and started again
  // would have a new id, so comparing the two lists at the end shows any restart.
  const helpers = () => execFileSync('pgrep', ['-P', String(app.process.pid)], { encoding: 'utf8' })
  const helpersBefore = helpers()

  // It runs on while the loop below asks its questions. The rejection is turned into text inside
  // the page, so it is handled whenever it comes, and the message can be checked after the cancel.
  const long = page.evaluate((sql) => ketrel.query.run(sql).catch(String), ENDLESS)
  const waits: number[] = []
  for (const end = Date.now() + seconds * 1_000; Date.now() < end;) {
    await delay(1_000)
    const { rows, tables, waited } = await page.evaluate(async () => {
      const askedAt = performance.now()
      const { rows } = await ketrel.query.sideband('SELECT count(*) FROM items')
      const { tables } = await ketrel.conn.introspect()
      return { rows, tables, waited: performance.now() - askedAt }
    })
    // The endless insert has not been committed, so other readers must still see only the one row
    // with which the table was created.
    expect({ rows, tables }).toMatchObject({ rows: [[1]], tables: [{ name: 'items' }] })
    waits.push(waited)
  }
  holdTo('A side read and the structure, meanwhile', waits, 50)

  const cancelledAt = performance.now()
  // The answer says only that the cancel was sent; that the statement has ended shows when `long`
  // settles.
  expect(await page.evaluate(() => ketrel.query.cancel())).toBe('sent')
  expect(await long).toContain('canceling statement due to user request')
  const { rows } = await page.evaluate(() => ketrel.query.run('SELECT count(*) FROM items'))
  holdTo('From the cancel to the next result', [performance.now() - cancelledAt], 1_000)
  // One row again: the rows that the cancelled insert had written were rolled back.
  expect(rows).toEqual([[1]])
  expect(helpers()).toBe(helpersBefore)
})
