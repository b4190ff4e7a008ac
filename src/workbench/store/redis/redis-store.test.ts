/*
 * Drives the Redis side of the session store: the key list and its tabs, safe mode, pub/sub tails,
 * and what outlives a change of server or the window. openServer connects to a saved server over a
 * bridge whose answers the tests set. When an answer is taken out of bridge.answers, the call
 * waits until the test settles it through bridge.held, which makes the order of late answers
 * exact. openTail builds on openServer and first stubs the source of events, through which the
 * tests then send messages as the server would.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { RedisPubsubMessage } from '../../../shared/redis/records'
import type { SettingsShape } from '../../../shared/settings/settings-shape'

afterEach(() => vi.unstubAllGlobals())

/**
 * scanned counts the keys as they are named, repeats included, so a page of user:1, user:2, user:1
 * says 3 while the merged list counts 2.
 */
const page = (cursor: string, ...keys: string[]) => ({
  cursor,
  scanned: keys.length,
  iterations: 1,
  keys: keys.map((key) => ({ key, type: 'string', ttlMs: null, sizeBytes: null })),
})
/**
 * Standalone, because the answer of a cluster would move the store from database 3 to database 0.
 */
const overview = {
  redisVersion: '7',
  mode: 'standalone',
  role: 'master',
  dbCount: 16,
  keyspace: [],
}

/**
 * Opens a store with two saved servers, of which b is read-only, and connects to a. A strip, when
 * given, goes into storage before the connect, which makes the tabs from it.
 */
async function openServer(database = '3', strip?: string) {
  const server = (id: string) => ({
    id,
    name: id,
    engine: 'redis',
    host: id,
    database,
    readOnly: id === 'b',
  })
  const opened = await openSessionStore({
    'vault.list': () => ['a', 'b'].map(server),
    'vault.connectById': (id: string) => ({
      info: { serverVersion: '7.2.4', engine: 'redis' },
      config: server(id),
    }),
    'redis.overview': () => overview,
    'redis.scan': () => page('7', 'user:1', 'user:2', 'user:1'),
  })
  const store = opened.session.getState
  if (strip !== undefined) opened.storage.items.set('ketrel.tabs.v1.a', strip)
  await store().connectSaved('a')
  const keys = () => store().redisKeys?.keys.map(({ key }) => key)
  const tabs = () => store().tabs.map(({ kind, title }) => (kind === 'sql' ? 'Overview' : title))
  return { ...opened, store, keys, tabs }
}

test('a connect lists the first page of its database, and further pages add to it', async () => {
  const { store, bridge, keys } = await openServer()
  expect(store()).toMatchObject({ redisDb: 3, redisOverview: overview, redisLoading: false })
  // The page names user:1 twice; the second one is dropped while the page is filtered, since each
  // key is noted as soon as it passes.
  expect(keys()).toEqual(['user:1', 'user:2'])
  expect(bridge.calls.find(({ name }) => name === 'redis.scan')?.args).toMatchObject([{ db: 3 }])

  bridge.answers['redis.scan'] = () => page('0', 'user:2', 'user:3')
  await store().scanRedisKeys('7')
  expect(keys()).toEqual(['user:1', 'user:2', 'user:3'])
  // Only user:3 is new, so scanned goes from 2 to 3, though the page itself says 2. Iterations add
  // up as they are, 1 and 1.
  expect(store().redisKeys).toMatchObject({ cursor: '0', scanned: 3, iterations: 2 })
})

test.each([
  ['', 0],
  ['db', 0],
  ['-1', 0],
  ['3', 3],
])('a connection to the database "%s" lists number %i', async (database, db) => {
  const { store } = await openServer(database)
  expect(store().redisDb).toBe(db)
})

test('only the newest scan counts, and a failed one keeps the list', async () => {
  const { store, bridge, keys } = await openServer()
  delete bridge.answers['redis.scan']
  // Cursor 7 asks for a further page. The two setters after it each start a listing of their own,
  // so three scans are open and only the one for database 5 is the newest.
  void store().scanRedisKeys('7')
  const late = await bridge.held('redis.scan')
  store().setRedisMatch('cart:*')
  const matching = await bridge.held('redis.scan')
  store().setRedisDb(5)
  const current = await bridge.held('redis.scan')
  expect(current.args).toMatchObject([{ db: 5, match: 'cart:*' }])
  // The newest answer comes first, so that either older one would spoil the list or the error if
  // it still counted.
  current.answer(page('9', 'cart:1'))
  late.answer(page('0', 'user:9'))
  matching.fail('timed out')
  await vi.waitFor(() => expect(keys()).toEqual(['cart:1']))
  // One more turn of the event loop lets the older answers run to their end; without it the check
  // could pass before they had any effect.
  await new Promise((next) => setTimeout(next))
  expect(store()).toMatchObject({ redisError: null, redisScanning: false })

  const failing = store().scanRedisKeys('9')
  ;(await bridge.held('redis.scan')).fail('socket hang up')
  await failing
  expect(store().redisError).toBe('socket hang up')
  expect(keys()).toEqual(['cart:1'])
  store().setRedisDb(-1)
  store().setRedisDb(1.5)
  expect(store().redisDb).toBe(5)
})

