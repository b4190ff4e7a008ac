/*
 * Opens real stores in a temporary folder that is new for each test, and checks what is on disk as
 * well as what the store returns. Old stores are built with plain SQL and then opened through
 * openTestStore, so that the whole migration runs on them. Failures are provoked from outside: a
 * second SQLite connection holds the write lock, bytes in the file are overwritten, the page count
 * is capped, or the keychain is swapped for one that throws or encrypts weakly. Many checks read
 * the files directly, so it matters whether the store is open or closed at that moment.
 */
import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import BetterSqlite3 from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestStore, testKeychain } from '../../../tests/support/store'
import { fileConfig } from '../../../tests/support/worker'

let folder: string
/**
 * A function, since `folder` changes before each test.
 */
const file = () => join(folder, 'ketrel.db')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ketrel-store-'))
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {})
  }
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Written out here instead of taken from the migration, so a change there does not change the old
 * store that the tests start from. The password `x'00'` is no real ciphertext, which does no harm
 * as long as the connection is only listed.
 */
const VERSION_1 = `
  CREATE TABLE connections (id TEXT PRIMARY KEY, name TEXT NOT NULL, host TEXT NOT NULL,
    port INTEGER NOT NULL, database TEXT NOT NULL, user TEXT NOT NULL, ssl INTEGER NOT NULL DEFAULT 0,
    password_ciphertext BLOB NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
  CREATE TABLE query_history (id INTEGER PRIMARY KEY AUTOINCREMENT, connection_id TEXT,
    sql TEXT NOT NULL, row_count INTEGER, duration_ms INTEGER, error TEXT, executed_at INTEGER NOT NULL);
  CREATE INDEX idx_history_executed_at ON query_history (executed_at DESC);
  CREATE INDEX idx_history_connection ON query_history (connection_id, executed_at DESC);
  CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  INSERT INTO connections VALUES ('c1', 'Old', 'db', 5432, 'app', 'me', 1, x'00', 1, 1);
  PRAGMA user_version = 1;`
const ENGINE_COLUMN = "ALTER TABLE connections ADD COLUMN engine TEXT NOT NULL DEFAULT 'postgres';"
const VERSION_2 = `${VERSION_1} ${ENGINE_COLUMN} PRAGMA user_version = 2;`

const tunnel = { host: 'bastion', user: 'me', port: 2222, privateKeyPath: '/key', useAgent: true }
const schema = { schemas: [], tables: [], columns: [], foreignKeys: [] }
/**
 * Each secret begins with `plain-`, so one search of the files finds any that was left behind. The
 * second snapshot has a number as its id and lacks a name; only `s1` is expected to arrive.
 */
const oldSettings = {
  openrouterApiKey: 'plain-api-key',
  connectionSsh: { c1: { ...tunnel, password: 'plain-ssh-password' }, c2: tunnel },
  schemaSnapshots: [
    { id: 's1', connectionId: 'c1', connectionName: 'Old', name: 'before', schema, createdAt: 5 },
    { id: 7, schema },
  ],
}

function createOldStore(sql: string, settings: object = {}): void {
  const database = new BetterSqlite3(file())
  database.exec(sql)
  const insert = database.prepare('INSERT INTO settings VALUES (?, ?)')
  for (const [key, value] of Object.entries(settings)) insert.run(key, JSON.stringify(value))
  database.close()
}

/**
 * Indexes and triggers are compared by name, tables by their columns too.
 */
function describeTables(database: BetterSqlite3.Database): unknown {
  const names = database
    .prepare(
      "SELECT name FROM sqlite_master WHERE type IN ('table', 'index', 'trigger') ORDER BY name",
    )
    .pluck()
    .all() as string[]
  return names.map((name) => [name, database.pragma(`table_info(${name})`)])
}

/**
 * Latin-1 turns every byte into one character, so binary files can be searched for ASCII text.
 * Reading the whole folder includes the write-ahead log.
 */
const everythingOnDisk = () =>
  readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), 'latin1'))
    .join()

