/*
 * Drives runLines against a session store whose bridge records the calls and holds a command until
 * the test answers it or lets it fail. openCommandLine connects, turns on edit mode and opens a
 * command line tab; the tests type lines there and look at the entries, the busy flag and the
 * recorded calls. The order of the steps matters: the next line is sent after the one before was
 * answered, so a test has to answer one held call before it asks for the next.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

/**
 * The id also serves as the name and the host, and "b" is a read-only connection. That is why the
 * prompt of "a" reads a:6379[3]> further down.
 */
async function openCommandLine(id: string) {
  const { session, bridge } = await openSessionStore({
    'vault.connectById': (id: string) => ({
      info: { serverVersion: '7.2.4', engine: 'redis' },
      config: { id, name: id, engine: 'redis', host: id, port: 6379, readOnly: id === 'b' },
    }),
    'redis.overview': () => null,
    'redis.scan': () => ({ cursor: '0', keys: [], scanned: 0 }),
  })
  // Loaded after openSessionStore has run, so that these modules work with the store it has set
  // up.
  const { useRedisTabs } = await import('../../store/redis/use-redis-tabs')
  const { cancelCommands, runLines } = await import('./run-lines')
  await session.getState().connectSaved(id)
  // Without edit mode a write such as SET would end as a notice and not reach the bridge.
  session.setState({ editMode: true })
  session.getState().openRedisCli()
  const tabId = session.getState().activeTabId
  return {
    session,
    bridge,
    useRedisTabs,
    run: (text: string) => runLines(tabId, text),
    cancel: () => cancelCommands(tabId),
    // Reads the store on each call, since a state fetched once would not show later changes.
    tab: () => useRedisTabs.getState().cli.get(tabId),
    newest: () => useRedisTabs.getState().cli.get(tabId)?.entries.at(-1),
  }
}

test('what may not run is never sent', async () => {
  const { run, newest, bridge, useRedisTabs } = await openCommandLine('b')
  // Three different checks refuse these lines: the write gate, the verdict on the command and the
  // reading of the quotes.
  for (const [line, notice] of [
    ['SET a 1', 'this connection is read-only'],
    ['MONITOR', 'shared connection'],
    ['GET "a', 'unbalanced quotes'],
  ] as const) {
    expect(run(line)).toBeNull()
    expect(newest()?.notice).toContain(notice)
  }
  expect(bridge.calls.filter(({ name }) => name === 'redis.command')).toEqual([])
  // Refused lines are kept in the history too.
  expect(useRedisTabs.getState().history).toEqual(['SET a 1', 'MONITOR', 'GET "a'])
})

test('on production the user types the name of a destructive command', async () => {
  const { session, run } = await openCommandLine('a')
  const settings = { ...session.getState().settings, connectionTags: { a: 'prod' as const } }
  session.setState({ settings })
  expect(run('CONFIG SET maxmemory 0')).toMatchObject({ typeToConfirm: 'CONFIG' })
  // A plain write has to be confirmed on production as well, but nothing has to be typed for it.
  expect(run('SET a 1')).toMatchObject({ typeToConfirm: null })
})

test('commands go to the database that SELECT has chosen, and a late reply finds its own line', async () => {
  const { run, tab, newest, bridge, useRedisTabs, session } = await openCommandLine('a')
  run('SELECT 3')
  const select = await bridge.held('redis.command')
  select.answer({ command: 'SELECT', args: ['3'], reply: 'OK', durationMs: 0.123 })
  // The store changes some time after the answer, so the test polls. GET must not be typed before
  // that, or it would not be sent at once.
  await expect.poll(() => tab()).toMatchObject({ db: 3, busy: false })
  run('GET a')
  const get = await bridge.held('redis.command')
  expect(get.args).toEqual([['GET', 'a'], { db: 3, asText: true }])
  expect(newest()?.prompt).toBe('a:6379[3]>')
  // Clears the output while GET is still running. Its reply then matches no entry and must not
  // bring one back, yet busy has to be reset.
  useRedisTabs.getState().updateCli(session.getState().activeTabId, () => ({ entries: [] }))
  get.answer({ command: 'GET', args: ['a'], reply: null, durationMs: 1 })
  await expect.poll(() => tab()).toMatchObject({ entries: [], busy: false })
})