test('list and tabs follow what becomes of a key', async () => {
  const { store, bridge, keys, tabs } = await openServer()
  const { openRedisKey, redisKeyAdded, redisKeyRenamed } = store()
  openRedisKey('user:1')
  openRedisKey('user:1', 4)
  // A tab is the same only for the same key and database: this call finds the first tab again,
  // while database 4 got one of its own.
  openRedisKey('user:1')
  for (const isPattern of [false, true, true]) store().openRedisPubsub('news', isPattern)
  expect(tabs()).toEqual(['Overview', 'user:1', 'user:1', 'sub · news', 'psub · news'])

  redisKeyAdded({ key: 'new', type: 'hash', ttlMs: null, sizeBytes: null }, 3)
  redisKeyAdded({ key: 'elsewhere', type: 'hash', ttlMs: null, sizeBytes: null }, 4)
  redisKeyRenamed('user:1', 'user:2', 3) // over the one that was there
  // The list was new, user:1, user:2. The old user:2 is taken out before user:1 takes its name,
  // else the name would be there twice.
  expect(keys()).toEqual(['new', 'user:2'])
  // Only the tab on database 3 takes the new name; the one on database 4 shows another key that
  // happens to be called user:1.
  expect(tabs().slice(1, 3)).toEqual(['user:2', 'user:1'])

  bridge.answers['redis.setTtl'] = () => undefined
  await store().setRedisTtl('new', 5_000, { mode: 'pexpire' })
  await store().setRedisTtl('user:2', 60, { db: 4 })
  expect(store().redisKeys?.keys.map(({ ttlMs }) => ttlMs)).toEqual([5_000, null])

  openRedisKey('user:2')
  bridge.answers['redis.deleteKey'] = () => undefined
  await store().deleteRedisKey('user:2')
  expect(keys()).toEqual(['new'])
  expect(store().activeTabId).toBe(store().tabs.at(-1)!.id)
  bridge.answers['redis.deleteKey'] = () => Promise.reject(new Error('NOPERM'))
  await expect(store().deleteRedisKey('new')).rejects.toThrow('NOPERM')
  expect(keys()).toEqual(['new'])
})

test('a page that was read before a key changed does not bring the old key back', async () => {
  const { store, bridge, keys } = await openServer()
  delete bridge.answers['redis.scan']
  void store().scanRedisKeys()
  const early = await bridge.held('redis.scan')
  store().redisKeyRenamed('user:1', 'user:9', 3)
  early.answer(page('7', 'user:1', 'user:2'))
  const second = await bridge.held('redis.scan')
  expect(keys()).toEqual(['user:9', 'user:2'])
  second.answer(page('7', 'user:9', 'user:2'))
  await vi.waitFor(() => expect(store().redisScanning).toBe(false))

  void store().scanRedisKeys('7')
  const next = await bridge.held('redis.scan')
  store().redisKeysRemoved(['user:3'], 3)
  next.answer(page('0', 'user:3', 'user:4'))
  const again = await bridge.held('redis.scan')
  expect(again.args).toMatchObject([{ cursor: '7' }])
  again.answer(page('0', 'user:4'))
  await vi.waitFor(() => expect(keys()).toEqual(['user:9', 'user:2', 'user:4']))
})

test('keys that could not be deleted stay selected', async () => {
  const { store, bridge, keys } = await openServer()
  expect(await store().bulkDeleteSelectedRedisKeys()).toEqual({ deleted: [], failed: [] })
  store().toggleRedisBulkMode()
  store().toggleRedisKeyChecked('user:1')
  store().toggleRedisKeyChecked('user:2')
  const failed = [{ key: 'user:2', error: 'NOPERM' }]
  bridge.answers['redis.bulkDelete'] = () => ({ deleted: ['user:1'], failed })
  await store().bulkDeleteSelectedRedisKeys()
  expect([keys(), [...store().selectedRedisKeys]]).toEqual([['user:2'], ['user:2']])
  expect(store().redisBulkMode).toBe(true)
})

