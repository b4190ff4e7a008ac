import { expect, test } from 'vitest'
import { readSettings, withUnreadEntries } from './read-settings'

const query = { id: '1', name: 'a', createdAt: 0, updatedAt: 0 }
const sql = { ...query, kind: 'sql', sql: 'SELECT 1', pageSize: 50 }
const chart = { ...query, kind: 'chart' }
const knownHost = { host: 'bastion', port: 22, key: 'AAAA', addedAt: 0 }

// What is read in place of a value that no version of ours understands, and the name it has in the log.
test.each<[name: string, stored: object, read: object]>([
  ['editorFontSize', { editorFontSize: 9 }, { editorFontSize: 13 }],
  ['theme', { theme: { a: 1 }, sidebarWidth: 300 }, { theme: 'light', sidebarWidth: 300 }],
  ['windowBounds', { windowBounds: { width: 'x' } }, { windowBounds: null }],
  ['resultMaxMegabytes', { resultMaxMegabytes: 300 }, { resultMaxMegabytes: 32 }],
  [
    'connectionTags.b',
    { connectionTags: { a: 'dev', b: 'production' } },
    { connectionTags: { a: 'dev', b: 'prod' } },
  ],
  ['connectionTags', { connectionTags: '{"a":"pr' }, { connectionTags: { saved: 'prod' } }],
  [
    'connectionSafeMode.b',
    { connectionSafeMode: { a: 'read-only', b: 4 } },
    { connectionSafeMode: { a: 'read-only' } },
  ],
  ['savedQueries.a.0', { savedQueries: { a: [chart, sql] } }, { savedQueries: { a: [sql] } }],
  [
    'sshKnownHosts.y',
    { sshKnownHosts: { x: knownHost, y: 1 } },
    { sshKnownHosts: { x: knownHost } },
  ],
])('%s', (name, stored, read) => {
  // Ids matter only when the whole `connectionTags` value is unreadable: the callback then names
  // the connections to tag, here 'saved' as 'prod'.
  const found = readSettings(stored as Record<string, unknown>, () => ['saved'])
  expect(found.settings).toMatchObject(read)
  // The index in `savedQueries.a.0` is the position in the stored list, not in the shortened one.
  expect(found.broken.map(({ path }) => path.join('.'))).toEqual([name])
})

test('an entry that cannot be read stays stored until it is changed itself', () => {
  const stored = {
    connectionTags: { a: 'dev', b: 'production' },
    connectionSafeMode: { b: 'newer' },
    savedQueries: { a: [chart] },
  }
  const { settings, broken } = readSettings(stored)
  const write = (key: string, value: unknown) => withUnreadEntries(key, value, broken)
  const { connectionTags } = settings
  // `b` was read as 'prod' and is still 'prod' here, so the stored 'production' replaces it.
  expect(write('connectionTags', { ...connectionTags, a: 'local' })).toEqual({
    a: 'local',
    b: 'production',
  })
  expect(write('connectionTags', { ...connectionTags, b: 'dev' })).toEqual({ a: 'dev', b: 'dev' })
  // Removing `b` counts as a change, because a missing entry differs from 'prod'.
  expect(write('connectionTags', { a: 'dev' })).toEqual({ a: 'dev' })
  expect(write('connectionSafeMode', { a: 'off' })).toEqual({ a: 'off', b: 'newer' })
  expect(write('connectionSafeMode', { b: 'off' })).toEqual({ b: 'off' })
  expect(write('savedQueries', {})).toEqual({ a: [chart] })
  // The list for `a` is rebuilt if it is gone; otherwise the unread query goes to its end,
  // whatever its old index.
  expect(write('savedQueries', { a: [sql] })).toEqual({ a: [sql, chart] })
})
