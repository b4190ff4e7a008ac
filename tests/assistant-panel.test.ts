// A person works with the assistant, with the keyboard alone: asks about the schema, runs the SQL of an answer,
// lets one change happen and stops another. The model is scripted, the database is real.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { HeldAnswer, startModelServer } from './support/model-server'
import { pressAsItMoves } from './support/press-as-it-moves'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

const model = await startModelServer()
let app: RunningApplication
let database: string
const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await onServer('CREATE TABLE orders AS SELECT id, id * 10 total FROM generate_series(1, 7) id')
  await onServer(`CREATE TABLE invoices AS SELECT * FROM (VALUES ('2026-000421', 'ada@x.org', 340.00),
    ('2026-000422', 'bob@y.org', 12800.50), ('2026-000423', 'eve@z.org', 99.90)) i(number, email, total)`)
  app = await startApplication(undefined, {
    KETREL_AI_ENDPOINT: model.chatUrl,
    KETREL_AI_MODELS_URL: model.modelsUrl,
  })
  await connectInWindow(app.page, database)
  await app.page.locator('.view-lines').waitFor()
})
afterAll(() => app?.quit())

const focused = () =>
  app.page.evaluate(() => {
    const element = document.activeElement as HTMLElement
    return element.ariaLabel ?? element.innerText
  })

/** Presses a key until the control with this name has the focus, and then Enter. */
async function walkTo(name: string, key: 'Tab' | 'Shift+Tab') {
  for (let steps = 0; !(await focused()).startsWith(name); steps++) {
    if (steps === 20) throw new Error(`${key} does not lead to "${name}".`)
    await app.page.keyboard.press(key)
  }
  await app.page.keyboard.press('Enter')
}

/** Whether the model may read rows of the database. */
const allowRows = (allowed: boolean) =>
  app.page.evaluate(async (allowed) => {
    const [saved] = await ketrel.vault.list()
    await ketrel.settings.set({ connectionAiRowData: { [saved!.id]: allowed } })
  }, allowed)

async function ask(question: string) {
  await expect.poll(focused).toBe('Message the assistant')
  await app.page.keyboard.type(question)
  await app.page.keyboard.press('Enter')
}

test('whoever has set up nothing is told how to begin', async () => {
  const { page } = app
  await page.keyboard.press('Control+l')
  await page.getByText('Set it up in Settings → AI.').waitFor()
  await expect.poll(focused).toBe('Open Settings')
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'Settings' }).waitFor()
  await page.keyboard.press('Escape')

  await page.evaluate(() => ketrel.settings.set({ openrouterApiKey: 'or-4711' }))
  await page.reload()
  await app.attachAgain()
  await app.page.locator('.view-lines').waitFor()
})

test('an answer about the schema holds SQL that runs', async () => {
  const { page } = app
  const sql = 'SELECT sum(total) AS revenue FROM orders'
  model.answers.push(
    `## Earnings\nThe table \`orders\` has it:\n\n\`\`\`sql\n${sql}\n\`\`\`\n\n<b>Run</b> it.`,
  )
  await page.keyboard.press('Control+l')
  await ask('What did we earn?')
  await page.getByText('<b>Run</b> it.').waitFor() // as it was written, and not as markup
  await page.getByText('Earnings', { exact: true }).waitFor()
  expect(model.requests[0]!.messages[0]!.content).toContain('public.orders (id int')
  expect(await page.getByRole('grid').count()).toBe(0)
  await walkTo('Run', 'Shift+Tab')
  await page.getByRole('gridcell', { name: '280' }).waitFor()
})

test('the largest invoice is found by its number, and no e-mail address leaves', async () => {
  const { page } = app
  await allowRows(true)
  const sql = 'SELECT * FROM invoices'
  model.answers.push({ calls: [{ name: 'query_database', args: { sql } }] }, ({ messages }) => {
    const { rows } = JSON.parse(messages.at(-1)!.content) as { rows: Record<string, string>[] }
    const [largest] = rows.sort((a, b) => Number(b.total) - Number(a.total))
    return `The largest is ${largest!.number}, over ${largest!.total}.`
  })
  await page.keyboard.press('Control+l')
  await page.keyboard.press('Control+l') // closed, and open again with the focus in the message box
  await ask('Which invoice is the largest?')
  await page.getByText('The largest is 2026-000422, over 12800.50.').waitFor()
  const sent = model.requests.at(-1)!.messages.at(-1)!.content
  expect(sent).toContain('"email":"b•••@y.org"')
  expect(sent).toContain('never calculate with them')
})

