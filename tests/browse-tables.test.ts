// From three letters of a table's name to the rows one wants, and to the end of a table.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE customers (id int PRIMARY KEY, name text);
     CREATE TABLE customer_orders (id int PRIMARY KEY, total numeric(12,2), note text, total_due date);
     INSERT INTO customer_orders SELECT i, i * 10, 'note ' || i % 3 FROM generate_series(1, 90) i;
     CREATE VIEW large_orders AS SELECT * FROM customer_orders WHERE total > 500`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
})
afterAll(() => app.quit())

const firstColumn = () =>
  app.page.getByRole('grid').getByRole('row').locator('[role="gridcell"]:nth-child(2)')

test('a table is found by three letters, filtered, corrected and sorted', async () => {
  const { page } = app
  const { keyboard } = page
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('cod')
  await expect.poll(() => page.getByRole('treeitem').count()).toBe(1)
  await keyboard.press('Enter')
  await expect.poll(() => firstColumn().first().textContent()).toBe('1')

  await firstColumn().first().click() // the filter then proposes this cell's column, but not its value
  await page.getByRole('button', { name: 'Filter by id, total, note' }).click()
  await page.getByRole('combobox', { name: 'Search columns' }).waitFor()
  await keyboard.type('total') // and not total_due
  await keyboard.press('Enter')
  await page.getByRole('option').nth(9).waitFor() // so many that they scroll
  await keyboard.press('Tab')
  await page.waitForFunction(() => document.activeElement?.textContent.trim() === 'Add filter')
  await page.getByRole('combobox', { name: 'Operator' }).click()
  await page.getByRole('option', { name: '>', exact: true }).click()
  const hasFocus = () => page.getByLabel('Filter value').evaluate((it) => it.matches(':focus'))
  await expect.poll(hasFocus).toBe(true) // one goes on typing
  await keyboard.type('many')
  await page.getByRole('button', { name: 'Add filter' }).click()
  const refusal = 'invalid input syntax for type numeric: "many"'
  await page.getByText(refusal, { exact: true }).waitFor()
  await expect.poll(() => firstColumn().first().textContent()).toBe('1')

  await page.getByTitle('Edit filter').click()
  await page.getByLabel('Filter value').fill('850')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => firstColumn().allTextContents()).toEqual(['86', '87', '88', '89', '90'])

  await page.getByRole('button', { name: 'Sort' }).press('Enter')
  await page.getByRole('combobox', { name: 'Search columns' }).fill('note')
  await keyboard.press('Enter')
  await expect.poll(() => firstColumn().allTextContents()).toEqual(['87', '90', '88', '86', '89'])
  await keyboard.press('Escape')
})

test('a table that was truncated is empty when one comes back to it', async () => {
  const { page } = app
  // As long as the list of columns fades, it takes the focus back.
  await page.getByRole('combobox', { name: 'Search columns' }).waitFor({ state: 'detached' })
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('')
  await page.getByRole('treeitem', { name: 'customer_orders' }).click()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Truncate…' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Truncate' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  await page.getByText('Query executed successfully').waitFor()
  await page.getByRole('tab', { name: 'customer_orders', exact: true }).click()
  await expect.poll(() => firstColumn().count()).toBe(0)
})

test('a table is dropped after its statement was shown, and leaves the list', async () => {
  const { page } = app
  const table = page.getByRole('treeitem', { name: 'customer_orders' })
  await table.click()
  await page.keyboard.press('Shift+F10')
  await page
    .getByRole('menuitem', { name: 'Open', exact: true })
    .and(page.locator(':focus'))
    .waitFor()
  for (const key of ['d', 'd', 'Enter']) await page.keyboard.press(key) // past the script of the same name
  const question = page.getByRole('dialog', { name: 'Drop public.customer_orders?' })
  await question.getByLabel('Cascade to dependent objects').click()
  await question.getByText('DROP TABLE public.customer_orders CASCADE;').waitFor()
  await question.getByText('Also dropped: view large_orders.').waitFor()
  await question.getByRole('button', { name: 'Drop' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  const left = () => page.getByRole('treeitem').allTextContents()
  await expect.poll(left).toEqual(['customers', 'Extensions1'])
})

test('the function that is dropped is the one that was chosen, whatever the search path', async () => {
  const { page } = app
  await runOnPostgres(
    ...(['postgres18', database] as const),
    `CREATE SCHEMA tenant;
     CREATE TYPE tenant.state AS ENUM ('a');
     CREATE TYPE public.state AS ENUM ('a');
     CREATE FUNCTION gg(tenant.state) RETURNS int LANGUAGE sql AS 'SELECT 1';
     CREATE FUNCTION gg(public.state) RETURNS int LANGUAGE sql AS 'SELECT 2'`,
  )
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('SET search_path = tenant, public')
  await app.pressKeys('ctrl+Return')
  await page.getByText('Query executed successfully').waitFor()

  const openMenu = (text: string) =>
    page.getByRole('treeitem').filter({ hasText: text }).click({ button: 'right' })
  await openMenu('Extensions')
  await page.getByRole('menuitem', { name: 'Refresh' }).click()
  await page.getByRole('treeitem', { name: 'Functions' }).click()
  await openMenu('gg(state)')
  await page.getByRole('menuitem', { name: 'Drop…' }).click()
  const question = page.getByRole('dialog', { name: 'Drop public.gg(state)?' })
  await question.getByText('DROP FUNCTION public.gg(public.state);').waitFor()
  await question.getByRole('button', { name: 'Drop' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  const left = () =>
    runOnPostgres('postgres18', database, `SELECT 'gg'::regproc::oid::regprocedure`)
  await expect.poll(left).toEqual([{ regprocedure: 'gg(tenant.state)' }])
})
