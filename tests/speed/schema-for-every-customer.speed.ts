// A database with a schema for each of 3,000 customers, 150,000 tables: who works in one schema never waits for
// the others, and the assistant learns of no other customer's tables.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { newDataFolder, startApplication, type RunningApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { longestFreeze } from '../support/longest-freeze'
import { holdTo } from '../support/measure'
import { startModelServer } from '../support/model-server'
import { addCustomerSchemas } from '../support/schema-for-every-customer'
import { createPostgresDatabase, servers } from '../support/servers'

const FREEZE_MS = 200
const COMPARISON_MS = 3_000 // of a million columns, in one go
/**
 * Started while the module loads, because the environment below needs its addresses before any
 * application starts.
 */
const model = await startModelServer()
/**
 * Kept in a constant, so that the restart further down finds the settings of the first start.
 */
const folder = newDataFolder()
const env = { KETREL_AI_ENDPOINT: model.chatUrl, KETREL_AI_MODELS_URL: model.modelsUrl }
let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await addCustomerSchemas({ ...servers.postgres18, database }, 3_000)
  app = await startApplication(folder, env)
  await app.page.evaluate(() => ketrel.settings.set({ openrouterApiKey: 'key' }))
  await app.page.reload()
  await connectInWindow(app.page, database)
  // The long limit leaves time to read 3,000 schemas before the button can be used.
  await app.page.getByTitle('Switch schema').click({ timeout: 120_000 })
  // The digits narrow the list to tenant_0142, and Enter chooses it. The tests below rely on this
  // schema being the chosen one.
  await app.page.getByLabel('Schemas', { exact: true }).getByRole('combobox').fill('0142')
  await app.page.keyboard.press('Enter')
  await table('invoices').waitFor()
})
afterAll(() => app?.quit())

/**
 * The filter matches parts of names too, hence the first match. The hook above can use this
 * constant because it runs only after the whole module has been evaluated.
 */
const table = (name: string) => app.page.getByRole('treeitem').filter({ hasText: name }).first()

/**
 * Holds only the longest single freeze to the goal; the whole duration is merely printed. Work of
 * four seconds passes if the page never stalls for more than 200 ms in it.
 */
async function holdFreeze(what: string, work: () => Promise<unknown>, goal = FREEZE_MS) {
  const start = performance.now()
  const freeze = await longestFreeze(app.page, work)
  process.stdout.write(`${what}: took ${Math.round(performance.now() - start)} ms\n`)
  holdTo(`${what}, the longest freeze`, [freeze], goal)
}

/**
 * Types at about the pace of a person, 60 ms a letter, so that the work for one key can get in the
 * way of the next.
 */
async function type(text: string) {
  for (const letter of text) await app.page.keyboard.type(letter, { delay: 60 })
}

test('typing in the searches', async () => {
  const { page } = app
  await page.getByLabel('Search tables').click()
  await holdFreeze('the search of the tree', async () => {
    await type('invoi')
    await table('invoices').waitFor()
  })
  // The search is emptied again, since it would hide the customers table that the next test
  // clicks.
  await page.getByLabel('Search tables').fill('')
  await holdFreeze('opening the palette', async () => {
    await page.keyboard.press('Control+k')
    await page.getByRole('option').first().waitFor()
  })
  await holdFreeze('the search of the palette', async () => {
    await type('invoi')
    await page.getByRole('option', { name: 'invoices' }).first().waitFor()
  })
  await page.keyboard.press('Escape')
  await page.locator('.monaco-editor .view-lines').click()
  await holdFreeze('completion', async () => {
    await type('select * from invoi')
    await page.locator('.suggest-widget').getByText('invoices').first().waitFor()
  })
  await page.keyboard.press('Escape')
})

test('opening a table and reading it again', async () => {
  const { page } = app
  await holdFreeze('opening a table', async () => {
    await table('customers').click()
    await page.getByRole('gridcell').first().waitFor()
  })
  await holdFreeze('reading it again', async () => {
    await page.keyboard.press('Control+r')
    // Nothing on the page is waited for here, so the freezes are watched for a fixed three
    // seconds.
    await page.waitForTimeout(3_000)
  })
})

test('the assistant learns of the chosen schema', async () => {
  const { page } = app
  // The model's answer is laid ready before the question is sent.
  model.answers.push('Two of them.')
  await holdFreeze('a question to the assistant', async () => {
    await page.keyboard.press('Control+l')
    await page.getByLabel('Message the assistant').fill('Which invoices are unpaid?')
    await page.keyboard.press('Enter')
    await page.getByText('Two of them.').waitFor()
  })
  // The first request the model server received is taken, with all its messages, so nothing sent
  // along with the question escapes the check.
  const told = model.requests[0]!.messages.map(({ content }) => content).join('\n')
  expect(told).toMatch(/tenant_0142\.invoices \(id int/)
  // Every schema name in the text is collected and duplicates fall away. A single mention of
  // another customer would add a second name and fail, and so would no mention at all.
  expect(new Set(told.match(/tenant_\d+/g))).toEqual(new Set(['tenant_0142']))
})

test('the database search reads one schema', async () => {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('search in database')
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Search in database' })
  await dialog.getByLabel('Text or number to find').fill('Customer of')
  await holdFreeze('choosing the schema to search', async () => {
    await dialog.getByLabel('Schema', { exact: true }).click()
    await type('0142')
    await page.keyboard.press('Enter')
  })
  await holdFreeze('the search in one schema', async () => {
    await dialog.getByRole('button', { name: 'Search', exact: true }).click()
    await dialog.getByText('Customer of tenant_0142').waitFor()
    // 150,000 tables in 3,000 schemas are 50 in each, so this count proves that the search kept to
    // one schema.
    await dialog.getByText(/^Searched 50 tables /).waitFor()
  })
  await page.keyboard.press('Escape')
})

test('the chosen schema is there after a restart', async () => {
  await app.quit()
  // The new application takes the place of the old one in the shared variable, so the next test
  // and the final quit reach the one that runs.
  app = await startApplication(folder, env)
  await expect
    .poll(() => app.page.getByTitle('Switch schema').innerText(), { timeout: 60_000 })
    .toBe('tenant_0142')
})

// Needs all columns of the database. They arrive in parts, but are compared as a whole, which freezes the page.
test('a schema diff', async () => {
  const { page } = app
  await page.keyboard.press('Control+k')
  await page.keyboard.type('schema diff')
  const dialog = page.getByRole('dialog', { name: 'Schema diff' })
  // Enter, which opens the dialog, is already part of the measured work, so the arrival of the
  // columns is watched as well as the comparison. The goal is the higher one for this reason.
  await holdFreeze(
    'a schema diff of the database with itself',
    async () => {
      await page.keyboard.press('Enter')
      await dialog.getByLabel('To (new)').click()
      await page.getByRole('option', { name: /^Live/ }).click()
      // Nothing was altered, so the comparison must find no difference. The exact text appears
      // only when it has finished, for which up to five minutes are allowed.
      const answer = dialog.getByText('no changes in tables and columns', { exact: true })
      await answer.waitFor({ timeout: 300_000 })
    },
    COMPARISON_MS,
  )
})
