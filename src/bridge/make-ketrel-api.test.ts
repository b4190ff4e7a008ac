/*
 * Checks the page's `ketrel` object without a socket, on small transports made in place. One test
 * compares the method table with the channel names, one records what each call's arguments are
 * packed into, and one follows an answer back to see its packed rows opened.
 */
import { expect, test } from 'vitest'
import {
  eventChannels,
  IpcChannel,
  McpChannel,
  SupportChannel,
  WorkspaceChannel,
} from '../shared/bridge/channels'
import { bridgeMethods } from '../shared/bridge/bridge-methods'
import type { KetrelApi } from '../shared/bridge/ketrel-api'
import { packRows } from '../shared/results/packed-rows'
import { makeKetrelApi } from './make-ketrel-api'

test('every channel that the page may send on has exactly one method', () => {
  const methods = Object.values(bridgeMethods).flatMap((family) => Object.values(family))
  const served = methods.map(({ channel }: { channel: string }) => channel)
  // Channels that only carry events need no method, so they are taken out of the expected names.
  const pushedOnly = new Set<string>(eventChannels)
  pushedOnly.delete(IpcChannel.UpdateStatus) // it is also the channel of a request
  const named = [IpcChannel, McpChannel, SupportChannel, WorkspaceChannel]
    .flatMap((table): string[] => Object.values(table))
    .filter((channel) => channel !== IpcChannel.DataFileDrop && !pushedOnly.has(channel))
  // Sorted lists rather than sets, so a channel served twice fails as surely as one not served.
  expect(served.toSorted()).toEqual(named.toSorted())
})

/**
 * The strict comparison below tells a missing key from one that is undefined, so the absent
 * options are spelled out here.
 */
const record = { params: undefined, internal: false, maxRows: undefined, auditSource: undefined }

// Each row gives a name, a call and the exact argument list to be sent. Values that are not real
// booleans, such as 1 or 'true', must come out as false, and a limit of 0 must not turn into the
// default of 64.
test.each<[string, (ketrel: KetrelApi) => unknown, unknown[]]>([
  ['a bare statement', ({ query }) => query.run('q'), ['q']],
  ['an empty list', ({ query }) => query.run('q', []), [{ ...record, sql: 'q', params: [] }]],
  [
    'options without parameters',
    ({ query }) => query.run('q', undefined, { maxRows: 5, internal: 1 as never }),
    [{ ...record, sql: 'q', maxRows: 5 }],
  ],
  ['a side query', ({ query }) => query.sideband('q', [1]), [{ sql: 'q', params: [1] }]],
  ['OpenSearch SQL', ({ os }) => os.sql('q'), ['q']],
  ['OpenSearch SQL with options', ({ os }) => os.sql('q', {}), [{ query: 'q' }]],
  ['the default limit', ({ redis }) => redis.slowlog(), [64]],
  ['a limit of 0', ({ redis }) => redis.slowlog(0), [0]],
  ['absent options', ({ redis }) => redis.scan(), [{}]],
  ['nested options', ({ redis }) => redis.getKey('k', { db: 1 }), [{ key: 'k', opts: { db: 1 } }]],
  ['flat options', ({ redis }) => redis.deleteKey('k', { db: 1 }), [{ key: 'k', db: 1 }]],
  [
    'a flag that is no flag',
    ({ redis }) => redis.subscribe('c', 'true' as never),
    [{ channel: 'c', pattern: false }],
  ],
  ['no tunnel', ({ conn }) => conn.test({} as never, null), [{}, null, undefined]],
  ['a message', ({ recovery }) => recovery.save(null), [null, false]],
])('packs %s', (_name, call, expected) => {
  let sent: unknown
  const ketrel = makeKetrelApi('linux', {
    call: (_channel, args) => {
      sent = args
      // Never settles, so no answer is opened; only the sending matters here.
      return new Promise(() => {})
    },
    tell: (_channel, args) => void (sent = args),
  })
  // Packing happens before the method first waits, so `sent` is already set when the call returns.
  void call(ketrel)
  expect(sent).toStrictEqual(expected)
})

test('rows arrive open', async () => {
  const given = { columns: [], rowCount: 1, durationMs: 1, rows: packRows([[1, 'a']]) }
  const ketrel = makeKetrelApi('linux', { call: async () => given, tell: () => {} })
  expect((await ketrel.query.run('select 1')).rows).toEqual([[1, 'a']])
})
