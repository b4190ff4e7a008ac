// What the assistant's cards do to a real database, and what they say about it afterwards.
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import {
  createPostgresDatabase,
  holdStatements,
  runOnPostgres,
} from '../../../../../tests/support/servers'
import { openSessionStore } from '../../../../../tests/support/session-store'
import { postgresConfig, startWorker, type TestWorker } from '../../../../../tests/support/worker'
import type { AgentActionName, AiActionResult } from '../../../../shared/ai/agent-actions'
import type {
  SafeRunFinishRequest,
  SafeRunStartRequest,
} from '../../../../shared/safe-run/safe-run-records'
import { openRows } from '../../../../shared/results/open-rows'

/**
 * `vi.mock` is moved above the imports, so what its factory uses must be hoisted too. Tests change
 * the property rather than the binding.
 */
const hand = vi.hoisted(() => ({ rests: true }))
vi.mock('../../../base/hand-rests', async (original) => ({
  ...(await original<object>()),
  // The inner function reads `hand.rests` when it is called, so a change made after the watch
  // began still counts.
  watchHand: () => () => hand.rests,
}))

let worker: TestWorker
let database: string
/**
 * Goes to the server without the worker, so it sees what was really committed, not what an open
 * transaction of the session holds.
 */
const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)
/**
 * `SELECT FROM` without columns still returns one empty row per match, so the length tells whether
 * the table exists.
 */
const isThere = async (table: string) =>
  (await onServer(`SELECT FROM pg_tables WHERE tablename = '${table}'`)).length > 0

beforeAll(async () => {
  worker = await startWorker()
  database = await createPostgresDatabase('postgres18')
})
// Gives each test the same start: ids 1 to 3 with totals 2.5, 5 and 7.5, and a namesake in another
// schema with a different column. CASCADE also takes the view that a test may have put on `made`.
beforeEach(() =>
  onServer(`DROP SCHEMA IF EXISTS other CASCADE; DROP TABLE IF EXISTS orders, made CASCADE;
    CREATE TABLE orders AS SELECT id, id * 2.5 total, 'secret' note FROM generate_series(1, 3) id;
    CREATE SCHEMA other; CREATE TABLE other.orders (other int)`),
)
afterAll(() => worker.stop())
afterEach(() => vi.unstubAllGlobals())

async function readBeside(sql: string, params: unknown[] = []) {
  return openRows((await worker.ask('sidebandQuery', { sql, params })).result)
}

/** A chat on the database, in which the model may propose something. */
async function openChat() {
  const config = { ...postgresConfig('postgres18', database), id: 'a' }
  const results: AiActionResult[] = []
  // Database requests are answered by a real worker, while the `ai.*` ones are stubs, apart from
  // the read-only query. Outcomes meant for the model are collected in `results`.
  const { session, bridge } = await openSessionStore({
    'ai.chat': () => ({ accepted: true }),
    'ai.cancel': () => undefined,
    'ai.actionApproved': () => undefined,
    'ai.actionResult': (result: AiActionResult) => void results.push(result),
    'ai.runReadOnly': async (sql: string) =>
      openRows((await worker.ask('aiQuery', { sql })).result),
    'vault.connectById': async () => ({ info: await worker.ask('connect', { config }), config }),
    'conn.introspect': async (opts: object) => (await worker.ask('introspect', { opts })).info,
    'query.run': (sql: string, params?: unknown[]) => worker.query(sql, { params }),
    'query.cancel': async () =>
      (await worker.ask('cancel', {})).delivered ? 'sent' : 'nothing-running',
    'query.sideband': (sql: string, params?: unknown[]) => readBeside(sql, params),
    'query.safeRun': async (request: SafeRunStartRequest) =>
      (await worker.ask('safeRunStart', request)).report,
    'query.safeRunFinish': async (request: SafeRunFinishRequest) =>
      (await worker.ask('safeRunFinish', request)).outcome,
  })
  const store = session.getState
  await store().connectSaved('a')
  // Waits for the schema to have columns, so that the chat starts with the tables known.
  await vi.waitUntil(() => store().schema?.columns.length)
  // Gives the store the request id that `propose` puts on its events.
  await store().aiAsk('Help me')
  let calls = 0

  /** Lets the model propose an action and waits for its card. Returns a function that reads the card. */
  async function propose(name: AgentActionName, args: Record<string, unknown>) {
    // The card appears some time after the event, so a growing map is the sign of it. Maps keep
    // insertion order, which makes the last entry the new card.
    const known = store().aiActions.size
    const event = { kind: 'action', callId: `call-${++calls}`, name, args } as const
    store().aiApplyEvent({ ...event, requestId: store().aiRequestId! })
    await vi.waitUntil(() => store().aiActions.size > known)
    const { id } = [...store().aiActions.values()].at(-1)!
    // Returns a reader instead of the card, so that each check sees the card as it is by then.
    return () => store().aiActions.get(id)!
  }
  // Looks up the active tab anew on each call, since approving a card can bring another tab to the
  // front.
  const tab = () => store().tabs.find(({ id }) => id === store().activeTabId)!
  return { session, store, bridge, results, propose, tab }
}