test('what a trigger says is for the user, and not for the model', async () => {
  const { page } = app
  await onServer(`CREATE FUNCTION refuse() RETURNS trigger LANGUAGE plpgsql
    AS $$BEGIN RAISE EXCEPTION 'Ann still owes us'; END$$`)
  await onServer('CREATE TRIGGER refuse BEFORE UPDATE ON invoices EXECUTE FUNCTION refuse()')
  model.requests.length = 0
  const args = { sql: 'UPDATE invoices SET total = 0 WHERE total > 5', summary: '' }
  model.answers.push({ calls: [{ name: 'propose_change', args }] }, 'It was refused.')
  await page.keyboard.press('Control+l')
  await page.keyboard.press('Control+l')
  await ask('Clear the invoices')
  await page.getByText('Nothing is committed until you commit it.').waitFor()
  await walkTo('Preview with Safe Run', 'Shift+Tab')
  await page.getByText('It was refused.').waitFor()
  await page.getByText('Ann still owes us').first().waitFor()

  model.answers.push('Nothing to fix.')
  await page.locator('.view-lines').last().click()
  await page.keyboard.press('Control+Enter')
  await page.getByRole('button', { name: 'Fix with AI' }).click()
  await page.getByText('Nothing to fix.').waitFor()
  const [, answered, fixed] = model.requests.map(({ messages }) => messages.at(-1)!.content)
  for (const sent of [answered, fixed]) {
    expect(sent).toContain('A trigger or a routine of the database refused it')
    expect(sent).not.toContain('Ann')
  }
  model.requests.length = 0
  await allowRows(false)
})

test('a change happens once it was read and approved, and another one is stopped', async () => {
  const { page } = app
  const change = (sql: string) => ({
    calls: [{ name: 'propose_change', args: { sql, summary: '' } }],
  })
  const endless = 'CREATE TABLE late AS SELECT pg_sleep(600)::text'
  model.answers.push(change('UPDATE orders SET total = 0 WHERE id > 5'), change(endless))
  await page.keyboard.press('Control+l')
  await page.keyboard.press('Control+l') // closed, and open again with the focus in the message box
  await ask('Clean up')
  await page.getByText('Nothing is committed until you commit it.').waitFor()
  await walkTo('Preview with Safe Run', 'Shift+Tab')
  await expect.poll(focused).toBe('Roll back')
  expect(await onServer('SELECT FROM orders WHERE total = 0')).toEqual([])
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByText('Committed: 2 rows affected.').waitFor()
  expect(await onServer('SELECT FROM orders WHERE total = 0')).toHaveLength(2)
  await expect.poll(() => model.requests.length).toBe(2)
  expect(model.requests[1]!.messages.at(-1)!.content).toContain('applied')

  await page.getByText('No preview for this statement.').waitFor()
  await page.keyboard.press('Control+l')
  await page.keyboard.press('Control+l')
  await expect.poll(focused).toBe('Message the assistant')
  await walkTo('Run it', 'Shift+Tab')
  const running = () =>
    onServer(`SELECT FROM pg_stat_activity WHERE query = '${endless}'
    AND state = 'active' AND datname = current_database()`)
  await expect.poll(running).toHaveLength(1)
  await page.keyboard.press('Control+l')
  await page.keyboard.press('Control+l')
  await expect.poll(focused).toBe('Message the assistant')
  await walkTo('Stop', 'Tab')
  await page.getByText('Stopped; the statement may have run. Check the data.').waitFor()
  await expect.poll(running).toHaveLength(0)
  expect(await onServer(`SELECT FROM pg_tables WHERE tablename = 'late'`)).toEqual([])
})