test('a new store has every table, and opening it again changes nothing', () => {
  const first = openTestStore({ folder })
  const tables = describeTables(first.database)
  expect(first.database.pragma('user_version', { simple: true })).toBe(3)
  expect(first.settings.getAllSettings()).toEqual({ openrouterApiKey: '', claudeApiKey: '' })
  first.close()

  // Read after closing, when SQLite has brought the log into the main file. A write during the
  // second start would show up as a difference in the bytes.
  const before = readFileSync(file())
  const second = openTestStore({ folder })
  expect(describeTables(second.database)).toEqual(tables)
  second.close()
  expect(readFileSync(file()).equals(before)).toBe(true)
})

test.each([
  ['version 1', VERSION_1],
  ['version 1, stopped on the way to version 2', VERSION_1 + ENGINE_COLUMN],
  ['version 2', VERSION_2],
  [
    'version 2 with a later column',
    `${VERSION_2} ALTER TABLE connections ADD COLUMN tls_json TEXT;`,
  ],
])('%s is brought up to date, with its secrets encrypted', (_, sql) => {
  // In the second case the engine column exists while the version still says 1, so the migration
  // must skip the column; adding it twice would be an SQL error.
  createOldStore(sql, oldSettings)
  const fresh = openTestStore()
  const store = openTestStore({ folder })
  try {
    const names = (tables: unknown) => (tables as [string][]).map(([name]) => name)
    // Only names are compared, since the order of columns may differ: the last case has `tls_json`
    // before `read_only`, a fresh store has it after.
    expect(names(describeTables(store.database))).toEqual(names(describeTables(fresh.database)))
    expect(store.vault.listConnections()).toMatchObject([
      { id: 'c1', name: 'Old', engine: 'postgres', ssl: true, readOnly: false },
    ])
    expect(store.vault.getApiKey()).toBe('plain-api-key')
    const { connectionSsh } = store.settings.read()
    expect(store.vault.getFullSshConfig('c1', connectionSsh)).toEqual({
      ...tunnel,
      password: 'plain-ssh-password',
      privateKey: '',
      passphrase: '',
    })
    expect(connectionSsh.c2).toMatchObject(tunnel)
    expect(store.snapshots.listSchemaSnapshots()).toMatchObject([{ id: 's1', name: 'before' }])
    expect(store.settings.getAllSettings().schemaSnapshots).toEqual([])
    // The store is still open, so this covers the log as well as the main file.
    expect(everythingOnDisk()).not.toMatch(/plain-/)
  } finally {
    store.close()
    fresh.close()
  }
})

test('secrets that cannot be encrypted yet stay where they are until they can', () => {
  createOldStore(VERSION_2, oldSettings)
  let left = 1
  const failing = {
    ...testKeychain,
    encrypt: (text: string) => {
      // With `left` at 1, the first call finds 1 > 0 and encrypts, and the second finds 0 > 0 and
      // throws, as do all later ones. The move thus breaks off between the API key and the SSH
      // password.
      if (left-- > 0) return testKeychain.encrypt(text)
      throw new Error('The keyring is locked.')
    },
  }
  const first = openTestStore({ folder, keychain: failing })
  // The snapshots hold no secrets and are moved all the same. The empty API key below shows that
  // the one secret already encrypted was taken back with the rest.
  expect(first.settings.getAllSettings()).toEqual({ ...oldSettings, schemaSnapshots: [] })
  expect(first.vault.getApiKey()).toBe('')
  // Saving any setting would overwrite them.
  expect(() => first.settings.applySettingsPatch({ sidebarWidth: 300 })).toThrow(
    /keyring is locked/,
  )
  first.close()

  // The version was left at 2, so this start tries the step again, now with a working keychain.
  const second = openTestStore({ folder })
  expect(second.vault.getApiKey()).toBe('plain-api-key')
  second.close()
  expect(everythingOnDisk()).not.toMatch(/plain-/)
})

