/*
 * Tests the OpenSearch side of the session: overview, tabs, confirmations of writes, kept results,
 * and the history and saved queries in the page's storage. Each test opens its own session through
 * `openCluster`, connected to "a", and loads the stores after that. Connecting to "b" is how the
 * tests show what must end with a connection and what must wait for its return. Where the order of
 * answers matters, a scripted answer is deleted and the held call is answered or failed by hand.
 */
import { expect, test } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { SettingsShape } from '../../../shared/settings/settings-shape'

const overviewOf = (...names: string[]) => ({
  clusterName: 'test',
  distribution: 'opensearch',
  version: '2.4.1',
  health: 'green',
  nodes: 1,
  indices: names.map((index) => ({ index })),
})

/**
 * The id doubles as name and host, so a test can tell the clusters apart, and only "b" is
 * read-only.
 */
async function openCluster() {
  const opened = await openSessionStore({
    'vault.connectById': (id: string) => ({
      info: { serverVersion: '2.4.1', engine: 'opensearch' },
      config: { id, name: id, engine: 'opensearch', host: id, readOnly: id === 'b' },
    }),
    'os.overview': () => overviewOf('.kibana', 'logs-2024'),
  })
  const store = opened.session.getState
  await store().connectSaved('a')
  const { useOsStore } = await import('./use-os-store')
  const { confirmOsWrite, currentAccess } = await import('./os-write-access')
  return { ...opened, store, os: useOsStore.getState, confirmOsWrite, currentAccess }
}

test('every connect begins with the overview of its own cluster', async () => {
  const { store, bridge } = await openCluster()
  expect(store().osOverview?.indices).toHaveLength(2)
  // From here on, overview calls stay open until the test answers them.
  delete bridge.answers['os.overview']
  void store().refreshOsOverview()
  const late = await bridge.held('os.overview')
  store().openOsIndex('logs')
  store().requestOsDeleteIndex('logs')
  await store().disconnect()
  const connecting = store().connectSaved('b')
  const current = await bridge.held('os.overview')
  expect(store()).toMatchObject({ osOverview: null, activeOsIndex: null, osDeleteIndexName: null })
  // The new cluster answers first and the old one after it. The late answer for "a" must not
  // replace the overview of "b".
  current.answer(overviewOf('b'))
  late.answer(overviewOf('a'))
  await connecting
  expect(store().osOverview?.indices).toEqual([{ index: 'b' }])

  // A refresh that fails sets the error and ends the loading, but the indices already known stay
  // on view.
  const refreshing = store().refreshOsOverview()
  ;(await bridge.held('os.overview')).fail('socket hang up')
  await refreshing
  expect(store()).toMatchObject({ osOverviewError: 'socket hang up', osLoading: false })
  expect(store().osOverview?.indices).toEqual([{ index: 'b' }])
})

test('an index, the SQL view and the console have one tab each; searches have many', async () => {
  const { store } = await openCluster()
  store().openOsSql()
  const sqlTab = store().tabs.at(-1)!
  // The suggested query names `logs-2024`, although `.kibana` comes first in the overview.
  expect(sqlTab).toMatchObject({ kind: 'os-sql', osSql: 'SELECT * FROM `logs-2024` LIMIT 50' })
  // The second round adds only another search; the index and console tabs of the first round are
  // used again.
  for (const _ of [1, 2]) {
    store().openOsIndex('logs')
    store().openOsSearch('logs')
    store().openOsConsole()
  }
  const opened = store().tabs.filter(({ kind }) => kind !== 'sql')
  expect(opened.map(({ kind, title }) => `${kind}: ${title}`)).toEqual([
    ...['os-sql: sql', 'os-index: logs', 'os-search: logs · search', 'os-console: console'],
    'os-search: logs · search',
  ])
  store().openOsSql()
  expect(store().activeTabId).toBe(sqlTab.id)
})

test('what was typed for a cluster waits while another connection is looked at', async () => {
  const { store, session } = await openCluster()
  store().openOsSearch('logs')
  const typed = { ...store().tabs.at(-1)!, osQueryString: 'level:error' }
  // Puts the typed text straight into the tab, as the last of the list. The same id and text must
  // return with connection "a".
  session.setState({ tabs: [...store().tabs.slice(0, -1), typed] })
  await store().connectSaved('b')
  expect(store().tabs.some(({ id }) => id === typed.id)).toBe(false)
  await store().connectSaved('a')
  expect(store().activeTabId).toBe(typed.id)
  expect(store().tabs.at(-1)).toMatchObject({ id: typed.id, osQueryString: 'level:error' })
})