test('a read runs beside the session, and its rows go back with the outcome', async () => {
  const { store, results, propose, tab } = await openChat()
  const card = await propose('run_query', { sql: 'SELECT id, note FROM orders ORDER BY id' })
  await store().aiApproveAction(card().id)
  expect(card()).toMatchObject({ status: 'applied', note: '3 rows' })
  expect(tab()).toMatchObject({
    sql: 'SELECT id, note FROM orders ORDER BY id',
    queryRunState: 'idle',
  })
  expect(results[0]!.data).toMatchObject({ columns: ['id', 'note'], rowCount: 3 })

  // The server's error must reach all three places: the card, the tab and the outcome for the
  // model.
  const broken = await propose('run_query', { sql: 'SELECT nothing FROM orders' })
  await store().aiApproveAction(broken().id)
  expect(broken().note).toContain('column "nothing" does not exist')
  expect(tab().queryError).toBe(broken().note)
  expect(results[1]).toMatchObject({ outcome: 'failed', dbError: broken().note })

  // One row more than the 10000 that are kept, so the result counts as truncated.
  const long = await propose('run_query', { sql: 'SELECT generate_series(1, 10001)' })
  await store().aiApproveAction(long().id)
  expect(long().note).toBe('The first 10000 rows; there are more')
})

test('a change is previewed, and kept only when the user commits it', async () => {
  const { store, results, propose } = await openChat()
  const args = { sql: 'UPDATE orders SET total = 1', summary: '' }
  const card = await propose('propose_change', args)
  await store().aiApproveAction(card().id)
  expect(card().note).toBe('Waiting for your confirmation…')
  // Approving the card is not enough: the gate has to be confirmed as well before the preview is
  // run.
  store().confirmProdGate()
  await vi.waitUntil(() => store().safeRun?.phase === 'review')
  expect(card()).toMatchObject({
    status: 'running',
    note: expect.stringContaining('Preview ready'),
  })
  // While a preview is open, a new card fails as soon as it is proposed, without an approval. This
  // is the first entry in `results`.
  const next = await propose('run_query', { sql: 'SELECT 1' })
  expect(next()).toMatchObject({
    status: 'failed',
    note: expect.stringContaining('Safe Run is waiting'),
  })
  await store().commitSafeRun()
  expect(card()).toMatchObject({ status: 'applied', note: 'Committed: 3 rows affected.' })
  // The update has no WHERE, so all three rows must have changed.
  expect(await onServer('SELECT FROM orders WHERE total = 1')).toHaveLength(3)

  const update = { sql: 'UPDATE orders SET total = 0 WHERE id = 1', summary: '' }
  const stopped = await propose('propose_change', update)
  await store().aiApproveAction(stopped().id)
  await store().aiCancel()
  expect(stopped().note).toBe('Stopped; the preview was rolled back. Nothing changed.')
  await vi.waitUntil(() => store().safeRun?.phase === 'rolledBack')
  // The commit before has set each total to 1, so a 0 could come only from the stopped update.
  expect(await onServer('SELECT FROM orders WHERE total = 0')).toEqual([])
  // The first outcome is the refused read and the second the commit. The change stopped by
  // `aiCancel` adds none.
  expect(results.map(({ outcome }) => outcome)).toEqual(['failed', 'applied'])
})

test('a change that waits for its turn never runs once it is stopped', async () => {
  const { store, propose, tab } = await openChat()
  // `held.wait` keeps the statement that contains it busy until `release`, so what comes after has
  // to queue.
  const held = await holdStatements('postgres18', database)
  store().setSql(`SELECT ${held.wait}`)
  // Remembered because approving the card makes another tab active, and the query in this one is
  // checked at the end.
  const others = tab().id
  const running = store().runQuery()
  const card = await propose('propose_change', { sql: 'CREATE TABLE made (id int)', summary: '' })
  // Not awaited, as the approval cannot finish while the statement is queued.
  void store().aiApproveAction(card().id)
  await vi.waitUntil(() => tab().queryLifecycle.phase === 'queued')
  await store().aiCancel()
  expect(card().note).toBe('Stopped before the statement ran.')
  await held.release()
  await running
  // Stopping the queued change must leave the user's own query alone, which ends without an error.
  expect(store().tabs.find(({ id }) => id === others)!.queryError).toBeNull()
  expect(await isThere('made')).toBe(false)
})

