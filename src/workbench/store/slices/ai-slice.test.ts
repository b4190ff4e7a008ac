/*
 * Drives the assistant's side of the session store and checks both what it sends out and what it
 * shows. A test asks through the store, plays the engine's part by applying events under a request
 * id, then reads the chat, the cards and the calls that the bridge recorded. That id ties the
 * parts together: events without one of their own go to the request under way, while late events
 * and those of outside clients name theirs. The order of events matters, since several tests let
 * an answer arrive after a stop, a failure or a change of connection.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'
import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AiChatRequest } from '../../../shared/ai/chat'
import type { AttachedImage } from '../session/attached-image'

// Takes back globals replaced through vi.stubGlobal, so that none reaches the next test.
afterEach(() => vi.unstubAllGlobals())

/**
 * Opens a store that is already connected to 'a'. The given answers are spread last, so a test can
 * replace a default one.
 */
async function connected(answers: Parameters<typeof openSessionStore>[0] = {}) {
  const { session, bridge } = await openSessionStore({
    'ai.chat': () => ({ accepted: true }),
    'ai.cancel': () => undefined,
    'ai.actionResult': () => undefined,
    'ai.actionApproved': () => undefined,
    ...answers,
  })
  // This is the getter, not a snapshot: a state kept in a variable would still show the old values
  // after the next change.
  const store = session.getState
  await store().connectSaved('a')
  const requests = () =>
    bridge.calls
      .filter(({ name }) => name === 'ai.chat')
      .map(({ args }) => args[0] as AiChatRequest)
  const results = () =>
    bridge.calls.filter(({ name }) => name === 'ai.actionResult').map(({ args }) => args[0])
  // The conditional type spreads over the union. A plain Omit of the union would keep just the
  // fields that its members share, and lose such as `text`.
  type Sent<Event> = Event extends unknown ? Omit<Event, 'requestId'> : never
  // The default id is read at each call, so an event belongs to the request under way at that
  // moment. Once a request has ended, its id must be passed in.
  const hear = (event: Sent<AiEvent>, requestId = store().aiRequestId!) =>
    store().aiApplyEvent({ ...event, requestId } as AiEvent)
  const cards = () => [...store().aiActions.values()]
  return { session, store, bridge, requests, results, hear, cards }
}

const change = { sql: 'DELETE FROM t', summary: '' }
const proposal = { kind: 'action', callId: 'call-1', name: 'propose_change', args: change } as const
const done = { kind: 'done' } as const

test('a question goes out with what is known, and the next one with what became of the cards', async () => {
  const { store, requests, hear, cards } = await connected()
  store().setSql("ALTER ROLE app PASSWORD 'hunter22'")
  await expect(store().aiAsk('  Clean up ')).resolves.toBe(true)
  expect(store()).toMatchObject({ aiPending: true, rightPanelMode: 'ai' })
  await expect(store().aiAsk('Another one')).resolves.toBe(false)
  const [first] = requests()
  expect(first).toMatchObject({ engine: 'postgres', agent: true, schema: schemaOf('public') })
  // The password literal is masked before the text leaves the store; the statement around it stays
  // readable.
  expect(first!.context).toBe("Current tab: SQL editor\nALTER ROLE app PASSWORD '***FILL-IN***'")

  hear({ kind: 'delta', text: 'I will ' })
  hear({ kind: 'delta', text: 'delete.\n' })
  hear(proposal)
  store().aiRejectAction(cards()[0]!.id, ' only the old ones ')
  hear({ kind: 'delta', text: '\nThen not.' })
  hear(done)
  // Adjacent deltas join into one part, and a card splits the text. The part after the card loses
  // its leading line break.
  expect(store().aiChat.at(-1)).toMatchObject({
    streaming: false,
    parts: [{ text: 'I will delete.\n' }, { kind: 'action' }, { text: 'Then not.' }],
  })
  await store().aiAsk('Go on')
  // The reply goes back as one text in which the card has become its outcome, the trimmed reason
  // and its SQL, so the model learns that nothing was deleted.
  expect(requests()[1]!.messages.map(({ content }) => content)).toEqual([
    'Clean up',
    'I will delete.\n[propose_change: rejected — "only the old ones"]\n```sql\nDELETE FROM t\n```\nThen not.',
    'Go on',
  ])
})

