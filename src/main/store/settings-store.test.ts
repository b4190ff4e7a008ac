/*
 * Drives a whole test store through settings patches and checks that settings rows, secrets and
 * saved database passwords change together or not at all. Patches go in through `settings`, and
 * what they did to secrets is read back through `vault`. The tests share the variable `store`,
 * which is opened anew before each of them. A test that needs another kind of store has to close
 * the current one first, since the cleanup closes only the one held at the end.
 */
import BetterSqlite3 from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestStore, testKeychain } from '../../../tests/support/store'
import { ConnectionConfig } from '../../shared/connections/connection-config'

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
    sidebarWidth: 300,
    openrouterApiKey: 'api-secret',
    connectionSsh: { a: withSecrets },
  })
  expect(seen).toMatchObject({
    sidebarWidth: 300,
    openrouterApiKey: '',
    hasOpenrouterApiKey: true,
    connectionSsh: { a: { password: '', hasPassword: true, hasPrivateKey: false } },
  })
  // Both secrets in the patch contain the word "secret", so one search finds either of them, in
  // the answer to the page as well as in the stored rows.
  expect(JSON.stringify([seen, settings.getAllSettings()])).not.toContain('secret')
  expect(vault.getFullSshConfig('a', settings.read().connectionSsh)).toEqual(withSecrets)

  // The record of tunnels is replaced as a whole, so an empty one removes tunnel `a`, and its
  // password has to go with it.
  settings.applySettingsPatch({ connectionSsh: {} })
  expect(vault.hasSecret('ssh:a:password')).toBe(false)
  vault.clearApiKeys()
  expect(settings.getPublicSettings().hasOpenrouterApiKey).toBe(false)
})

// Each row gives the tunnel before, the tunnel after and the database password expected then.
// `localhost:5432` is resolved at the far end of the tunnel, so another host, port or user, or a
// tunnel that comes or goes, may lead to a different server, which must not be sent the old
// password. A changed `useAgent` alters only the way to log in.
test.each([
  ['the same tunnel with another login', bastion, { ...bastion, useAgent: true }, 'db-secret'],
  ['another SSH host', bastion, { ...bastion, host: 'evil' }, ''],
  ['another SSH port', bastion, { ...bastion, port: 2222 }, ''],
  ['another SSH user', bastion, { ...bastion, user: 'root' }, ''],
  ['a new tunnel', undefined, bastion, ''],
  ['no tunnel any more', bastion, undefined, ''],
])('the password of the database after %s', (_, before, after, password) => {
  const { settings, vault } = store
  const through = (tunnel?: typeof bastion) =>
    settings.applySettingsPatch({
      connectionSsh: tunnel ? { a: { ...withSecrets, ...tunnel } } : {},
    })
  // Comes before the connections are saved, so that only the second patch can make a password be
  // forgotten.
  through(before)
  // Connection `b` has no tunnel in any row and must keep its password throughout.
  for (const id of ['a', 'b']) {
    const login = { host: 'localhost', port: 5432, user: 'me', password: 'db-secret' }
    vault.saveConnection(ConnectionConfig.parse({ id, name: id, ...login }))
  }
  through(after)
  expect(vault.getFullConnection('a')?.password).toBe(password)
  expect(vault.getFullConnection('b')?.password).toBe('db-secret')
})