const question = { title: 'Delete?', description: '', confirmLabel: 'Delete' }

// The last column reads as the outcome of a plain write, then of a destructive one. With safe mode
// off, a plain write runs unasked while a destructive one still asks.
test.each<[string, Partial<SettingsShape>, string]>([
  ['off', { safeModeDefault: 'off' }, 'runs, asks to destroy'],
  ['production', { connectionTags: { a: 'prod' } }, 'asks, asks to destroy'],
  ['every write', { connectionSafeMode: { a: 'confirm-writes' } }, 'asks, asks to destroy'],
  ['every statement', { connectionSafeMode: { a: 'confirm-all' } }, 'asks, asks to destroy'],
  ['read-only', { connectionSafeMode: { a: 'read-only' } }, 'refused'],
])('writes with safe mode at "%s"', async (_, settings, expected) => {
  const { store, os, confirmOsWrite, currentAccess } = await openCluster()
  await store().updateSettings(settings)
  // Edit mode is still off at this point, so every row begins without write access, whatever its
  // safe mode.
  expect(currentAccess().reason).toMatch(/^(?:Turn on edit mode|Safe mode is read-only)/)
  store().toggleEditMode()

  async function outcomeOf(destructive: boolean): Promise<string> {
    const answer = confirmOsWrite({ ...question, destructive })
    // The question has to be picked up before the promise is awaited, because a write that asks
    // settles only through its `resolve`. No question and a true answer means the write ran
    // unasked.
    const asked = os().confirm
    os().setConfirm(null)
    asked?.resolve(true)
    return (await answer) ? (asked ? 'asks' : 'runs') : 'refused'
  }
  const [write, destroy] = [await outcomeOf(false), await outcomeOf(true)]
  expect(write === destroy && write === 'refused' ? write : `${write}, ${destroy} to destroy`).toBe(
    expected,
  )
})

test('a confirmation holds for the cluster and the access it was asked for', async () => {
  const { store, os, confirmOsWrite, currentAccess } = await openCluster()
  store().toggleEditMode()
  const ask = () => confirmOsWrite({ ...question, destructive: true })

  const first = ask()
  // A second question takes the place of the first, which then counts as declined.
  const second = ask()
  expect(await first).toBe(false)
  // Edit mode is switched off between question and answer, so even a yes no longer permits the
  // write.
  store().toggleEditMode()
  os().confirm!.resolve(true)
  expect(await second).toBe(false)

  store().toggleEditMode()
  const third = ask()
  // Leaves a document and a question open during the change of connection. Both must be gone
  // afterwards, and the question settles as false though nobody answered it.
  os().openDoc({ index: 'logs', hit: null, onDone() {} })
  const connecting = store().connectSaved('b')
  expect(currentAccess().canWrite).toBe(false) // it would be sent to "b"
  await connecting
  expect(await third).toBe(false)
  expect(os()).toMatchObject({ confirm: null, doc: null })
  expect(currentAccess().reason).toBe('Read-only connection — writes are disabled')
})

test('results go when their connection is pointed at another cluster; what was typed stays', async () => {
  const { session, os } = await openCluster()
  const { sqlTab, consoleTab } = await import('./use-os-store')
  const response = { status: 200, body: {}, rawBody: '{}', durationMs: 1 }
  os().patchSql('sql', { result: { columns: [], rows: [], total: 0, durationMs: 1, cursor: null } })
  os().patchConsole('console', { path: '/typed', response })
  const reopen = (change: object) =>
    session.setState(({ activeConfig }) => ({ activeConfig: { ...activeConfig!, ...change } }))
  // A new config object with the same values is not another cluster, so the result stays. Only the
  // changed host below clears it, under the same connection id.
  reopen({})
  expect(sqlTab('sql').result).not.toBeNull()
  reopen({ host: 'other' })
  expect(sqlTab('sql').result).toBeNull()
  expect(consoleTab('console')).toMatchObject({ path: '/typed', response: null })
})

