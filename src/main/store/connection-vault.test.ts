/*
 * Saves connections of three engines in a store opened anew for each test, and reads them back
 * through the vault's different views. The full connection has its secrets, the views for the page
 * and for editing do not, and withStoredPassword fills blank ones from what was saved. The tests
 * turn on when a saved secret may be used again, and on what is left in the database after saving,
 * migrating, copying and deleting. The last test needs no store and checks the same rule for the
 * login of an SSH tunnel.
 */
import { readFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestStore, testKeychain } from '../../../tests/support/store'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { mergeSshSecretsForTest } from './reuse-secrets'

let store: ReturnType<typeof openTestStore>

beforeEach(() => {
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  store = openTestStore()
})
afterEach(() => {
  store.close()
  vi.restoreAllMocks()
})

/**
 * The spaces and the certificate texts are there on purpose: the group comes back trimmed, the SQL
 * comes back with its space, and the contents of the TLS files do not come back at all.
 */
const postgres = ConnectionConfig.parse({
  id: 'pg_1',
  name: 'Shop',
  host: 'db',
  port: 5432,
  user: 'me',
  password: 'pg-secret',
  group: ' Team ',
  bootstrapSql: ' SET x = 1',
  connectTimeoutSeconds: 300,
  readOnly: true,
  tls: { mode: 'verify-ca', caFile: '/ca.pem', ca: 'PEM text', key: 'key-secret' },
})
/**
 * Has a padded node, an empty one and the usual service name, which are tidied away on saving.
 */
const search = ConnectionConfig.parse({
  id: 'os',
  name: 'Logs',
  engine: 'opensearch',
  host: 'node1',
  port: 9200,
  password: '',
  opensearch: { auth: 'apiKey', apiKey: 'os-secret', nodes: [' node2 ', ''], awsService: 'es' },
})
const sentinels = ConnectionConfig.parse({
  id: 'cache',
  name: 'Cache',
  engine: 'redis',
  host: 'sentinel://h1,h2/main',
  port: 6379,
  password: 'master-secret',
  redis: { sentinelUser: 'me', sentinelPassword: 's3-secret' },
})

test('a connection comes back as it was saved, and no secret is readable outside the vault', () => {
  const { vault } = store
  vault.saveConnection(postgres)
  vault.saveConnection(search)
  vault.saveConnection(sentinels)
  const tls = { mode: 'verify-ca', caFile: '/ca.pem' }
  expect(vault.getFullConnection('pg_1')).toEqual({ ...postgres, group: 'Team', tls })
  expect(vault.getFullConnection('os')?.opensearch).toEqual({
    auth: 'apiKey',
    apiKey: 'os-secret',
    nodes: ['node2'],
  })
  expect(vault.getFullConnection('cache')).toEqual(sentinels)
  // The form for editing learns whether a secret is saved, never its text.
  expect(vault.getConnectionForEdit('os')).toMatchObject({
    password: '',
    opensearch: { hasApiKey: true, hasAwsSessionToken: false },
  })
  expect(vault.getConnectionForEdit('cache')?.redis).toEqual({
    sentinelUser: 'me',
    hasSentinelPassword: true,
  })
  expect(vault.getFullConnection('gone')).toBeNull()

  const shown = [
    vault.listConnections(),
    vault.getConnectionForEdit('pg_1'),
    vault.getConnectionForEdit('os'),
    vault.redactConnectionForRenderer(postgres),
    vault.redactConnectionForRenderer(search),
    vault.redactConnectionForRenderer(sentinels),
  ]
  // Each secret in the sample connections contains this word, so one search covers them all.
  expect(JSON.stringify(shown)).not.toContain('secret')
  expect(shown[3]).not.toHaveProperty('password')
  // Recent writes may still be in the write-ahead log, so both files are read. Latin-1 turns each
  // byte into one character, which lets plain text be found in binary data.
  const onDisk = readFileSync(store.file, 'latin1') + readFileSync(`${store.file}-wal`, 'latin1')
  expect(onDisk).not.toMatch(/(pg|os|key|master|s3)-secret/)
})

// The last column tells whether blank secrets are filled from the saved ones. A new name or fewer
// nodes send them nowhere new. Another host, port, user, engine or an additional node would, so
// they stay blank.
test.each<[string, Partial<ConnectionConfig>, boolean]>([
  ['another name', { name: 'New' }, true],
  ['another host', { host: 'evil' }, false],
  ['another port', { port: 1 }, false],
  ['another user', { user: 'root' }, false],
  ['another engine', { engine: 'mysql' }, false],
  ['an additional node', { opensearch: { nodes: ['node2', 'evil'] } }, false],
  ['fewer nodes', { opensearch: {} }, true],
])('blank secrets and %s', (_, change, kept) => {
  const { vault } = store
  for (const saved of [postgres, { ...search, password: 'os-password' }]) {
    vault.saveConnection(saved)
    // The API key is left out here, as a form would send it when the user did not type it again.
    const options = saved.opensearch && { opensearch: { nodes: ['node2'] } }
    const sent = { ...saved, ...options, password: '', ...change }
    const filled = vault.withStoredPassword(sent)
    expect(filled.password).toBe(kept ? saved.password : '')
    // Saving decides in the same way when the caller did not fill them in.
    vault.saveConnection(sent)
    const apiKey = kept ? saved.opensearch?.apiKey : undefined
    expect(vault.getFullConnection(saved.id)?.opensearch?.apiKey).toBe(apiKey)
    // Counts the stored rows as well: a key that may not be kept must be deleted, not merely left
    // out of the result.
    expect(
      store.database.prepare("SELECT count(*) FROM secrets WHERE key LIKE 'os:%'").pluck().get(),
    ).toBe(apiKey ? 1 : 0)
  }
})