// Each row has the settings and what becomes of a write. In the second, the default stays off, so
// it is the entry for connection a that asks.
test.each<[string, Partial<SettingsShape>, string]>([
  ['off', {}, 'runs'],
  ['confirm-writes', { connectionSafeMode: { a: 'confirm-writes' } }, 'asks'],
  ['confirm-all', { safeModeDefault: 'confirm-all' }, 'asks'],
  ['read-only', { safeModeDefault: 'read-only' }, 'refuses'],
])('safe mode %s', async (_, settings, expected) => {
  const { store } = await openServer()
  const { confirmRedisWrite, redisWriteGate } = await import('./redis-write-gate')
  await expect(confirmRedisWrite()).rejects.toThrow(/edit mode|read-only/)
  store().toggleEditMode()
  await store().updateSettings({ safeModeDefault: 'off', ...settings })
  expect(redisWriteGate(store()).canWrite).toBe(expected !== 'refuses')

  // Not awaited yet: in the two asking rows it settles only once the gate is answered. Both
  // outcomes become text, so that a refusal is no unhandled rejection.
  const write = confirmRedisWrite().then(
    () => 'runs',
    () => 'refuses',
  )
  // Read without a pause after the call, so the gate has to open before confirmRedisWrite first
  // waits.
  const isAsked = store().prodGate !== null
  store().cancelProdGate()
  expect(await write).toBe(expected === 'runs' ? 'runs' : 'refuses')
  expect(isAsked).toBe(expected === 'asks')
})

async function openTail() {
  let tell: (message: RedisPubsubMessage) => void = () => {}
  vi.stubGlobal('ketrelEvents', { on: (_: string, handler: typeof tell) => (tell = handler) })
  const server = await openServer()
  server.bridge.answers['redis.subscribe'] = () => undefined
  server.bridge.answers['redis.unsubscribe'] = () => undefined
  const { useRedisTabs } = await import('./use-redis-tabs')
  const { openRedisPubsub } = server.store()
  const subscribe = async (channel: string, isPattern: boolean) => {
    openRedisPubsub(channel, isPattern)
    const id = server.store().activeTabId
    await useRedisTabs.getState().pubsubStart(id, channel, isPattern)
    return id
  }
  const tab = (id: string) => useRedisTabs.getState().pubsub.get(id)
  // With a subscription, this is a message on news for the tab that holds it; without one, it is a
  // notice from the app itself, which concerns all tabs.
  const publish = (message: string, subscription?: string, pattern = false) =>
    tell({
      channel: subscription ? 'news' : '(ketrel)',
      message,
      pattern,
      timestamp: 0,
      ...(subscription && { subscription }),
    })
  // Looks up tell at each call, so a handler that registers later is reached too.
  const tellNow = (message: RedisPubsubMessage) => tell(message)
  return { ...server, tabs: useRedisTabs.getState, subscribe, tab, publish, tell: tellNow }
}

test('each tab has the messages of its own subscription, once', async () => {
  const { subscribe, tab, publish, tabs } = await openTail()
  const [news, all, some] = [
    await subscribe('news', false),
    await subscribe('n*', true),
    await subscribe('ne*', true),
  ]
  const texts = (id: string) => tab(id)?.messages.map(({ seq, message }) => `${seq} ${message}`)
  // Redis delivers a message once for each subscription that matches it, so one publish arrives
  // here three times, told apart by subscription.
  publish('a', 'news')
  publish('a', 'n*', true)
  publish('a', 'ne*', true)
  publish('1,200 messages were dropped: the channel is faster than the viewer can show.')
  await vi.waitFor(() => expect(texts(news)).toHaveLength(2))
  for (const id of [news, all, some]) {
    expect(texts(id)).toEqual([expect.stringContaining('2 1,200'), '1 a'])
    expect(tab(id)?.dropped).toBe(1_200)
  }

  publish('b', 'news')
  tabs().pubsubPatch(news, { paused: true }) // what came before counts
  publish('c', 'news')
  // The tab for n* has two lines already: 2 + 2,005 = 2,007, of which 2,000 stay and 7 join the
  // 1,200 that were dropped.
  for (let more = 0; more < 2_005; more++) publish('more', 'n*', true)
  await vi.waitFor(() => expect(tab(all)?.dropped).toBe(1_200 + 7))
  expect(tab(all)?.messages).toHaveLength(2_000)
  expect(texts(news)?.[0]).toBe('3 b')
})

test('a tail shows that its connection is lost, also while it is paused', async () => {
  const { subscribe, tab, tell, tabs } = await openTail()
  const id = await subscribe('news', false)
  tabs().pubsubPatch(id, { paused: true })
  const notice = { channel: '(ketrel)', message: 'lost', pattern: false, timestamp: 0 }
  for (const isCutOff of [true, false]) {
    tell({ ...notice, isCutOff })
    await vi.waitFor(() => expect(tab(id)?.isCutOff).toBe(isCutOff))
  }
})