test('a running change is stopped on the server, and nobody claims to know how it ended', async () => {
  const { store, propose, tab } = await openChat()
  // Sleeps long enough to be still running when the stop arrives.
  const sql = 'CREATE TABLE made AS SELECT pg_sleep(30)::text'
  const card = await propose('propose_change', { sql, summary: '' })
  void store().aiApproveAction(card().id)
  // Stopping earlier would meet a statement that had not started, which is the case of the
  // previous test.
  await vi.waitUntil(() => tab().queryRunningSql === sql)
  await store().aiCancel()
  expect(card().note).toBe('Stopped; the statement may have run. Check the data.')
  // The note is written before the server has answered, so the table is looked for only once the
  // tab reports the cancellation.
  await vi.waitUntil(() => tab().queryLifecycle.phase === 'cancelled')
  expect(await isThere('made')).toBe(false)
})

test('the rows of a shown view say which columns stand behind its names', async () => {
  // The view hides `password` behind the name `remark`, so the name alone would not show what the
  // column holds.
  await onServer(`CREATE TABLE made AS SELECT 1 AS id, 'x'::text AS password;
    CREATE VIEW shown AS SELECT id, password AS remark FROM made`)
  const { store, results, propose } = await openChat()
  const card = await propose('show_table', { schema: 'public', table: 'shown' })
  await store().aiApproveAction(card().id)
  const [id, remark] = results[0]!.data!.sources!
  // `id` keeps its name in the view and has nothing to add.
  expect(id).toEqual([])
  expect(remark).toContainEqual({ name: 'password' })
})

test('a view of a table is applied, undone, and never lands on a namesake', async () => {
  const { store, results, propose, tab } = await openChat()
  // With `other.orders` in the active tab, matching by table name alone would change the wrong
  // tab.
  await store().openTable('other', 'orders')
  const view = {
    columns: ['id', 'total'],
    sort: [{ column: 'id', direction: 'desc' }],
    limit: 2,
    filters: [{ column: 'total', op: '>', value: '3' }],
  }
  const card = await propose('show_table', { schema: 'public', table: 'orders', ...view })
  await store().aiApproveAction(card().id)
  expect(card()).toMatchObject({ status: 'applied', note: undefined })
  expect(tab()).toMatchObject({ tableSchema: 'public', pageSize: 2 })
  // `total > 3` leaves ids 2 (5) and 3 (7.5), and descending order puts 3 first.
  expect(tab().queryResult!.rows.map(([id]) => Number(id))).toEqual([3, 2])
  expect(results[0]!.data).toMatchObject({ rowCount: 2, isCut: true }) // the next page may hold more
  await store().aiUndoAction(card().id)
  // Without the filter and the limit, all three rows are back.
  expect(tab().queryResult!.rows).toHaveLength(3)

  // Created after the chat has loaded its schema, so a table missing from that copy must not be
  // refused on its word.
  await onServer('CREATE TABLE made (id int)')
  const made = await propose('show_table', { schema: 'public', table: 'made' })
  expect(made().status).toBe('pending')
  const misspelt = await propose('show_table', { schema: 'public', table: 'ordrs' })
  expect(misspelt().note).toBe('Table public.ordrs does not exist. Close names: orders.')
})

test('a view that may be applied at once waits if the user has gone on typing', async () => {
  const { session, propose } = await openChat()
  session.setState(({ settings }) => ({ settings: { ...settings, aiAutoApplyViews: true } }))
  hand.rests = false
  const late = await propose('show_table', { schema: 'public', table: 'orders' })
  hand.rests = true
  const card = await propose('show_table', { schema: 'public', table: 'orders' })
  // The later card being applied shows that the setting works, so the first one is pending because
  // of the typing.
  await vi.waitUntil(() => card().status === 'applied')
  expect(late().status).toBe('pending')
})

test('a note that was refused waits for a better text', async () => {
  const { store, bridge, results, propose } = await openChat()
  bridge.answers['memory.add'] = () => ({ ok: false, error: 'Already remembered.' })
  const card = await propose('remember', { text: 'total is in euros' })
  await store().aiApproveAction(card().id)
  expect(card()).toMatchObject({ status: 'pending', note: 'Already remembered.' })
  // A refused note is not an answer: the card stays open and nothing is sent to the model.
  expect(results).toEqual([])
  store().aiEditMemoryAction(card().id, 'total is in cents')
  expect(card()).toMatchObject({ memoryText: 'total is in cents', note: undefined })
  store().aiRejectAction(card().id)
  // Matching against an array also checks its length, so the rejection is the one outcome sent.
  expect(results).toMatchObject([{ outcome: 'rejected' }])
})