test('where no secrets are stored, the login of a tunnel serves its own server until the end of the run', async () => {
  store.close()
  // Answer 0 is the button "Don't store secrets", which ends in `refuseStorage`.
  store = openTestStore({ keychain: { ...testKeychain, backend: 'basic_text' }, answer: () => 0 })
  const { settings, vault, database } = store
  await vault.confirmWeakSecretStorage()
  const login = () => vault.getFullSshConfig('a', settings.read().connectionSsh)?.password

  const seen = settings.applySettingsPatch({ connectionSsh: { a: withSecrets } })
  expect([seen.connectionSsh.a?.hasPassword, login()]).toEqual([true, 'ssh-secret'])
  // The password just read came from memory: nothing has reached the table.
  expect(database.prepare('SELECT count(*) FROM secrets').pluck().get()).toBe(0)
  // Only names that begin with `ssh:` are held in memory. An API key goes on to `encryptString`,
  // which throws once storage is refused.
  expect(() => settings.applySettingsPatch({ openrouterApiKey: 'x' })).toThrow('will not store')

  // A blank password means "unchanged" as long as the tunnel leads to the same server. With port
  // 23 instead of 22, the held login is dropped.
  settings.applySettingsPatch({ connectionSsh: { a: { ...withSecrets, password: '' } } })
  expect(login()).toBe('ssh-secret')
  settings.applySettingsPatch({ connectionSsh: { a: { ...withSecrets, port: 23, password: '' } } })
  expect(login()).toBe('')
})

test('a patch that fails leaves settings and secrets as they were', () => {
  const { settings, vault } = store
  settings.applySettingsPatch({ sidebarWidth: 300 })
  // This one fails while the patch is planned, before the transaction begins.
  expect(() => settings.applySettingsPatch({ sidebarWidth: 1, openrouterApiKey: 'x' })).toThrow(
    /^The settings were not saved: sidebarWidth: /,
  )
  // Lets one encryption succeed and fails the second. The patch below has two secrets that are not
  // empty, so one is already written when the error comes, and only the rollback can remove it.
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

test('settings are read as they are now, also when another program changed them', () => {
  const { settings } = store
  // It has to be a second connection, because SQLite's `data_version` does not change for writes
  // made through the connection that asks.
  const other = new BetterSqlite3(store.file)
  const write = (key: string, value: unknown) =>
    other.prepare('REPLACE INTO settings VALUES (?, ?)').run(key, JSON.stringify(value))
  write('connectionTags', { a: 'prod' })
  expect(settings.read().connectionTags).toEqual({ a: 'prod' })
  // `toBe` checks for the very same object: without a change in between, nothing is read or
  // checked again.
  expect(settings.read()).toBe(settings.read())
  write('connectionTags', 'what a newer version writes')
  // Has to be saved before the next read, since the ids of saved connections are handed to
  // `readSettings` only when the stored record is a new one. The unreadable tags then come out as
  // `prod` for `b`, the one saved connection.
  store.vault.saveConnection(
    ConnectionConfig.parse({ id: 'b', name: 'b', host: 'b', port: 1, user: 'b', password: '' }),
  )
  expect(settings.read().connectionTags).toEqual({ b: 'prod' })
  other.close()
})

test('a tunnel that cannot be read is never left out on the way to the server', () => {
  const { settings, vault } = store
  // 70000 is above 65535, the highest port there is. `setSetting` stores it, whereas a patch would
  // be checked.
  settings.setSetting('connectionSsh', { a: { ...bastion, port: 70_000 } } as never)
  const login = { host: 'localhost', port: 5432, user: 'me', password: 'db-secret' }
  vault.saveConnection(ConnectionConfig.parse({ id: 'a', name: 'a', ...login }))
  const open = () => vault.getFullSshConfig('a', settings.read().connectionSsh)
  // Null would mean that there is no tunnel, and the login would go to `localhost` directly. So
  // this must throw.
  expect(open).toThrow('cannot be read')

  const shown = settings.getPublicSettings().connectionSsh
  // The page sends back what it was shown, with `b` added. The unreadable `a` must survive that as
  // it was stored, and its database password too, until a readable tunnel replaces it.
  settings.applySettingsPatch({ connectionSsh: { ...shown, b: withSecrets } })
  expect(settings.getAllSettings().connectionSsh).toEqual({
    a: { ...bastion, port: 70_000 },
    b: bastion,
  })
  expect(vault.getFullConnection('a')?.password).toBe('db-secret')
  settings.applySettingsPatch({ connectionSsh: { ...shown, a: withSecrets } })
  expect(open()).toEqual(withSecrets)
})