test('secrets that come in later are moved at the next start', () => {
  openTestStore({ folder }).close()
  const database = new BetterSqlite3(file())
  // The store is already at version 3, so opening it does not run the step that moves secrets. An
  // UPDATE is enough because a new store already has a row for this key.
  database.prepare('UPDATE settings SET value = ? WHERE key = ?').run('plain-text', 'claudeApiKey')
  database.close()
  const store = openTestStore({ folder })
  // True means that something was moved. The second call finds nothing more and returns false.
  expect(store.vault.migrateLingeringPlaintextSecrets()).toBe(true)
  expect(everythingOnDisk()).not.toContain('plain-text')
  expect(store.vault.getApiKey()).toBe('plain-text')
  expect(store.vault.migrateLingeringPlaintextSecrets()).toBe(false)
  store.close()
})

test.each<[string, () => void, RegExp]>([
  ['damaged', () => writeFileSync(file(), 'no database '.repeat(1_000)), /is damaged/],
  [
    'newer',
    () => createOldStore(`${VERSION_2} PRAGMA user_version = 4`),
    /newer version of Ketrel/,
  ],
])('a %s store is left as it is, and the message says where it lies', (_, create, words) => {
  create()
  const before = readFileSync(file())
  // Opened twice to check two parts of the message, the reason and the path. The version is
  // checked before the switch to WAL, which would itself write to the file; the comparison of
  // bytes below depends on that order.
  expect(() => openTestStore({ folder })).toThrow(words)
  expect(() => openTestStore({ folder })).toThrow(file())
  expect(readFileSync(file()).equals(before)).toBe(true)
})

test('another program that holds the file delays no start, and a write fails in plain words', () => {
  openTestStore({ folder }).close()
  const other = new BetterSqlite3(file())
  // Takes the write lock without writing anything. In WAL mode others can still read, so only a
  // start that tries to write would have to wait.
  other.exec('BEGIN IMMEDIATE')
  const started = performance.now()
  const store = openTestStore({ folder })
  expect(performance.now() - started).toBeLessThan(4_000) // SQLite would wait for 5 s
  // The write below is meant to fail, and this spares the test the full 5 seconds.
  store.database.pragma('busy_timeout = 10')
  expect(() => store.settings.setSetting('theme', 'dark')).toThrow(/Another program is using/)
  // Closing rolls back the open transaction and frees the lock.
  other.close()
  store.settings.setSetting('theme', 'dark')
  expect(store.settings.read().theme).toBe('dark')
  store.close()
})

test('while another program holds the file, only the first statement waits for its history row', () => {
  const store = openTestStore({ folder })
  const other = new BetterSqlite3(file())
  const record = (sql: string) => {
    const outcome = { rowCount: 0, durationMs: 0, error: null }
    store.history.recordHistory({ connectionId: null, sql, executedAt: 1, ...outcome })
  }
  other.exec('BEGIN IMMEDIATE')
  store.database.pragma('busy_timeout = 10')
  // Waits its 10 ms in vain, and the row is dropped without an error.
  record('waits')
  // Long enough to tell the cases apart: a second wait would take 60 seconds, well above the limit
  // of 30.
  store.database.pragma('busy_timeout = 60000')
  const started = performance.now()
  record('does not wait')
  expect(performance.now() - started).toBeLessThan(30_000)
  other.close()
  record('is written')
  // The two earlier rows are not made up for later.
  expect(store.history.listHistory()).toMatchObject([{ sql: 'is written' }])
  // Recording must leave the timeout as the connection had it, even if it changes it for a while.
  expect(store.database.pragma('busy_timeout', { simple: true })).toBe(60_000)
  store.close()
})

test('damage that shows only when the audit log is read is told in plain words', async () => {
  const first = openTestStore({ folder })
  const page = first.database
    .prepare<[], number>("SELECT rootpage FROM sqlite_master WHERE name = 'audit_log'")
    .pluck()
    .get()!
  first.close()
  // Pages count from 1 and have 4,096 bytes here, so root page 5 would be bytes 16,384 up to
  // 20,480. Only the audit log is hit, which is why the store still opens.
  writeFileSync(file(), readFileSync(file()).fill(0xff, (page - 1) * 4_096, page * 4_096))
  const store = openTestStore({ folder })
  await expect(store.audit.verifyAudit()).rejects.toThrow(`${file()} is damaged`)
  store.close()
})

