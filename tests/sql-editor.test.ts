// From the first letter of a statement to its rows, its error and its end.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE customers (id int PRIMARY KEY, name text);
     CREATE TABLE orders (id int, customer_id int REFERENCES customers, total int);
     INSERT INTO customers VALUES (1, 'Ilse');
     INSERT INTO orders VALUES (7, 1, 20)`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await page.locator('.monaco-editor .view-lines').click()
})
afterAll(() => app.quit())

const rows = () => app.page.getByRole('grid').getByRole('row')

async function write(sql: string) {
  const { keyboard } = app.page
  await keyboard.press('Control+a')
  await keyboard.press('Delete')
  await keyboard.type(sql)
}

test('a join is completed from its foreign key, and runs with one key', async () => {
  const { page } = app
  const suggestion = (text: string) => page.locator('.suggest-widget .focused', { hasText: text })
  await write('select c.name from orders o\njoin cust')
  await suggestion('ON c.id = o.customer_id').waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type(' where o.tot')
  await suggestion('total').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.type(' > 10')
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => rows().last().textContent()).toContain('Ilse')
})

test('an error is marked where it lies, with its statement and the hint of the server', async () => {
  const { page } = app
  await write('select 1;\nselect o.totl from orders o;')
  await page.keyboard.press('Control+Shift+Enter')
  const outcome = page.getByRole('region', { name: 'Outcome' })
  await outcome.getByText('statement 2 of 2').waitFor()
  await expect.poll(() => outcome.textContent()).toMatch(/column o\.totl does not exist.*o\.total/)

  const mark = await page.locator('.squiggly-error').boundingBox()
  const letter = await page
    .locator('.view-line span span', { hasText: 'select' })
    .last()
    .boundingBox()
  expect(mark!.y).toBeCloseTo(letter!.y, -1) // on the second line
  const letterWidth = letter!.width / 'select'.length
  expect(Math.round(mark!.width / letterWidth)).toBe('o.totl'.length)
})

test('variables are asked for, and a running statement is stopped', async () => {
  const { page } = app
  await write('select pg_sleep(:seconds)')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('alert').getByText('Fill in :seconds first').waitFor()
  await page.waitForFunction(() => document.activeElement?.localName === 'input')
  await page.keyboard.type('60')
  await page.keyboard.press('Enter')
  await page.getByText('Running query…').waitFor()
  await page.keyboard.press('Control+.') // the editor has it again
  await page.getByRole('heading', { name: 'Query cancelled' }).waitFor()

  // The open bar leaves the keys to the editor while another variable is typed.
  await write('select 1')
  await page.getByRole('form', { name: 'Variables' }).waitFor({ state: 'detached' })
  await page.keyboard.type(' + :more')
  await page.getByLabel(':more', { exact: true }).waitFor()
  await page.keyboard.type(' + 1')
  await expect.poll(() => page.locator('.view-lines').innerText()).toMatch(/:more.\+.1$/)
})

test('each tab keeps its text, its undo steps and its marks', async () => {
  const { page } = app
  const tabs = page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab')
  await write('select 1')
  await page.keyboard.press('Control+t')
  await page.keyboard.type('select 2')
  await tabs.first().click()
  await page.keyboard.type('23')
  await page.keyboard.press('Control+z')
  const text = () => page.locator('.view-lines').innerText()
  await expect.poll(text).toMatch(/^select.1$/)
  await page.keyboard.press('Control+2')
  await expect.poll(text).toMatch(/^select.2$/)
  await expect.poll(() => tabs.locator('[title=Unsaved]').count()).toBe(2)
})

test('a migration is checked and repaired before it runs', async () => {
  const { page } = app
  await write('create index on orders (total);')
  await page.locator('.squiggly-warning').waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('check migration')
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Check migration' })
  await dialog.getByText('Writes wait while an index is built.').waitFor()
  await dialog.getByRole('button', { name: 'Add CONCURRENTLY' }).click()
  await dialog.getByText('Other schema changes wait').waitFor()
  await dialog.getByRole('button', { name: /^Update/ }).click()
  const text = () => page.locator('.view-lines').innerText()
  await expect.poll(text).toMatch(/^create.index.CONCURRENTLY.on.orders/)
})
