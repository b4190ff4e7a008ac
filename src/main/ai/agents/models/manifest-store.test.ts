/*
 * Runs `ManifestStore` against a real HTTP server on the loopback address and a cache file in a
 * temporary folder. The server answers with whatever `published` holds at that moment and counts
 * its requests in `fetches`, which shows whether a refresh went out or was held back. Only the
 * clock is faked, and tests move it to cross the store's time limits. Cache, clock and counter are
 * reset before each test, but `published` is not, so a test sets it before its first refresh.
 */
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { atEnd } from '../../../../../tests/support/at-end'
import { builtInManifest, type ModelManifest } from '../../../../shared/ai/model-manifest'
import { manifestAddress } from './manifest-address'
import { ManifestStore } from './manifest-store'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-manifest-'))
atEnd(() => rmSync(folder, { recursive: true }))
const cachePath = join(folder, 'cli-model-manifest.json')

let published: unknown
let fetches = 0
const server = createServer((request, response) => {
  fetches++
  // Leads to the valid copy at "/", so a client that followed it would show both a newer date and
  // a second fetch.
  if (request.url === '/moved') return void response.writeHead(302, { Location: '/' }).end()
  response.end(JSON.stringify(published))
}).listen(0, '127.0.0.1')
// The system picks the port, which is known only once the server listens.
await once(server, 'listening')
atEnd(() => void server.close())
const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`

const builtIn = builtInManifest()
const NOW = Date.parse('2026-11-01')
const MINUTE = 60_000
/**
 * Changes a deep clone, so `builtIn` stays intact for comparison. The dates in these tests need a
 * built-in copy that is newer than 2026-10-01 and no newer than 2026-10-20.
 */
const dated = (updatedAt: string, change: (copy: ModelManifest) => void = () => {}) => {
  const copy = { ...structuredClone(builtIn), updatedAt }
  change(copy)
  return copy
}

beforeEach(() => {
  rmSync(cachePath, { force: true })
  // Timers stay real, since requests and file access would otherwise risk hanging.
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  fetches = 0
})
afterEach(() => void vi.useRealTimers())

async function currentAfterRefresh(store = new ManifestStore({ cachePath, address })) {
  // Two calls at once must share one request, or the counts of `fetches` below would be too high.
  await Promise.all([store.refresh(), store.refresh()])
  return (await store.current()).updatedAt
}

test('a newer copy is taken, kept for the next start, and fetched once an hour', async () => {
  published = dated('2026-10-20')
  const store = new ManifestStore({ cachePath, address })
  await expect(currentAfterRefresh(store)).resolves.toBe('2026-10-20')
  vi.setSystemTime(NOW + 59 * MINUTE)
  await store.refresh()
  // Without an address, this store can know the newer date only from the cache file.
  const offline = new ManifestStore({ cachePath, address: undefined })
  await expect(currentAfterRefresh(offline)).resolves.toBe('2026-10-20')
  // This new store has an address, but reads from the cache that the copy was fetched 59 minutes
  // ago, and so does not ask again.
  await expect(currentAfterRefresh()).resolves.toBe('2026-10-20')
  expect(fetches).toBe(1)

  // The date is unchanged and one model is gone: a copy of equal date is taken too, as only older
  // ones are refused.
  published = dated('2026-10-20', ({ providers }) => void providers.codex.models.pop())
  vi.setSystemTime(NOW + 61 * MINUTE)
  await store.refresh()
  expect((await store.current()).providers.codex.models).toHaveLength(7)

  // Stands for an update of the program: the cached copy is now older than the built-in one, which
  // must win.
  const kept = JSON.parse(readFileSync(cachePath, 'utf8'))
  writeFileSync(cachePath, JSON.stringify({ ...kept, manifest: dated('2026-01-01') }))
  const updated = new ManifestStore({ cachePath, address: undefined })
  await expect(updated.current()).resolves.toEqual(builtIn)
})

const models = ({ providers }: ModelManifest) => providers['claude-code'].models
// Two dates lie just outside what the store accepts: 2026-11-03 is two days ahead of the clock,
// and one day is allowed. The padding of 1 << 20 spaces fills the size limit by itself. "toString"
// is a name that plain objects inherit, so a profile lookup must not mistake it for an entry.
test.each<[string, unknown]>([
  ['is older', dated('2026-10-01')],
  ['is dated far ahead', dated('2026-11-03')],
  ['has no date', { ...builtIn, updatedAt: undefined }],
  ['is too large', { ...dated('2026-10-20'), more: ' '.repeat(1 << 20) }],
  ['lists a model twice', dated('2026-10-20', (copy) => models(copy).push(models(copy)[0]!))],
  ['lacks a profile', dated('2026-10-20', (copy) => (models(copy)[0]!.profile = 'toString'))],
  [
    'lacks its default',
    dated('2026-10-20', ({ providers }) => (providers.codex.defaults = { chat: 'gone' })),
  ],
  [
    'leaves no version',
    dated('2026-10-20', (copy) => {
      // No version is at least 2.1.10 and below 2.1.9. Compared as text, "2.1.10" would sort first
      // and the range would seem valid.
      const claudeCode = { minVersion: '2.1.10', maxVersionExclusive: 'v2.1.9' }
      models(copy)[0]!.adapter = { claudeCode }
    }),
  ],
  [
    'would reach the command line',
    dated('2026-10-20', (copy) => (models(copy)[0]!.aliases = ['--dangerous'])),
  ],
])('a copy that %s is left alone, and asked for again after five minutes', async (_, copy) => {
  published = copy
  const store = new ManifestStore({ cachePath, address })
  await expect(currentAfterRefresh(store)).resolves.toBe(builtIn.updatedAt)
  // A failed attempt counts as well: after four minutes the store still waits, after six it asks
  // again.
  vi.setSystemTime(NOW + 4 * MINUTE)
  await store.refresh()
  expect(fetches).toBe(1)
  vi.setSystemTime(NOW + 6 * MINUTE)
  published = dated('2026-10-20')
  await expect(currentAfterRefresh(store)).resolves.toBe('2026-10-20')
})

test('it comes from the published sources, or from nowhere', async () => {
  const page = 'https://github.com/ketrel/ketrel'
  const file =
    'https://raw.githubusercontent.com/ketrel/ketrel/main/src/shared/cli-model-manifest.json'
  const onHost = 'https://raw.githubusercontent.com/ketrel/next/manifest.json'
  expect(manifestAddress(undefined, undefined)).toBeUndefined()
  expect(manifestAddress('https://example.org/manifest.json', undefined)).toBeUndefined()
  // A refused override does not stop fetching; the address made from the project page is used
  // instead.
  expect(manifestAddress('http://192.168.0.1/manifest.json', page)).toBe(file)
  expect(manifestAddress('nonsense', page)).toBe(file)
  expect(manifestAddress(onHost, page)).toBe(onHost)
  expect(manifestAddress(address, page)).toBe(address)

  published = dated('2026-10-20')
  const moved = new ManifestStore({ cachePath, address: `${address}moved` })
  await expect(currentAfterRefresh(moved)).resolves.toBe(builtIn.updatedAt)
  const none = new ManifestStore({ cachePath, address: undefined })
  await expect(currentAfterRefresh(none)).resolves.toBe(builtIn.updatedAt)
  // The one request is that to "/moved": its redirect was not followed, and the store without an
  // address asked nobody.
  expect(fetches).toBe(1)
})
