// A chat through the whole application: it reads real rows, changes something only once the user agrees, and
// stops at once. The model is scripted; its key stays between the application and its server.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AiEvent } from '../src/shared/ai/ai-event'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { HeldAnswer, startModelServer } from './support/model-server'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

const KEY = 'or-4711-kept-secret'
const model = await startModelServer()
let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    'CREATE TABLE orders AS SELECT generate_series(1, 7) id',
  )
  app = await startApplication(undefined, {
    KETREL_AI_ENDPOINT: model.chatUrl,
    KETREL_AI_MODELS_URL: model.modelsUrl,
  })
  await connectInWindow(app.page, database)
  await app.page.locator('.view-lines').waitFor()
  await app.page.evaluate(async (openrouterApiKey) => {
    const [saved] = await ketrel.vault.list()
    const connectionAiRowData = { [saved!.id]: true }
    await ketrel.settings.set({ openrouterApiKey, connectionAiRowData })
  }, KEY)
})
afterAll(() => app?.quit())
beforeEach(async () => {
  model.answers.length = 0
  model.requests.length = 0
  await listen()
})

const listen = () =>
  app.page.evaluate(() => {
    const heard: AiEvent[] = []
    Object.assign(window, { heard })
    ketrelEvents.on('ketrel:ai:event', (event) => heard.push(event))
  })
const heard = () => app.page.evaluate(() => (window as unknown as { heard: AiEvent[] }).heard)
const lastKind = async () => (await heard()).at(-1)?.kind

const ask = (content: string) =>
  app.page.evaluate(async (content) => {
    const schema = await ketrel.conn.introspect()
    const messages = [{ role: 'user' as const, content }]
    return ketrel.ai.chat({ requestId: 'chat', messages, schema, agent: true })
  }, content)
const query = (sql: string) => ({ calls: [{ name: 'query_database', args: { sql } }] })
const change = { sql: 'DELETE FROM orders WHERE id > 5', summary: 'Deletes 2 orders.' }
const proposal = { calls: [{ name: 'propose_change', args: change, id: 'change' }] }
const countOrders = () =>
  app.page.evaluate(async () => (await ketrel.query.run('SELECT count(*)::int FROM orders')).rows)

test('it reads, proposes, waits for the user, and goes on with the answer', async () => {
  model.answers.push(
    query('SELECT count(*) AS orders FROM orders'),
    proposal,
    '2 orders are gone. ✓',
  )
  await expect(ask('Delete the orders after 5')).resolves.toEqual({ accepted: true })
  await expect.poll(lastKind).toBe('action')
  expect((await heard()).at(-1)).toMatchObject({ name: 'propose_change', args: change })
  const [first, second] = model.requests
  expect(first!.messages[0]!.content).toContain('public.orders (id int')
  expect(second!.messages.at(-1)!.content).toMatch(/"orders":"?7/)
  expect(await countOrders()).toEqual([[7]])

  await app.page.evaluate(async (sql) => {
    await ketrel.query.run(sql)
    await ketrel.ai.actionResult({ requestId: 'chat', callId: 'change', outcome: 'applied' })
  }, change.sql)
  await expect.poll(lastKind).toBe('done')
  expect(model.requests[2]!.messages.at(-1)!.content).toContain('applied')
  const texts = (await heard()).flatMap((event) => (event.kind === 'delta' ? [event.text] : []))
  expect(texts.join('')).toBe('2 orders are gone. ✓')
  expect(await countOrders()).toEqual([[5]])
})

test('the key reaches its server and nobody else', async () => {
  model.answers.push({ status: 401, body: `You sent Bearer ${KEY}, which is no key of ours.` })
  await ask('Hello')
  await expect.poll(lastKind).toBe('error')
  expect(model.requests[0]!.headers.authorization).toBe(`Bearer ${KEY}`)
  const settings = await app.page.evaluate(() => ketrel.settings.get())
  const { models } = await app.page.evaluate(() => ketrel.ai.listModels())
  expect(models).toMatchObject([{ id: 'scripted' }])
  const logs = join(app.dataFolder, 'logs')
  const written = readdirSync(logs).map((file) => readFileSync(join(logs, file), 'utf8'))
  expect(written.join('')).toContain('[ketrel]')
  for (const place of [await heard(), settings, written, app.output()]) {
    expect(JSON.stringify(place)).not.toContain(KEY)
  }
})

test('a cancel ends the statement on the server, the open card, and the answer on its way', async () => {
  const cancel = () => app.page.evaluate(() => ketrel.ai.cancel('chat'))
  const running = () => runOnPostgres('postgres18', database, RUNNING)
  model.answers.push(query(ENDLESS))
  await ask('Count to a trillion')
  await expect.poll(running).toHaveLength(1)
  await cancel()
  await expect.poll(running).toHaveLength(0)

  model.answers.push(proposal)
  await ask('Delete some orders')
  await expect.poll(lastKind).toBe('action')
  await cancel()

  const answer = new HeldAnswer()
  model.answers.push(answer)
  await ask('Tell me a story')
  await answer.say('Once upon')
  await expect.poll(lastKind).toBe('delta')
  await cancel()
  await answer.leftAlone
  expect((await heard()).map(({ kind }) => kind)).toEqual(['action', 'delta'])
  expect(model.requests).toHaveLength(3) // no model was told what became of its call
})

test('a page that is loaded anew leaves no chat behind', async () => {
  const answer = new HeldAnswer()
  model.answers.push(answer)
  await ask('Tell me a story')
  await answer.asked
  await app.page.evaluate(() => location.reload())
  await answer.leftAlone
})

const ENDLESS = 'SELECT count(*) AS endless FROM generate_series(1, 1000000000000)'
const RUNNING = `SELECT pid FROM pg_stat_activity
  WHERE query LIKE '%AS endless%' AND state = 'active' AND pid <> pg_backend_pid()`