test('a full disk fails the change in plain words, and what was saved can still be read', () => {
  const store = openTestStore({ folder })
  store.settings.setSetting('theme', 'dark')
  const pages = store.database.pragma('page_count', { simple: true })
  // Capped at its present size, the file cannot grow, and SQLite reports the same error as for a
  // full disk. The 100,000 characters below need about 25 pages.
  store.database.pragma(`max_page_count = ${pages}`)
  expect(() => store.settings.setSetting('pgBinDir', 'x'.repeat(100_000))).toThrow(/disk is full/)
  expect(store.settings.read()).toMatchObject({ theme: 'dark', pgBinDir: '' })
  store.close()
})

test('nobody else reads the store, whatever the folder allows', () => {
  chmodSync(folder, 0o755)
  openTestStore({ folder }).close()
  // The first start created the file with narrow rights, so they are widened here to see that
  // opening narrows them again.
  chmodSync(file(), 0o644) // as an earlier version left it
  const store = openTestStore({ folder })
  store.settings.setSetting('theme', 'dark')
  // Taken while the store is open, since the two files beside it go away when it is closed. The
  // mask removes the bits for the file type.
  const modes = readdirSync(folder).map((name) => [name, statSync(join(folder, name)).mode & 0o777])
  expect(Object.fromEntries(modes)).toEqual({
    'ketrel.db': 0o600,
    'ketrel.db-wal': 0o600,
    'ketrel.db-shm': 0o600,
  })
  store.close()
})

test('a keyring that was installed later protects what was stored before', async () => {
  const weak = { ...testKeychain, encrypt: (text: string) => Buffer.from(`weak ${text}`) }
  const connection = fileConfig('sqlite', '/shop.db', { id: 'a', password: 'of-connection' })
  const before = openTestStore({ folder, keychain: weak })
  before.vault.putSecret('key', 'of-key')
  before.vault.saveConnection(connection)
  before.close()

  const isWeak = (bytes: Uint8Array) => Buffer.from(bytes).toString().startsWith('weak ')
  const store = openTestStore({
    folder,
    keychain: {
      ...testKeychain,
      isWeak,
      // Reads both kinds: for weak bytes it cuts off the 5 characters of `weak `, anything else
      // goes to the real test keychain.
      decrypt: (bytes) =>
        isWeak(bytes) ? Buffer.from(bytes).toString().slice(5) : testKeychain.decrypt(bytes),
    },
  })
  // Shows that the search can find weak text at all; without this, the check after the change
  // could pass for the wrong reason.
  expect(everythingOnDisk()).toContain('weak of-key')
  await store.vault.confirmWeakSecretStorage()
  // No old copy may remain in the log or in free pages either. Both places are covered, the
  // secrets and the password in the connection's row.
  expect(everythingOnDisk()).not.toContain('weak ')
  expect(store.vault.getSecret('key')).toBe('of-key')
  expect(store.vault.getFullConnection('a')?.password).toBe('of-connection')
  store.close()
})

test.each([
  ['refuses', 0, /Install and unlock a keyring/],
  ['accepts', 1, undefined],
])('without a keyring the user %s weak protection', async (_, choice, refusal) => {
  const keychain = { ...testKeychain, backend: 'basic_text' }
  const answer = vi.fn(() => choice)
  const store = openTestStore({ folder, keychain, answer })
  // Stored before the question is asked, which is still allowed. The last check shows that it
  // stays readable even after a refusal.
  store.vault.putSecret('earlier', 'secret')
  await store.vault.confirmWeakSecretStorage()
  await store.vault.confirmWeakSecretStorage()
  // Consent is remembered, so the second call does not ask. After a refusal the question comes
  // again.
  expect(answer).toHaveBeenCalledTimes(refusal ? 2 : 1)
  const save = () => store.vault.putSecret('later', 'secret')
  if (refusal) expect(save).toThrow(refusal)
  else expect(save).not.toThrow()
  expect(store.vault.getSecret('earlier')).toBe('secret')
  store.close()
})