test('the second of two clicks does not run the change that has come to lie under the pointer', async () => {
  const { page } = app
  const sql = 'CREATE TABLE unread ()'
  const isThere = async () =>
    (await onServer(`SELECT FROM pg_tables WHERE tablename = 'unread'`)).length > 0
  const calls = [
    { name: 'run_query', args: { sql: 'SELECT 1' }, id: 'read' },
    { name: 'propose_change', args: { sql, summary: '' }, id: 'change' },
  ]
  model.answers.push({ text: 'First I look.\n\n'.repeat(40), calls }, 'Done.')
  await page.getByLabel('Message the assistant').focus()
  await ask('Go')
  // Clicks as soon as the button is there, since a real click may come too late on a busy machine.
  const secondClick = page.evaluate(
    () =>
      new Promise((resolve) =>
        window.addEventListener('pointerover', ({ target }) => {
          if (!(target instanceof HTMLButtonElement) || target.innerText !== 'Run it') return
          const click = new MouseEvent('click', { bubbles: true, cancelable: true, detail: 2 })
          resolve({ isTaken: target.dispatchEvent(click), isDimmed: target.ariaDisabled })
        }),
      ),
  )
  await page.getByRole('button', { name: 'Run run query: SELECT 1' }).click()
  expect(await secondClick).toEqual({ isTaken: false, isDimmed: 'true' })
  await page.mouse.move(0, 0)
  expect(await isThere()).toBe(false)
  await page.getByRole('button', { name: `Run it: ${sql}` }).press('Enter')
  await expect.poll(isThere).toBe(true)
})

test('SQL is not run before its end has arrived', async () => {
  const answer = new HeldAnswer()
  model.answers.push(answer)
  await app.page.getByLabel('Message the assistant').focus()
  await ask('How do I forget the first order?')
  await answer.say('```sql\nDELETE FROM orders')
  const run = app.page.getByRole('log').getByRole('button', { name: 'Run' }).last()
  await expect.poll(() => run.isDisabled()).toBe(true)
  await answer.say(' WHERE id = 1\n```')
  await expect.poll(() => run.isEnabled()).toBe(true)
  await answer.finish()
})

test('a growing answer does not push the SQL of another block under the hand', async () => {
  const { page } = app
  const answer = new HeldAnswer()
  model.answers.push(answer)
  await page.getByLabel('Message the assistant').focus()
  await ask('Which one?')
  const block = '```sql\nSELECT 5 * 111\n```\n'
  await answer.say(block.repeat(5))
  const log = page.getByRole('log')
  await log.getByText('5 * 111').last().waitFor()
  const runs = log.getByRole('button', { name: 'Run', exact: true })
  let isPressed = false
  const press = pressAsItMoves(runs.last()).finally(() => (isPressed = true))
  for (let more = 0; more < 20 && !isPressed; more++) {
    await page.waitForTimeout(400) // in which the hand sets out
    await answer.say(block) // puts each button where the next one lay
  }
  expect(await press).toEqual({ name: 'Run', isTaken: false, isDimmed: true })
  await answer.finish()
  await runs.last().click() // once it lies still
  await page.getByRole('gridcell', { name: '555' }).waitFor()
})

test('whoever uses the mouse goes on writing in the panel, and not in their SQL', async () => {
  const { page } = app
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const box = page.getByLabel('Message the assistant')
  const editor = page.locator('.view-lines')
  const before = await editor.innerText()
  const typeHere = async (text: string) => {
    await expect.poll(focused).toBe('Message the assistant')
    await page.keyboard.type(text)
    expect(await box.inputValue()).toBe(text)
  }

  const answer = new HeldAnswer()
  model.answers.push(answer)
  await box.fill('How many?')
  await button('Send (Enter)').click()
  await typeHere('and why')
  await button('Stop').click()
  await button('Stop').waitFor({ state: 'detached' })
  await page.keyboard.type('?')
  await expect.poll(() => box.inputValue()).toBe('and why?')
  await box.fill('')
  await button('Clear conversation').click()
  await typeHere('anew')

  await page.getByRole('button', { name: /^Model: / }).click()
  await button('Refresh model list').click()
  await expect.poll(focused).toMatch(/^(Search models|Refresh model list)$/)
  await page.keyboard.press('Escape')
  expect(await editor.innerText()).toBe(before)
})