test.each([true, false])(
  'a password without its column name stays here, also of a schema that nobody has opened (shared: %s)',
  async (aiSendSchema) => {
    const table = { schema: 'public', name: 't', kind: 'table', rowCountEstimate: null }
    const column = (name: string, ordinal: number) => ({
      schema: 'auth',
      table: 'users',
      name,
      dataType: 'text',
      ordinal,
    })
    // The columns of auth are given just to a call that names this schema, so masking works only
    // if the store asks for them first. The INSERT names no columns: 'hunter22' is the second
    // value, and ordinal 2 is `password`.
    const { store, requests } = await connected({
      'conn.introspect': ({ columnSchemas = [] }: { columnSchemas?: string[] }) => ({
        ...schemaOf('public', 'auth'),
        tables: [table, { ...table, schema: 'auth', name: 'users' }],
        columns: columnSchemas.includes('auth') ? [column('name', 1), column('password', 2)] : [],
      }),
    })
    await store().updateSettings({ aiSendSchema, aiProvider: 'codex' })
    await vi.waitFor(() => expect(store()).toMatchObject({ schemaLoading: false }))
    store().setSql("INSERT INTO auth.users VALUES ('ann', 'hunter22')")
    const { askAboutSql } = await import('../../commands/assistant-commands')
    await askAboutSql(store())
    const [{ context, messages }] = requests() as [AiChatRequest]
    const marked = expect.stringContaining("VALUES ('ann', '***FILL-IN***')")
    expect([context, messages[0]!.content]).toEqual([marked, marked])
  },
)

test('a request takes six images of a message and twelve of a chat', async () => {
  const { store, requests, hear } = await connected()
  const dataUrl = 'data:image/png;base64,AAAA'
  const image: AttachedImage = { id: '1', name: 'a', size: 3, width: 1, height: 1, dataUrl }
  // Seven images go with each prompt. The blank third one is still sent, because it has images.
  for (const prompt of ['one', 'two', ' ']) {
    await store().aiAsk(prompt, { images: Array(7).fill(image) })
    hear(done)
  }
  const parts = requests()[2]!.messages.map(({ content }) => content as { type: string }[])
  // Six of seven are kept per message, which makes 18 for three. The limit of twelve is filled
  // from the newest message back, so the first one keeps none.
  expect(parts.map((of) => of.filter(({ type }) => type === 'image_url').length)).toEqual([0, 6, 6])
  expect(parts[2]).toHaveLength(6) // and no text
})

test('a question that fails says why, and does not end the next one', async () => {
  // Without an answer the call stays open until the test settles it, which lets events overtake
  // it.
  const { store, bridge, hear, requests } = await connected({ 'ai.chat': undefined! })
  const asked = store().aiAsk('Hello')
  const refusal = await bridge.held('ai.chat')
  hear({ kind: 'error', message: 'no OpenRouter API key configured' })
  const again = store().aiAsk('Hello again')
  // The refusal of the first call arrives while the second question is pending, and must not end
  // that one.
  refusal.answer({ accepted: false })
  await expect(asked).resolves.toBe(false)
  expect(store().aiPending).toBe(true)
  expect(store().aiChat[1]!.error).toBe('no OpenRouter API key configured')
  ;(await bridge.held('ai.chat')).fail('The application is busy')
  await expect(again).resolves.toBe(false)
  expect(store().aiChat[3]!.error).toBe('The application is busy')
  expect(requests()[1]!.messages).toHaveLength(2) // without the answer that never came
})

test('what comes after a stop is dropped', async () => {
  const { store, hear } = await connected()
  await store().aiAsk('Tell me a story')
  // Kept now because the stop sets aiRequestId to null, and the late delta below still needs the
  // id.
  const requestId = store().aiRequestId!
  hear({ kind: 'delta', text: 'Once' })
  const stopped = store().aiCancel()
  hear(proposal) // a proposal that was on its way when the user stopped
  await stopped
  hear({ kind: 'delta', text: ' upon' }, requestId)
  expect(store()).toMatchObject({ aiPending: false, aiRequestId: null })
  expect(store().aiChat[1]).toMatchObject({ content: 'Once', streaming: false })
  expect([...store().aiActions.values()]).toMatchObject([{ status: 'cancelled' }])
})

test('proposals of outside clients wait for the chat, and those that expired are not shown as alive', async () => {
  const { store, hear, cards } = await connected()
  const proposes = 'change'
  const external = { kind: 'external', connectionId: 'a', client: 'Cline', proposes } as const
  // Both requests use callId 'call-1', so the withdrawal below must be matched by request id too,
  // or it would end the wrong card.
  const propose = (id: string) => (hear(external, id), hear(proposal, id))
  await store().aiAsk('Tell me a story')
  propose('mcp-1')
  propose('mcp-2')
  hear({ kind: 'withdraw', callId: 'call-1', reason: 'Withdrawn: it expired.' }, 'mcp-1')
  hear(done, 'mcp-1')
  expect(cards()).toEqual([])

  // The end of the user's own question lets the waiting requests in. The first was withdrawn
  // meanwhile and shows as cancelled; the second becomes the current one.
  hear(done)
  expect(cards()).toMatchObject([
    { requestId: 'mcp-1', status: 'cancelled', note: 'Withdrawn: it expired.' },
    { requestId: 'mcp-2', status: 'pending' },
  ])
  expect(store().aiRequestId).toBe('mcp-2')
  hear(done)
  await store().aiAsk('Go on')
  // Two outside requests with two messages each, still there after the next question.
  expect(store().aiChat.filter(({ external }) => external)).toHaveLength(4)
})

