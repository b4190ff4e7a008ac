// What changed among 5,000 tables since yesterday, from the choice of the snapshot to the script.
import { test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { openEngine } from '../support/open-engine'
import { holdTo, timeUntilShown } from '../support/measure'

declare const ketrel: KetrelApi

test('a schema diff of 5,000 tables', async () => {
  const app = await openEngine('PostgreSQL')
  const { page } = app
  // The statements go through the application's own connection, in the page, so they change the
  // very database that is compared.
  const run = (sql: string) => page.evaluate(async (sql) => (await ketrel.query.run(sql)).rows, sql)
  // Reads the tables again and waits until the given one is listed, so that the next step does not
  // work with the old list.
  const refresh = async (table: string) => {
    await page.keyboard.press('Control+r')
    await page.getByText(table, { exact: true }).waitFor()
  }
  const openDiff = async () => {
    await page.keyboard.press('Control+k')
    await page.keyboard.type('schema diff')
    await page.keyboard.press('Enter')
  }
  // Five batches of 1,000: the first makes orders_1 to orders_1000, the last orders_4001 to
  // orders_5000. Each batch is a statement of its own, which limits the locks held at once. The
  // number in at_1, at_2 and so on gives every table a column that no other has.
  for (let from = 1; from <= 5_000; from += 1_000) {
    await run(`DO $$ BEGIN FOR n IN ${from}..${from + 999} LOOP
      EXECUTE format('CREATE TABLE orders_%s (id int PRIMARY KEY, total numeric, paid boolean DEFAULT false,
        placed timestamptz, note text, at_%s int)', n, n); END LOOP; END $$`)
  }
  await refresh('orders_1')
  await openDiff()
  const dialog = page.getByRole('dialog', { name: 'Schema diff' })
  await dialog.getByLabel('Snapshot name').fill('yesterday')
  await page.keyboard.press('Enter')
  // The snapshot must be complete before anything is altered, or it might already contain the
  // changes. Reading 5,000 tables may take long, hence the generous limit.
  await dialog.getByRole('listitem').getByText('yesterday').waitFor({ timeout: 120_000 })
  await page.keyboard.press('Escape')
  // One dropped column and one new table are the whole difference, which the summary below must
  // give as +1 table and 1 altered.
  await run('ALTER TABLE orders_7 DROP COLUMN note')
  await run('CREATE TABLE aaa_new (id int PRIMARY KEY)')
  await refresh('aaa_new')

  await openDiff()
  await dialog.getByLabel('To (new)').click()
  await page.getByRole('option', { name: /^Live/ }).click()
  await dialog.getByLabel('From (old)').click()
  const snapshot = page.getByRole('option', { name: /^yesterday/ })
  // Hovering makes the snapshot the active option without choosing it. The measured Enter then
  // does only the choosing.
  await snapshot.hover()
  const changes = { selector: '[role=dialog]', text: '+1 table · 1 altered' }
  const time = await timeUntilShown(page, () => page.keyboard.press('Enter'), changes)
  await dialog.getByText('DROP COLUMN note;').waitFor()
  holdTo('From the choice of the snapshot to the script', [time], 2_000)
  await app.quit()
})