test('the login for sentinels leaves the host, where earlier versions kept it', () => {
  const { vault, database } = store
  // Saves without sentinel options and then writes the login into the host by hand, which gives a
  // row in the older form.
  vault.saveConnection({ ...sentinels, redis: undefined })
  const host = 'sentinel://me:s3-secret@h1,h2/main'
  database.prepare('UPDATE connections SET host = ?').run(host)
  expect(JSON.stringify(vault.listConnections())).not.toContain('secret')
  // Reading already splits the login from the host, before the migration has rewritten the row.
  // The result must be the same afterwards.
  expect(vault.getFullConnection('cache')).toEqual(sentinels)
  expect(vault.migrateLingeringPlaintextSecrets()).toBe(true)
  expect(readFileSync(store.file, 'latin1')).not.toContain('s3-secret')
  expect(vault.getFullConnection('cache')).toEqual(sentinels)

  const blank = { ...sentinels, name: 'Renamed', redis: { sentinelUser: 'me' } }
  expect(vault.withStoredPassword(blank).redis).toEqual(sentinels.redis)
  // The user was typed and stays, but the saved sentinel password is not filled in for another
  // host.
  const elsewhere = vault.withStoredPassword({ ...blank, host: 'sentinel://evil/main' })
  expect(elsewhere.redis).toEqual({ sentinelUser: 'me' })
})

test('a copy has its own secrets and comes first; deleting takes exactly its own', () => {
  const { vault } = store
  vault.saveConnection(search)
  // The underscore in the new id matters. In an SQL LIKE pattern it matches any one character, so
  // deleting by an unescaped 'o_' would also take the secrets of 'os'.
  expect(vault.duplicateConnection('os', 'o_')).toMatchObject({ id: 'o_', name: 'Logs copy' })
  expect(vault.duplicateConnection('gone', 'x')).toBeNull()
  expect(vault.listConnections().map(({ id }) => id)).toEqual(['o_', 'os'])
  vault.putSecret('ssh:o_:password', 'x')
  vault.deleteConnection('o_')
  expect(vault.hasSecret('ssh:o_:password')).toBe(false)
  expect(vault.getFullConnection('os')?.opensearch?.apiKey).toBe('os-secret')
})

test('what cannot be decrypted any more is missed, and never keeps a connection from being edited', () => {
  const { vault } = store
  vault.saveConnection(postgres)
  vault.putSecret('some', 'text')
  // Stands in for a keyring that refuses. It is restored in the finally block, because the reads
  // after it need real decryption.
  const decrypt = vi.spyOn(testKeychain, 'decrypt').mockImplementation(() => {
    throw new Error('unable to authenticate data')
  })
  try {
    // A single secret that cannot be decrypted reads as missing. The full connection throws
    // instead, so that nobody connects with an empty password unawares.
    expect(vault.getSecret('some')).toBeNull()
    expect(() => vault.getFullConnection('pg_1')).toThrow(/enter the secret again/)
    expect(vault.withStoredPassword({ ...postgres, password: '' }).password).toBe('')
    expect(vault.getConnectionForEdit('pg_1')).toMatchObject({ name: 'Shop' })
    const typed = { ...postgres, name: 'Renamed', password: '' }
    // The password is still blank, as it could not be filled in. Saving must leave the encrypted
    // one in place, which the next read proves.
    vault.saveConnection(vault.withStoredPassword(typed))
  } finally {
    decrypt.mockRestore()
  }
  const found = vault.getFullConnection('pg_1') // the keyring is unlocked again
  expect(found).toMatchObject({ name: 'Renamed', password: 'pg-secret' })
  // With another host a blank password really means none, and the saved one is dropped.
  vault.saveConnection({ ...postgres, host: 'elsewhere', password: '' })
  expect(vault.getFullConnection('pg_1')?.password).toBe('')
})

test('a tunnel under test takes the saved secrets only for the same server and login', () => {
  const blank = {
    password: '',
    privateKey: '',
    passphrase: '',
    privateKeyPath: '',
    useAgent: false,
  }
  const saved = { ...blank, host: 'bastion', port: 22, user: 'me', password: 'a', passphrase: 'b' }
  // The host differs from the saved one by a space and a capital letter and still counts as the
  // same. The blank password is filled with 'a', while the typed passphrase wins over 'b'.
  const form = { ...blank, host: ' Bastion', port: 22, user: 'me', passphrase: 'new' }
  expect(mergeSshSecretsForTest(form, saved)).toEqual({ ...form, password: 'a' })
  // Another port is another server, so the password stays blank.
  expect(mergeSshSecretsForTest({ ...form, port: 23 }, saved).password).toBe('')
})
