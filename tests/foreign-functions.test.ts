// A database in which others have put functions and operators that fit our statements better than the server's own.
// Whoever looks around in it must run none of them.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { commitInWindow } from './support/commit-in-window'
import { connectInWindow } from './support/connect-in-window'
import { createTwins, usedTwins } from './support/function-twins'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // Order 7 belongs to customer 3, so the view buyers shows just Cid. Ann has no order, which is
  // why the first test can delete her without breaking the reference.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE EXTENSION intarray; -- brings further operators for the server's own types
     CREATE TABLE customers (id int PRIMARY KEY, name varchar, tags text[] DEFAULT '{a}');
     CREATE TABLE orders (id int, customer int REFERENCES customers);
     CREATE VIEW buyers AS SELECT name FROM customers JOIN orders ON customer = customers.id;
     INSERT INTO customers VALUES (1, 'Ann'), (2, 'Bob'), (3, 'Cid');
     INSERT INTO orders VALUES (7, 3)`,
  )
  // The twins come after the tables and rows, so that filling those cannot count as a use of them.
  await createTwins('postgres18', database)
  app = await startApplication()
  await connectInWindow(app.page, database)
  await app.page.locator('.monaco-editor .view-lines').waitFor()
  await app.page.getByRole('banner').getByTitle('Switch schema').click() // from that of the twins
  await app.page.getByRole('option', { name: 'public' }).click()
})
afterAll(() => app?.quit())

/**
 * The exact name keeps other tabs whose titles merely contain the word out of the match.
 */
const tab = (name: string) => app.page.getByRole('tab', { name, exact: true })

test('rows are filtered, edited, deleted and searched without them', async () => {
  const { page } = app
  const { keyboard } = page
  // Cells are found by their text at the moment of use, so name('Bob') finds nothing once the cell
  // reads Ben.
  const name = (text: string) => page.getByRole('gridcell', { name: text, exact: true })
  await page.getByRole('treeitem', { name: 'customers', exact: true }).dblclick()
  await name('Ann').click()
  await page.getByRole('button', { name: /^Filter by/ }).click()
  await page.getByRole('combobox', { name: 'Search columns' }).waitFor()
  await keyboard.type('name')
  await keyboard.press('Enter')
  await page.getByRole('combobox', { name: 'Operator' }).click()
  await page.getByRole('option', { name: 'in list', exact: true }).click()
  await page.getByLabel('Filter value').fill('Ann, Bob')
  await page.getByRole('button', { name: 'Add filter' }).click()
  // Cid is the one row outside the list, so its going shows that the filter has reached the server
  // and come back.
  await name('Cid').waitFor({ state: 'detached' })

  await name('Bob').click()
  // The grid is locked, and trying to edit is what brings up the Unlock button. The cell is then
  // clicked again, because that press took the focus away.
  await keyboard.press('F2')
  await page.getByRole('button', { name: 'Unlock' }).click()
  await name('Bob').click()
  await keyboard.type('Ben')
  await keyboard.press('Enter')
  await name('Ann').click()
  // The deletion waits beside the edit of Bob, and a single commit sends both, so the two kinds of
  // statement are covered together.
  await keyboard.press('Control+Backspace')
  await commitInWindow(page)
  const names = () =>
    runOnPostgres('postgres18', database, 'SELECT name FROM customers ORDER BY id')
  await expect.poll(names).toEqual([{ name: 'Ben' }, { name: 'Cid' }])

  await keyboard.press('Control+k')
  await keyboard.type('search in database')
  await keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Search in database' })
  await dialog.waitFor()
  // The lower case is deliberate: finding Ben takes a comparison that ignores case, one more place
  // where a foreign operator could slip in.
  await keyboard.type('ben')
  await keyboard.press('Enter')
  await dialog.getByRole('row', { name: 'Ben' }).waitFor()
  await keyboard.press('Escape')
  // This has to stay last: it covers only the statements that have run by then, which is why each
  // step above waits for its result.
  expect(await usedTwins('postgres18', database)).toEqual([])
})

test('tables, their structure and the health of the server are read without them', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'orders', exact: true }).dblclick()
  await page.getByRole('gridcell', { name: '7', exact: true }).waitFor()
  await tab('DDL').click()
  await page.getByText('CREATE TABLE').first().waitFor()
  await page.getByRole('treeitem', { name: 'buyers', exact: true }).dblclick()
  // The row appears only if the view has really been read; opening the tab alone would prove
  // nothing.
  await page.getByRole('gridcell', { name: 'Cid', exact: true }).waitFor()
  await tab('DDL').click()
  await page.getByText('CREATE OR REPLACE VIEW').first().waitFor()

  await page.getByRole('button', { name: 'Health advisor' }).last().click()
  // The checks run one by one on the server, and these texts show that they have come to a result.
  await page.getByText('No unused indexes').waitFor()
  await page.getByText('No significant table bloat').waitFor()
  for (const name of ['Indexes', 'Vacuum and bloat']) {
    await tab(name).click()
    await page.getByText('Healthy', { exact: true }).first().waitFor()
    // A check that failed may have run no twin at all and would then pass unnoticed, so failures
    // are ruled out as well.
    expect(await page.getByText(/^(?:failed|unavailable)$/).count()).toBe(0)
  }
  await tab('Activity').click()
  await page.getByRole('grid').first().waitFor()
  expect(await usedTwins('postgres18', database)).toEqual([])
})