test('the history keeps each request once, without its secrets, and stays small', async () => {
  const { os, storage } = await openCluster()
  const console = (path: string, text: string, ok = true) =>
    os().addHistory({ kind: 'console', method: 'PUT', path, text, ok })
  const texts = () => os().history.map(({ path, text }) => `${path} ${text}`)

  console('/logs/_doc/1', '{}')
  // `%5F` is an encoded underscore; the path must be recognized in this spelling too, and the
  // entry loses its body.
  console('/_plugins/%5Fsecurity/api/internalusers/me', '{"password":"secret"}')
  console('/_reindex', '{"source":{"remote":{"password": "secret"}}}')
  // Here `password` is the name of a mapped field and holds no secret, so the body is kept.
  console('/users', '{"mappings":{"properties":{"password":{}}}}')
  // A text of 10,000 characters is too long: the whole entry is missing from the list below, not
  // just its text.
  console('/_bulk', 'x'.repeat(10_000))
  // The repeated request moves to the front instead of appearing twice, and takes the new outcome,
  // `ok: false`.
  console('/logs/_doc/1', '{}', false)
  expect(texts()).toEqual([
    '/logs/_doc/1 {}',
    '/users {"mappings":{"properties":{"password":{}}}}',
    ...['/_reindex ', '/_plugins/%5Fsecurity/api/internalusers/me '],
  ])
  expect(os().history[0]!.ok).toBe(false)
  for (let more = 0; more < 200; more++) console(`/${more}`, '')
  expect(os().history).toHaveLength(200)
  expect(JSON.parse(storage.items.get('ketrel.os.history.v1')!)).toEqual(os().history)

  const secret = { kind: 'console', method: 'PUT', path: '/_plugins/_security/api/x' } as const
  os().saveQuery({ ...secret, text: '{"password":"secret"}', name: 'me' })
  expect(storage.items.get('ketrel.os.saved.v1')).not.toContain('secret')
  // With the storage full, the query still joins the list in memory, its name trimmed.
  storage.full = true
  os().saveQuery({ kind: 'sql', text: 'SELECT 1', name: ' one ' })
  expect(os().saved).toMatchObject([{ name: 'one' }, { name: 'me', text: '' }])
  os().clearHistory()
  expect(os().history).toEqual([])
})

// Each body holds a credential in another form: under a telling key, within a URL, or as a bare
// value in a harmless field.
test.each([
  ['/_plugins/_ml/connectors/_create', '{"credential":{"openAI_key":"k-12"}}'],
  [
    '/_plugins/_notifications/configs',
    '{"slack":{"url":"https://hooks.slack.com/services/T0/B0/x"}}',
  ],
  ['/_plugins/_notifications/configs', '{"webhook":{"url":"https://example.org/a"}}'],
  ['/_plugins/_alerting/monitors', '{"url":"https://ann:pw@example.org"}'],
  ['/_ingest/pipeline/a', '{"processors":[{"set":{"value":"Bearer abcdefghijkl"}}]}'],
  ['/logs/_search', `{"query":{"match":{"note":"ghp_${'a'.repeat(36)}"}}}`],
])('%s with %s is kept without its body', async (path, text) => {
  const { storage } = await openCluster()
  const { HISTORY_KEY, readOsHistory, entryWithoutSecrets } = await import('../stored/os-library')
  const entry = { kind: 'console', method: 'POST', path, text } as const
  // `tokenizer` contains "token" but is an ordinary setting, so this entry must come through
  // unchanged.
  const harmless = { ...entry, text: '{"settings":{"analyzer":{"tokenizer":"standard"}}}' }
  expect([entryWithoutSecrets(entry).text, entryWithoutSecrets(harmless)]).toEqual(['', harmless])
  // As an earlier version left it.
  storage.items.set(HISTORY_KEY, JSON.stringify([{ ...entry, id: 'h', at: 1, ok: true }]))
  // Reading must also rewrite the stored list, since the next line looks for a piece of the old
  // body in the storage itself.
  expect(readOsHistory()).toMatchObject([{ path, text: '' }])
  expect(storage.items.get(HISTORY_KEY)).not.toContain(text.slice(5, 30))
})

test('after a restart, a search opens with the text that was typed last', async () => {
  const earlier = await openCluster()
  earlier.store().openOsSearch('logs')
  earlier.store().openOsSearch('users')
  const { setDslBody, setQueryString } = await import('../../opensearch/search/change-search')
  const [logs = '', users = ''] = earlier
    .store()
    .tabs.slice(-2)
    .map(({ id }) => id)
  // Both searches get a body, but "users" gets a query string after it. That later text decides
  // its view, `discover`, while "logs" opens with `dsl`.
  setDslBody(logs, '{"size":1}')
  setDslBody(users, '{"size":1}')
  setQueryString(users, 'name:ada')
  const { tabs } = earlier.store()

  // A second session stands for the restart, and the test hands it the tabs of the first.
  const { session } = await openCluster()
  session.setState({ tabs })
  const { searchTab } = await import('./use-os-store')
  expect([logs, users].map((id) => searchTab(id).view)).toEqual(['dsl', 'discover'])
})