test('subscriptions end with their tab, and with the connection that they were made on', async () => {
  const { subscribe, tab, store, bridge } = await openTail()
  const [first, second] = [await subscribe('a', false), await subscribe('b', false)]
  const unsubscribed = () => bridge.calls.filter(({ name }) => name === 'redis.unsubscribe').length
  store().closeTab(first)
  expect([tab(first), unsubscribed()]).toEqual([undefined, 1])

  delete bridge.answers['redis.subscribe']
  const closedEarly = subscribe('slow', false)
  const late = await bridge.held('redis.subscribe')
  store().closeTab(store().activeTabId)
  late.answer()
  await closedEarly
  expect(unsubscribed()).toBe(2) // a third would end the subscription of whoever follows the channel next
  bridge.answers['redis.subscribe'] = () => undefined

  const recovered = { serverVersion: '7', engine: 'redis', attempts: 1 } as const
  store().handleConnectionRecovered({ ...recovered, connectionGen: 99 })
  expect(tab(second)).toMatchObject({
    status: 'stopped',
    error: expect.stringContaining('subscribe again'),
  })
  const third = await subscribe('c', false)
  await store().connectSaved('b')
  // Still 2: a change of server stops the tail without an unsubscribe, and so did the recovery.
  expect([tab(third)?.status, unsubscribed()]).toEqual(['stopped', 2])
})

test('a look at another server loses nothing that was typed', async () => {
  const { tabs: states, store } = await openTail()
  const { setTypedText } = await import('./typed-text')
  store().setRedisDb(5)
  store().setRedisMatch('cart:*')
  store().openRedisCli()
  const cli = store().activeTabId
  setTypedText(cli, 'SET a 1')
  states().updateCli(cli, () => ({ db: 5 }))
  await store().connectSaved('b')
  expect(store()).toMatchObject({ redisDb: 3, redisMatch: null, tabs: [{ kind: 'sql' }] })
  await store().connectSaved('a')
  // Back on a, the database chosen there wins over the 3 in its settings.
  expect(store()).toMatchObject({ redisDb: 5, redisMatch: 'cart:*', activeTabId: cli })
  expect(store().tabs.at(-1)?.redisTyped).toBe('SET a 1')
  expect(states().cli.get(cli)?.db).toBe(5)
})

test('what was typed outlives the window, without passwords', async () => {
  const { store, storage } = await openServer()
  const { setTypedText } = await import('./typed-text')
  const { flushPersistedTabs } = await import('../tabs/tab-persistence')
  const stored = async () => {
    await flushPersistedTabs()
    return storage.items.get('ketrel.tabs.v1.a') ?? ''
  }
  store().openRedisAnalyze()
  setTypedText(store().activeTabId, 'user:*')
  store().openRedisPubsub('n*', true)
  store().openRedisCli()
  // The password is on the second line, where a look at the first command alone would miss it.
  setTypedText(store().activeTabId, 'GET a\nAUTH hunter2')
  expect(await stored()).not.toContain('hunter2')
  setTypedText(store().activeTabId, 'GET a\nGET b')
  const next = await openServer('3', await stored())
  expect(next.tabs()).toEqual(['Overview', 'memory analyzer', 'psub · n*', 'redis-cli'])
  expect(next.store().tabs).toMatchObject([
    { kind: 'sql' },
    { redisTyped: 'user:*' },
    { redisChannel: 'n*', redisPattern: true },
    { redisTyped: 'GET a\nGET b', id: next.store().activeTabId },
  ])
})

test('the history outlives the window, without passwords', async () => {
  const { tabs, storage } = await openTail()
  // Lower case, quotes and a second line must not hide a command. The last three are no password
  // commands at all and are left to looksLikeSecret.
  const secret = [
    'auth x',
    'ACL SETUSER me >x',
    'config set requirepass x',
    'SENTINEL SET main auth-pass x',
    '"MIGRATE" h 1 k 0 9 AUTH x',
    'GET a\nAUTH x',
    'HSET user:1 password x',
    'SET user:1:token x EX 9',
    `SET user:1 '{"apiKey": "x"}'`,
  ]
  const plain = ['HGET user:1 password', 'DEL user:1:token', 'SET user:1:name x']
  for (const line of ['GET a', 'GET a', ...secret, ...plain, 'CONFIG SET maxmemory 1']) {
    tabs().pushHistory(line)
  }
  // The running window keeps the secrets too, while GET a, entered twice in a row, is listed once.
  expect(tabs().history).toEqual(['GET a', ...secret, ...plain, 'CONFIG SET maxmemory 1'])
  const stored = storage.items.get('ketrel.redis.history.v1')
  // CONFIG SET alone is no reason to leave a line out; a word after it has to contain PASS, AUTH
  // or USER.
  expect(JSON.parse(stored!)).toEqual(['GET a', ...plain, 'CONFIG SET maxmemory 1'])
})
