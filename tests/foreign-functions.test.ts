// A database in which others have put functions and operators that fit our statements better than the server's own.
// Whoever looks around in it must run none of them.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createTwins, usedTwins } from './support/function-twins'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE EXTENSION intarray; -- brings further operators for the server's own types
     CREATE TABLE customers (id int PRIMARY KEY, name varchar);
     CREATE TABLE orders (id int, customer int REFERENCES customers);
     INSERT INTO customers VALUES (1, 'Ann'), (2, 'Bob')`,
  )
  await createTwins('postgres18', database)
  app = await startApplication()
  await connectInWindow(app.page, database)
  await app.page.locator('.monaco-editor .view-lines').waitFor()
})
afterAll(() => app?.quit())

const tab = (name: string) => app.page.getByRole('tab', { name, exact: true })

test('tables, their structure and the health of the server are read without them', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'customers', exact: true }).dblclick()
  await page.getByRole('gridcell', { name: 'Ann' }).first().waitFor()
  await tab('DDL').click()
  await page.getByText('CREATE TABLE').first().waitFor()

  await page.getByRole('button', { name: 'Health advisor' }).last().click()
  await page.getByText('No unused indexes').waitFor()
  await page.getByText('No significant table bloat').waitFor()
  for (const name of ['Indexes', 'Vacuum and bloat']) {
    await tab(name).click()
    await page.getByText('Healthy', { exact: true }).first().waitFor()
    expect(await page.getByText(/^(?:failed|unavailable)$/).count()).toBe(0)
  }
  await tab('Activity').click()
  await page.getByRole('grid').first().waitFor()
  expect(await usedTwins('postgres18', database)).toEqual([])
})