test('a proposal out of sight opens nothing and says where it waits, until it is seen or over', async () => {
  const { store, hear } = await connected()
  const { useUpdateToasts } = await import('../use-update-toasts')
  const external = { kind: 'external', connectionId: 'a', client: 'Cline' } as const
  const toasts = () => useUpdateToasts.getState().toasts
  store().setCanvasMode('settings')
  hear({ ...external, proposes: 'change' }, 'mcp-1')
  hear(proposal)
  expect(toasts()).toMatchObject([{ title: 'Cline wants to change data' }])
  hear(done)
  expect(toasts()).toEqual([])
  hear({ ...external, proposes: 'note' }, 'mcp-2')
  toasts()[0]!.actions[0]!.run()
  expect(store()).toMatchObject({ canvasMode: 'database', rightPanelMode: 'ai' })
  expect(toasts()).toEqual([])
  hear(done)

  store().setRightPanelMode('details') // where a value may be half typed
  hear({ ...external, proposes: 'change' }, 'mcp-4')
  expect(store().rightPanelMode).toBe('details')
  expect(toasts()).toMatchObject([{ actions: [{ label: 'Review' }] }])
  hear(done)

  await store().disconnect()
  hear({ ...external, proposes: 'note' }, 'mcp-3')
  expect(toasts()).toMatchObject([{ detail: expect.stringContaining('once a connection is open') }])
  await store().connectSaved('a')
  // Connecting makes the waiting request current, but it is still out of sight, so the toast stays
  // and now offers Review.
  expect(store().aiRequestId).toBe('mcp-3')
  expect(toasts()).toMatchObject([{ actions: [{ label: 'Review' }] }])
})

test('an outside note about a closed connection comes into the open chat, and is kept where it belongs', async () => {
  const note = { id: 'n', connectionId: 'b', text: 'x', source: 'mcp:Cline' }
  const { store, bridge, hear, cards, results } = await connected({
    'memory.add': () => ({ ok: true, note }),
    'memory.list': () => [note],
  })
  await store().aiAsk('Hello')
  hear(done)
  const external = { kind: 'external', connectionId: 'b', client: 'Cline' } as const
  hear({ ...external, proposes: 'note' }, 'mcp-1')
  hear({ ...proposal, name: 'remember', args: { text: 'total is in euros' } })
  expect(store().aiChat).toMatchObject([{}, {}, { content: 'Cline wants to add a note' }, {}])
  await store().aiApproveAction(cards()[0]!.id)
  // Stored under 'b', which the client named, although 'a' is open.
  expect(bridge.calls.find(({ name }) => name === 'memory.add')!.args).toEqual([
    { connectionId: 'b', text: 'total is in euros', source: 'mcp:Cline' },
  ])
  expect(results()).toMatchObject([{ requestId: 'mcp-1', outcome: 'applied', memoryId: 'n' }])

  hear(done)
  // Unlike a note, a change would have to run on 'b', so its card fails at once while 'a' is open.
  hear({ ...external, proposes: 'change' }, 'mcp-2')
  hear(proposal)
  expect(cards()[1]).toMatchObject({
    status: 'failed',
    note: expect.stringContaining('connection changed'),
  })
})

test('another connection ends the cards and begins a chat of its own', async () => {
  const { store, hear, cards, results } = await connected()
  await store().aiAsk('Hello')
  hear(proposal)
  await store().connectSaved('b')
  expect(cards()).toMatchObject([{ status: 'cancelled', note: 'The connection changed.' }])
  expect(results()).toMatchObject([{ outcome: 'cancelled' }])
  hear(done)
  await store().aiAsk('And here?')
  // The new question and its reply; the messages from the other connection are gone.
  expect(store().aiChat).toHaveLength(2)
  expect(cards()).toEqual([])
})

test('a proposed statement never takes over the values of an earlier one', async () => {
  const { session, store, hear, cards } = await connected()
  const queryVars = { id: { mode: 'raw', value: '0' } } as const
  // The tab holds a reviewed value 0 for `id`. Reused for the proposal, it would give `id > 0` and
  // delete far more than anyone had agreed to.
  session.setState(({ activeConfig, tabs }) => ({
    activeConfig: { ...activeConfig!, engine: 'mysql' },
    tabs: tabs.map((tab) => ({ ...tab, sql: '', queryVars, varsReviewed: true })),
  }))
  await store().aiAsk('Clean up')
  const sql = 'DELETE FROM t WHERE id > :id'
  hear({ ...proposal, args: { sql, summary: '' } })
  await store().aiApproveAction(cards()[0]!.id)
  expect(store().prodGate).toBeNull()
  expect(cards()).toMatchObject([{ status: 'failed', note: expect.stringContaining('variables') }])
})
