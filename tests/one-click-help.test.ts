// A person lets the assistant repair a statement, explain a plan and filter a table, with the keyboard alone.
// The model is scripted, the databases are real.
import { afterEach, expect, test } from 'vitest'
import type { RunningApplication } from './support/application'
import { startModelServer } from './support/model-server'
import { openEngine, type EngineInWindow } from './support/open-engine'
import { paste } from './support/paste'

const model = await startModelServer()
let app: RunningApplication
afterEach(() => app?.quit())

const TABLE = `CREATE TABLE orders (id int PRIMARY KEY, total int, status varchar(9));
INSERT INTO orders VALUES (1, 10, 'paid'), (2, 20, 'open'), (3, 30, 'open')`

/** Opens a database with a table, and names the scripted model in the settings. */
async function openShop(engine: EngineInWindow) {
  app = await openEngine(engine)
  const chosen = { aiProvider: 'local', aiLocalUrl: model.url, aiLocalModel: 'scripted' } as const
  await app.page.evaluate((chosen) => ketrel.settings.set(chosen), chosen)
  await app.page.reload()
  await app.attachAgain()
  await app.page.locator('.view-lines').click()
  await write(TABLE)
  await app.page.keyboard.press('Control+Shift+Enter')
  await app.page.getByText('3 rows affected').waitFor()
  await app.page.keyboard.press('Control+m') // Tab leaves the editor from now on
}

async function write(sql: string) {
  await app.page.keyboard.press('Control+a')
  await paste(app.page, sql)
}

const focused = () =>
  app.page.evaluate(() => {
    const element = document.activeElement as HTMLElement
    return element.ariaLabel ?? element.innerText
  })

async function pressOn(name: string, key = 'Tab') {
  for (let steps = 0; !(await focused()).startsWith(name); steps++) {
    if (steps === 30) throw new Error(`${key} does not lead to "${name}".`)
    await app.page.keyboard.press(key)
  }
  await app.page.keyboard.press('Enter')
}

async function repair(failing: string, fixed: string) {
  const { page } = app
  await write(failing)
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: 'Fix with AI' }).waitFor()
  model.answers.push(`It is called total.\n\`\`\`sql\n${fixed};\n\`\`\``)
  await pressOn('Fix with AI')
  await expect.poll(focused).toBe('Apply to editor')
  expect(await page.getByRole('grid').count()).toBe(0) // nothing runs by itself
  await page.keyboard.press('Enter')
  await page.getByText('Applied to the editor. Review it, then run.').waitFor()
  await expect.poll(focused).toContain('SQL editor') // where one reviews it
  await page.keyboard.press('Control+Enter')
  await page.getByRole('gridcell', { name: '60' }).waitFor()
}

test('PostgreSQL: a statement is repaired, its plan explained, and a table filtered in words', async () => {
  await openShop('PostgreSQL')
  const { page } = app
  await repair('SELECT sum(totl) FROM orders', 'SELECT sum(total) FROM orders')
  // PostgreSQL quotes the stored value, which nobody has released.
  await repair('SELECT sum(status::int) FROM orders', 'SELECT sum(total) FROM orders')
  const question = model.requests.at(-1)!.messages.at(-1)!.content
  expect(question).toContain('invalid input syntax for type integer: "***"')
  expect(question).not.toContain('paid')

  const advice = '-- It reads every row.\nCREATE INDEX orders_total ON orders (total)'
  model.answers.push(`One scan of \`orders\`.\n\`\`\`sql\n${advice}\n\`\`\``)
  await pressOn('Run options')
  await pressOn('Explain Analyze…', 'ArrowDown')
  await page.getByText('Seq Scan').waitFor()
  await pressOn('Explain with AI')
  await page.getByText('One scan of').waitFor()
  expect(model.requests.at(-1)!.messages.at(-1)!.content).toContain('Seq Scan on public.orders')
  await pressOn('Open in editor')
  const tab = page.getByRole('tab', { selected: true, name: 'query-2.sql' })
  await tab.waitFor()
  await page
    .locator('.view-lines')
    .getByText('CREATE INDEX CONCURRENTLY orders_total ON orders (total);')
    .waitFor()

  const filters = [{ column: 'status', op: '=', value: 'open' }]
  await askForView('only the open ones', { filters, explanation: 'Open orders.' })
  await expect.poll(focused).toBe('Apply this view')
  await page.keyboard.press('Enter')
  await page.getByText('2 rows', { exact: true }).waitFor()
  await expect.poll(focused).toBe('Undo this view change')
  await page.keyboard.press('Enter')
  await page.getByText('3 rows', { exact: true }).waitFor()
})

test('MariaDB: a statement is repaired, and a condition becomes a query that runs there', async () => {
  await openShop('MariaDB')
  await repair('SELECT sum(totl) FROM orders', 'SELECT sum(total) FROM orders')
  expect(model.requests.at(-1)!.messages[0]!.content).toContain('MariaDB')

  const { page } = app
  await askForView('odd or cheap', { where: 'id % 2 = 1 OR total < 20', explanation: '' })
  await expect.poll(focused).toBe('Open in editor')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { selected: true, name: 'query-2.sql' }).waitFor()
  await page.keyboard.press('Control+Enter')
  await page.getByText('2 rows', { exact: true }).waitFor()
})

async function askForView(request: string, answer: object) {
  const { page } = app
  await page.getByPlaceholder('Search for item…').press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByText('3 rows', { exact: true }).waitFor()
  model.answers.push(JSON.stringify(answer))
  await pressOn('Ask')
  await expect.poll(focused).toBe('Describe the view')
  await page.keyboard.type(request)
  await page.keyboard.press('Enter')
}
