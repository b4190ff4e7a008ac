// Understanding a database that someone else made: how a table is defined, what belongs together, and where
// a value is.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from './support/mariadb'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { postgresConfig } from './support/worker'

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // The numbers in the search test rest on these rows. “red” is in one customer and in one
  // setting, while none of the 80 orders contains it. The foreign key names no column, so the
  // `customers(id)` that the first test expects cannot be copied from this text.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE customers (id int PRIMARY KEY, name text);
     CREATE TABLE orders (id int PRIMARY KEY, customer_id int REFERENCES customers, note text);
     CREATE TABLE settings (key text, value text);
     INSERT INTO customers VALUES (1, 'Ann'), (2, 'Red Rob');
     INSERT INTO orders SELECT i, 2, 'order ' || i FROM generate_series(1, 80) i;
     INSERT INTO settings VALUES ('colour', 'dark red')`,
  )
  const stock = await createMariaDbDatabase()
  await runOnMariaDb(
    stock,
    'CREATE TABLE items (id int PRIMARY KEY, label varchar(20))',
    `INSERT INTO items VALUES (1, 'first')`,
  )
  const configs = [
    { ...postgresConfig('postgres18', database), id: 'shop', name: 'Shop' },
    mysqlConfig(stock, { id: 'stock', name: 'Stock' }),
  ]
  app = await startApplication()
  // The function runs in the page and cannot see the variables of this file, so the connections
  // are handed over as an argument. With automatic connecting turned off, the reload in `open`
  // leaves the choice of connection to the click.
  await app.page.evaluate(async (all) => {
    for (const config of all) await ketrel.vault.save(config)
    await ketrel.settings.set({ autoConnectOnLaunch: false })
  }, configs)
  await open('Shop')
})
afterAll(() => app.quit())

/**
 * Leaves the current connection, loads the page anew and connects to the one whose button begins
 * with this name. It returns when the tree shows its first entry, so `table` can be used right
 * after it.
 */
async function open(connection: string) {
  const { page } = app
  await page.evaluate(() => ketrel.conn.disconnect())
  await page.reload()
  await page.getByRole('button', { name: new RegExp(`^${connection}`) }).click()
  await page.getByRole('treeitem').first().waitFor()
}

/**
 * Runs a command by typing its name. It does not wait for the effect, so the callers wait for what
 * the command should show.
 */
async function choose(command: string) {
  await app.page.keyboard.press('Control+k')
  await app.page.keyboard.type(command)
  await app.page.keyboard.press('Enter')
}

/**
 * Exact, as a part of a longer name would match too.
 */
const table = (name: string) => app.page.getByRole('treeitem', { name, exact: true })
/**
 * This is the text of the whole banner, so the tests look for a table's name in it and do not
 * compare it as a whole.
 */
const activeTab = () => app.page.getByRole('banner').innerText()

test('a table shows its definition, which goes on as a script', async () => {
  const { page } = app
  await table('orders').click()
  await page.getByRole('tab', { name: 'DDL' }).click()
  const definition = page.getByRole('textbox', { name: 'Definition of public.orders' })
  await definition.waitFor()
  await page.locator('.view-lines').getByText('REFERENCES customers(id)').waitFor()
  await page.getByRole('button', { name: 'Open in SQL Editor' }).click()
  // The text is the same in both places. Only the label of the text box tells that the script has
  // arrived in the SQL editor.
  await page.getByRole('textbox', { name: 'SQL editor' }).waitFor()
  await page.locator('.view-lines').getByText('REFERENCES customers(id)').waitFor()
})

test('a diagram opens tables, and keeps its cards where they were put', async () => {
  const { page } = app
  await choose('show diagram')
  const card = page.getByRole('button', { name: 'Open public.orders', exact: true })
  // Gives the card's position relative to the customers card. A shift of the whole diagram moves
  // both and cancels out, and rounding removes fractions of a pixel.
  const place = async () => {
    const { x = 0, y = 0 } = (await card.boundingBox()) ?? {}
    const anchor = page.getByRole('button', { name: 'Open public.customers', exact: true })
    const from = (await anchor.boundingBox()) ?? { x: 0, y: 0 }
    return [Math.round(x - from.x), Math.round(y - from.y)]
  }
  await card.waitFor()
  const before = await place()
  const { x, y } = (await card.boundingBox())!
  // The card is gripped 40 pixels from its left edge and 8 from its top, and let go at 70 and 108.
  // It must therefore move by 30 and 100: from [200, 0], say, to [230, 100]. The steps in between
  // make it a drag and not a single jump.
  await page.mouse.move(x + 40, y + 8)
  await page.mouse.down()
  await page.mouse.move(x + 70, y + 108, { steps: 4 })
  await page.mouse.up()
  const moved = [before[0]! + 30, before[1]! + 100]
  expect(await place()).toEqual(moved)

  await card.hover()
  await page.mouse.down()
  await card.dispatchEvent('pointercancel') // as when the system takes the pointer away
  await page.mouse.up()
  expect(await place()).toEqual(moved) // no table was opened

  // The same button opens the table when the pointer does not move between press and release.
  await card.click()
  await expect.poll(activeTab).toContain('orders')
  await choose('show diagram')
  await page.getByRole('button', { name: 'Zoom in' }).waitFor()
  // The diagram was left and opened again, so this position must have been kept somewhere other
  // than in the view itself. The reset then has to return exactly to the first layout.
  await expect.poll(place).toEqual(moved)
  await page.getByRole('button', { name: 'Reset layout' }).click()
  await expect.poll(place).toEqual(before)
})

test('a value is found, whatever table it is in', async () => {
  const { page } = app
  const late = `CREATE TABLE paints AS SELECT 'red' AS name` // the window does not know of it
  await runOnPostgres('postgres18', database, late)
  await choose('search in database')
  const dialog = page.getByRole('dialog', { name: 'Search in database' })
  await dialog.waitFor()
  await page.keyboard.type('read')
  await page.keyboard.press('Enter')
  // The search for “read” has already been started when these keys correct it: two letters go,
  // “re” remains, and d makes it “red”. What is shown in the end must belong to the second search,
  // even if the first one is still running.
  for (const key of ['Backspace', 'Backspace', 'd', 'Enter']) await page.keyboard.press(key)
  // The four tables are customers, orders, settings and the new paints. The three rows are “Red
  // Rob”, “dark red” and “red”, so upper and lower case count as the same.
  await dialog.getByText('Searched 4 tables for “red”. 3 rows in 3 tables.').waitFor()
  // Enter on a found row opens its table with that row but without the others, which is why Ann
  // must be missing below.
  await dialog.getByRole('row', { name: 'Red Rob' }).press('Enter')
  await dialog.waitFor({ state: 'detached' })
  await expect.poll(activeTab).toContain('customers')
  const cells = () => page.getByRole('grid').getByRole('gridcell').allInnerTexts()
  await expect.poll(cells).toContain('Red Rob')
  expect(await cells()).not.toContain('Ann')

  await choose('search in database') // what was found is still there
  await dialog.getByRole('row', { name: 'dark red' }).waitFor()
  await page.keyboard.press('Escape')
})

test('a table of another engine gets a column and new names, its key too', async () => {
  const { page } = app
  // The tests above need the Shop connection, so this one, which leaves it, comes last.
  await open('Stock')
  await table('items').click()
  await page.getByRole('tab', { name: 'Structure' }).click()
  await page.getByLabel('Column name').fill('weight')
  // The table already has a row, and a new NOT NULL column would have no value for it. The second
  // click takes the choice back, so the column is added as nullable.
  await page.getByLabel('NOT NULL').click()
  await page.getByText('A NOT NULL column needs a default').waitFor()
  await page.getByLabel('NOT NULL').click()
  await page.getByLabel('Column type').fill('int')
  await page.keyboard.press('Enter')
  await page.getByLabel('Column name').fill('next') // while the first is still being added
  const columns = page.getByRole('table', { name: 'Columns' })
  await columns.getByRole('cell', { name: 'weight', exact: true }).waitFor()
  // The end of the first addition must not empty a field in which the user has gone on typing.
  expect(await page.getByLabel('Column name').inputValue()).toBe('next')

  // Enter only brings up a dialog, and the change is made by its “Run”. The button is looked for
  // inside that dialog, so that no other one can be meant.
  const giveName = async (name: string) => {
    await page.getByLabel('New name').fill(name)
    await page.keyboard.press('Enter')
    await page.getByRole('dialog').getByRole('button', { name: 'Run' }).click()
  }
  // `id` is the primary key, so this covers renaming a key column as well.
  await page.getByRole('button', { name: 'rename id' }).click()
  await giveName('number')
  await page.getByRole('tab', { name: 'Data' }).click()
  await page.getByRole('columnheader', { name: 'number' }).waitFor()
  await page.getByRole('tab', { name: 'Structure' }).click()
  await page.getByRole('button', { name: 'Rename table' }).click()
  await giveName('goods')
  // The tree and the open tab both have to follow the new name.
  await table('goods').waitFor()
  await expect.poll(activeTab).toContain('goods')
  await page.getByRole('tab', { name: 'Data' }).click()
  const cells = () => page.getByRole('grid').getByRole('gridcell').allInnerTexts()
  // The old row is still there after both renames, with NULL in the column added to it. Other
  // cells and their order do not matter here.
  await expect.poll(cells).toEqual(expect.arrayContaining(['first', 'NULL']))
})