test('pasted lines run one after the other, up to the first that fails', async () => {
  const { run, tab, bridge } = await openCommandLine('a')
  run('RPUSH q first\nINCR q\nRPUSH q second\nRPUSH q third')
  const first = await bridge.held('redis.command')
  expect(first.args[0]).toEqual(['RPUSH', 'q', 'first'])
  first.answer({ command: 'RPUSH', args: [], reply: 1, durationMs: 1 })
  const second = await bridge.held('redis.command')
  expect(second.args[0]).toEqual(['INCR', 'q'])
  expect(tab()?.busy).toBe(true)
  // The failure of the second line stops the rest, so the third and fourth are not sent.
  second.fail('WRONGTYPE')
  await expect.poll(() => tab()?.busy).toBe(false)
  // The lines left over come back as one entry, joined by a line break, with a notice.
  expect(tab()?.entries).toMatchObject([
    { command: 'RPUSH q first', result: { reply: 1 } },
    { command: 'INCR q', error: 'WRONGTYPE' },
    { command: 'RPUSH q second\nRPUSH q third', notice: expect.any(String) as string },
  ])
  expect(bridge.calls.filter(({ name }) => name === 'redis.command')).toHaveLength(2)
})

test('the sidebar follows all pasted lines at once, even if the tab is closed before the last', async () => {
  const { session, run, bridge } = await openCommandLine('a')
  // Counts the calls that read the overview or scan the keys, which is how a refresh of the
  // sidebar shows.
  const reads = () => bridge.calls.filter(({ name }) => /overview|scan/.test(name)).length
  const before = reads()
  run('SET a 1\nSET b 1\nSET c 1\nSET d 1')
  // Three letters for three answers; the fourth command stays open, and until it ends nothing may
  // be read again.
  for (const _ of 'abc') {
    const set = await bridge.held('redis.command')
    set.answer({ command: 'SET', args: [], reply: 'OK', durationMs: 1 })
  }
  const last = await bridge.held('redis.command')
  expect(reads()).toBe(before)
  session.getState().closeTabsNow([session.getState().activeTabId])
  last.answer({ command: 'SET', args: [], reply: 'OK', durationMs: 1 })
  // Two more reads for all four writes together, not two for each.
  await expect.poll(reads).toBe(before + 2)
})

test('nothing is sent while another connection is being opened, since it would run there', async () => {
  const { session, run, tab, bridge } = await openCommandLine('a')
  run('DEL a\nGET a\nDEL b')
  const first = await bridge.held('redis.command')
  // The connection changes while DEL a is still running. Its answer is taken, but the lines after
  // it must not follow.
  session.setState({ connectionState: 'connecting' })
  first.answer({ command: 'DEL', args: [], reply: 1, durationMs: 1 })
  await expect.poll(() => tab()?.busy).toBe(false)
  // Each line that was not sent has an entry of its own here, in the order typed.
  expect(tab()?.entries.map(({ command }) => command)).toEqual(['DEL a', 'GET a', 'DEL b'])
  expect(tab()?.entries[1]?.notice).toContain('Another connection is being opened')
  expect(bridge.calls.filter(({ name }) => name === 'redis.command')).toHaveLength(1)
})

test('one question names all lines that production has to confirm', async () => {
  const { session, run } = await openCommandLine('a')
  const settings = { ...session.getState().settings, connectionTags: { a: 'prod' as const } }
  session.setState({ settings })
  // The words to type come from the destructive lines alone, in their order: SET adds none,
  // FLUSHDB and CONFIG SET add their first words.
  expect(run('SET a 1\nFLUSHDB\nCONFIG SET maxmemory 0')).toMatchObject({
    commands: [{ line: 'SET a 1' }, { line: 'FLUSHDB' }, { line: 'CONFIG SET maxmemory 0' }],
    typeToConfirm: 'FLUSHDB CONFIG',
  })
})

test('a line typed while a command runs waits its turn, and is cancelled with it', async () => {
  const { run, cancel, tab, bridge } = await openCommandLine('a')
  const ok = { command: 'SET', args: [], reply: 'OK', durationMs: 1 }
  run('SET a 1')
  run('SET b 2')
  // A waiting line is not among the entries yet; it gets there when it is sent or cancelled.
  expect(tab()).toMatchObject({ busy: true, waiting: [{ command: 'SET b 2' }] })
  const first = await bridge.held('redis.command')
  first.answer(ok)
  const second = await bridge.held('redis.command')
  expect(second.args[0]).toEqual(['SET', 'b', '2'])
  run('SET c 3')
  // Cancelled while SET b 2 is running and SET c 3 waits. The running command still ends with its
  // own answer, and the waiting one is listed as cancelled.
  cancel()
  second.answer(ok)
  await expect.poll(() => tab()?.busy).toBe(false)
  // The empty object stands for the first entry, whose content does not matter here; the list must
  // still have exactly three.
  expect(tab()).toMatchObject({
    waiting: [],
    entries: [{}, { command: 'SET b 2' }, { command: 'SET c 3', notice: 'Cancelled.' }],
  })
})
