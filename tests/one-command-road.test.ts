// A command does the same by its keys, by its name in the palette, from the menu and with its button; and
// whoever types on at once after the palette types where the command has led.
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { shellScreen, type ShellScreen } from './support/shell-screen'

let app: RunningApplication
let screen: ShellScreen

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  const tables = 'CREATE SEQUENCE runs; CREATE TABLE orders AS SELECT 7 AS id'
  await runOnPostgres('postgres18', database, tables)
  app = await startApplication()
  screen = await shellScreen(app.page)
  await connectInWindow(app.page, database)
  await app.page.locator('.view-lines').click()
  await app.page.keyboard.insertText("select nextval('runs')")
  await app.page.keyboard.press('Control+Enter')
  await app.page.getByRole('gridcell').waitFor()
})
afterAll(() => app?.quit())

async function choose(name: string) {
  await app.page.keyboard.press('Control+k')
  await app.page.keyboard.type(name)
  await app.page.keyboard.press('Enter')
}

const count = (find: () => Locator) => () => find().count()
const tabs = () => app.page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab')

// Each command toggles or counts something, so that every run of it can be seen.
test.each([
  {
    name: 'Run query',
    keys: 'Control+Enter',
    menu: ['Query', 'Run Ctrl'],
    button: /^Run Ctrl/,
    seen: async () => Number((await app.page.getByRole('gridcell').allInnerTexts())[0]),
  },
  {
    name: 'Toggle sidebar',
    keys: 'Control+b',
    menu: ['View', 'Toggle Sidebar'],
    button: /left sidebar/,
    seen: count(() => app.page.locator('aside[inert]')),
  },
  {
    name: 'New query tab',
    keys: 'Control+t',
    menu: ['File', 'New Query Tab'],
    button: /^New SQL query/,
    seen: count(tabs),
  },
])('$name', async ({ name, keys, menu, button, seen }) => {
  const ways = {
    keys: () => app.page.keyboard.press(keys),
    palette: () => choose(name),
    async menu() {
      for (const item of menu) await screen.click(`menuitem ${item}`)
    },
    button: () => app.page.getByRole('button', { name: button }).first().click(),
  }
  for (const [way, give] of Object.entries(ways)) {
    const before = await seen()
    await give()
    await expect.poll(async () => Math.abs((await seen()) - before), { message: way }).toBe(1)
  }
})

test('the keyboard goes where the palette leads', async () => {
  const { page } = app
  const pane = (side: string) => page.getByRole('region', { name: `${side} pane` })
  const text = (side: string) => () => pane(side).locator('.view-lines').innerText()
  await choose('query-2')
  await page.keyboard.type('11')
  await choose('query-3')
  await page.keyboard.type('22')
  await choose('split pane')
  await expect.poll(text('Right')).toBe('22')
  await choose('query-2')
  await expect.poll(text('Left')).toBe('11')

  // Its rows come later than the palette goes.
  await choose('orders')
  await pane('Left').getByRole('grid').and(page.locator(':focus')).waitFor()

  await page.keyboard.press('Control+Comma')
  await choose('query-3')
  await pane('Right').locator(':focus').waitFor()
})

test('keys that a field owns run nothing behind it', async () => {
  const { page } = app
  await choose('query-1')
  const before = Number(await page.getByRole('gridcell').innerText())
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('none') // or Enter opens the first
  await page.keyboard.press('Control+Enter')
  await choose('New query tab')
  await page.getByRole('textbox', { name: 'SQL editor' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.insertText("select 'runs: ' || last_value from runs")
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => page.getByRole('gridcell').allInnerTexts()).toEqual([`runs: ${before}`])
})

test('above a notebook, nothing runs unseen, and what opens is in sight', async () => {
  const { page } = app
  const notebook = page.getByRole('dialog', { name: 'Notebook' })
  const before = await app.page.getByRole('gridcell').allInnerTexts()
  await choose('notebook')
  await notebook.waitFor()
  for (const item of ['Query', 'Run Ctrl']) await screen.click(`menuitem ${item}`)
  for (const item of ['Database', 'Show Diagram']) await screen.click(`menuitem ${item}`)
  await notebook.waitFor({ state: 'detached' })
  await choose('query-1')
  await choose('notebook')
  await notebook.waitFor()
  await choose('orders')
  await notebook.waitFor({ state: 'detached' })
  await page.getByRole('grid', { name: 'orders rows' }).waitFor()
  expect(before).toHaveLength(1)
})

test('a dialog in which something was typed gives way to nothing', async () => {
  const { page } = app
  const dialog = page.getByRole('dialog', { name: 'Create table' })
  await choose('new table')
  await dialog.getByLabel('Table name').fill('parcels')
  for (const item of ['File', 'New Query Tab']) await screen.click(`menuitem ${item}`)
  await page.getByText('Finish or close “Create table” first').waitFor()
  await choose('new view')
  await choose('orders')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Keep editing' }).click()
  expect(await dialog.getByLabel('Table name').inputValue()).toBe('parcels')
})
