/*
 * Saves one connection in a test store, gives it a value for each setting that protects it or
 * opens it to others, and duplicates it through the handler. The settings are then read back under
 * the copy's new id.
 */
import { expect, test } from 'vitest'
import { openTestStore } from '../../../tests/support/store'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import type { AppContext } from '../app-context'
import { vaultHandlers } from './vault-handlers'

test('a copy is as well protected as its original, and open to nobody', async () => {
  const store = openTestStore()
  const saved = { id: 'crm', name: 'Crm', host: 'db', port: 5432, password: 'secret' }
  store.vault.saveConnection(ConnectionConfig.parse(saved))
  const protection = {
    connectionTags: { crm: 'prod' },
    connectionSafeMode: { crm: 'read-only' },
    connectionAlwaysSafeRun: { crm: true },
    connectionAiMemory: { crm: false },
    maskRules: { crm: { sensitive: ['nickname'], plain: [] } },
  } as const
  const access = {
    connectionAiRowData: { crm: true },
    connectionMcpAccess: { crm: 'read' },
    connectionMcpUnmasked: { crm: true },
  } as const
  for (const [name, value] of Object.entries({ ...protection, ...access })) {
    store.settings.setSetting(name as 'maskRules', value as never)
  }

  // Duplicating uses just the vault, the settings and the database, so the test store can serve as
  // the whole context.
  const { id } = (await vaultHandlers(store as unknown as AppContext)['ketrel:vault:duplicate'](
    {} as never,
    'crm',
  ))!
  const settings = store.settings.read()
  for (const [name, { crm }] of Object.entries(protection)) {
    expect(settings[name as keyof typeof protection]).toHaveProperty([id], crm)
  }
  // The copy must have no entry at all here, not merely one that says false.
  for (const name of Object.keys(access)) {
    expect(settings[name as keyof typeof access]).not.toHaveProperty([id])
  }
})
