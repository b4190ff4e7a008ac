/*
 * Parses stored values with `SettingsShape` directly, without the per-entry leniency of
 * `readSettings`. It covers replaced and clamped values, then which settings stay absent when
 * nothing is stored.
 */
import { expect, test } from 'vitest'
import { SettingsShape } from './settings-shape'

const filter = { id: '1', column: 'a', value: '', enabled: false }
const view = {
  kind: 'table',
  id: '1',
  name: 'a',
  createdAt: 0,
  updatedAt: 0,
  tableSchema: 'public',
  tableName: 't',
}

// A timeout that is too long is cut to the maximum, while port 80, below the minimum of 1024,
// falls back to the default. `header: false` survives the wrong delimiter, so the fallback for the
// whole `csvExport`, which has `header: true`, was not used.
test.each<[object, object]>([
  [{ theme: 'midnight' }, { theme: 'dark' }],
  [{ theme: 'paper' }, { theme: 'light' }],
  [{ resultMaxMegabytes: 300 }, { resultMaxMegabytes: 32 }],
  [{ queryTimeoutMs: 9_000_000_000 }, { queryTimeoutMs: 2_147_483_647 }],
  [{ mcpPort: 80 }, { mcpPort: 47_321 }],
  [
    { csvExport: { delimiter: ':', header: false } },
    { csvExport: { delimiter: ',', header: false } },
  ],
  [
    { savedQueries: { a: [{ ...view, filters: [{ ...filter, op: 'NOT ILIKE' }] }] } },
    { savedQueries: { a: [{ filters: [{ ...filter, op: 'NOT ILIKE' }], pageSize: 50 }] } },
  ],
])('%o reads as %o', (stored, read) => {
  expect(SettingsShape.parse(stored)).toMatchObject(read)
})

test('without stored settings, only what has no default is missing', () => {
  const settings = SettingsShape.parse({ unknownKey: 1 })
  const missing = Object.keys(SettingsShape.shape).filter((key) => !Object.hasOwn(settings, key))
  // `resultMaxMegabytes` is here despite its fallback of 32, which replaces a wrong value but not
  // a missing one.
  expect(missing).toEqual([
    'resultMaxMegabytes',
    'hasOpenrouterApiKey',
    'hasClaudeApiKey',
    'aiSendSchema',
    'connectionAiRowData',
    'connectionAiMemory',
    'sshKnownHosts',
    'savedComparisons',
  ])
  expect(settings).not.toHaveProperty('unknownKey')
})
