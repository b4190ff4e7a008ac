// Whoever cancels a deletion on ClickHouse reads that it goes on, and stops it.

import { afterAll, beforeAll, expect, test } from 'vitest'
import type { RunningApplication } from './support/application'
import { createClickhouseDatabase, runOnClickhouse } from './support/clickhouse'
import { openEngine } from './support/open-engine'
import { paste } from './support/paste'

let app: RunningApplication
beforeAll(async () => void (app = await openEngine('ClickHouse')))
afterAll(() => app.quit())

test('a cancelled deletion is named and can be stopped', async () => {
  const { page } = app
  const database = await createClickhouseDatabase()
  const ask = (sql: string) => runOnClickhouse(database, sql)
  await ask(
    'CREATE TABLE events (id UInt32) ORDER BY id SETTINGS max_bytes_to_merge_at_max_space_in_pool = 1',
  )
  for (let part = 0; part < 40; part++)
    await ask(`INSERT INTO events SELECT ${part} * 1000 + number FROM numbers(1000)`)

  await paste(page, `DELETE FROM ${database}.events WHERE sleepEachRow(0.002) = 0`)
  await page.keyboard.press('Control+Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  const undone = `SELECT count() FROM system.mutations WHERE database = '${database}' AND NOT is_done`
  await expect.poll(() => ask(undone)).toEqual([[1]])
  await app.pressKeys('ctrl+period')
  await page.getByText('The server goes on deleting in the background').waitFor()
  const running = page.getByRole('region', { name: 'Running changes' })
  await running.getByText('sleepEachRow').waitFor()
  await running.getByRole('button', { name: 'Stop' }).click()
  await running.getByText('No change of events is under way any more.').waitFor()
  expect(await ask(undone)).toEqual([[0]])
  expect(Number((await ask('SELECT count() FROM events'))[0]![0])).toBeGreaterThan(0)
})
