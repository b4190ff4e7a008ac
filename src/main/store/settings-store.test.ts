import BetterSqlite3 from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestStore, testKeychain } from '../../../tests/support/store'

let store: ReturnType<typeof openTestStore>

beforeEach(() => {
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  store = openTestStore()
})
afterEach(() => {
  store.close()
  vi.restoreAllMocks()
})

const bastion = { host: 'bastion', port: 22, user: 'me', privateKeyPath: '', useAgent: false }
const withSecrets = { ...bastion, password: 'ssh-secret', privateKey: '', passphrase: '' }

test('a patch writes settings and secrets together, and the page sees only flags', () => {
  const { settings, vault } = store
  const seen = settings.applySettingsPatch({
    ...{ sidebarWidth: 300, openrouterApiKey: 'api-secret', connectionSsh: { a: withSecrets } },
  })
  expect(seen).toMatchObject({
    ...{ sidebarWidth: 300, openrouterApiKey: '', hasOpenrouterApiKey: true },
    connectionSsh: { a: { password: '', hasPassword: true, hasPrivateKey: false } },
  })
  expect(JSON.stringify([seen, settings.getAllSettings()])).not.toContain('secret')
  expect(vault.getFullSshConfig('a', settings.read().connectionSsh)).toEqual(withSecrets)

  settings.applySettingsPatch({ connectionSsh: {} })
  expect(vault.hasSecret('ssh:a:password')).toBe(false)
  vault.clearApiKeys()
  expect(settings.getPublicSettings().hasOpenrouterApiKey).toBe(false)
})

test('a patch that fails leaves settings and secrets as they were', () => {
  const { settings, vault } = store
  settings.applySettingsPatch({ sidebarWidth: 300 })
  expect(() => settings.applySettingsPatch({ sidebarWidth: 1, openrouterApiKey: 'x' })).toThrow(
    /^The settings were not saved: sidebarWidth: /,
  )
  let left = 1
  const encrypt = vi.spyOn(testKeychain, 'encrypt').mockImplementation((text) => {
    if (left-- > 0) return Buffer.from(text)
    throw new Error('locked')
  })
  const patch = { sidebarWidth: 400, openrouterApiKey: 'x', connectionSsh: { a: withSecrets } }
  expect(() => settings.applySettingsPatch(patch)).toThrow('locked')
  encrypt.mockRestore()
  expect(settings.read()).toMatchObject({ sidebarWidth: 300, connectionSsh: {} })
  expect(vault.hasSecret('setting:openrouterApiKey')).toBe(false)
})

test('settings are read as they are now, also when another program corrected them', () => {
  const { settings } = store
  settings.setSetting('connectionTags', { a: 'wrong' } as never)
  expect(() => settings.read()).toThrow(/^The saved settings cannot be read: connectionTags\.a: /)
  expect(settings.getSetting('theme', 'dark')).toBe('dark')
  const other = new BetterSqlite3(store.file)
  other.exec(`UPDATE settings SET value = '{"a":"prod"}' WHERE key = 'connectionTags'`)
  other.close()
  expect(settings.read().connectionTags).toEqual({ a: 'prod' })
  expect(settings.read()).toBe(settings.read())
})
