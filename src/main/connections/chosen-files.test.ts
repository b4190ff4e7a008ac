/*
 * Checks that data files and databases are opened only if the user chose them or a saved
 * connection names them, and that saved PostgreSQL connections pass their own checks before DuckDB
 * attaches them. The file tests work on real files and links in one temporary folder, which is
 * removed at the end. A choice is remembered from one call to the next, so the order of the steps
 * within a test matters. The folder is shared, so each test uses file names of its own.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openTestStore } from '../../../tests/support/store'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { buildDuckdbAttachments } from './build-duckdb-attachments'
import { acceptDataFiles, assertDuckdbConfigAllowed } from './data-files'
import {
  allowSqlitePath,
  assertSqlitePathAllowed,
  createSqliteFile,
  sqliteFileProblem,
} from './sqlite-files'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-chosen-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * The default text is a CSV with one column and one row. It also serves as content that is no
 * SQLite database, as in `notes.db`.
 */
function file(name: string, text = 'a\n1\n'): string {
  const path = join(folder, name)
  writeFileSync(path, text)
  return path
}

test('only usable files are accepted, and the others are named', async () => {
  const csv = file('a.csv')
  mkdirSync(join(folder, 'folder.csv'))
  // The repeated path yields one file. The number has no name to show, so its problem begins with
  // `file`. `folder.csv` has the right ending but is a folder.
  const given = [csv, csv, 7, 'b.csv', join(folder, 'gone.csv'), join(folder, 'folder.csv')]
  expect(await acceptDataFiles([...given, file('old.xls')])).toEqual({
    files: [csv],
    problems: [
      'file: The file path is not valid.',
      'b.csv: Choose the file with the file picker.',
      'gone.csv: That file does not exist.',
      'folder.csv: That path is not a regular file.',
      expect.stringContaining('old.xls: Old .xls workbooks'),
    ],
  })
  // Of 70 files, 64 are taken and the other 6 share one message. `a.csv`, accepted before, does
  // not count against this call.
  const many = Array.from({ length: 70 }, (_, number) => file(`${number}.csv`))
  const accepted = await acceptDataFiles(many)
  expect(accepted.files).toHaveLength(64)
  expect(accepted.problems).toEqual(['6 more files left out: 64 can be open at once.'])
  // A bare string is not a list, and gives an empty result rather than a problem.
  expect(await acceptDataFiles('a.csv')).toEqual({ files: [], problems: [] })
})

test('a DuckDB session opens only what was chosen', async () => {
  const saved = file('saved.duckdb')
  const chosen = file('chosen.csv')
  const never = file('never.csv')
  await acceptDataFiles([chosen])
  // Stands for a connection whose saved database is `saved.duckdb`, whatever it now asks to open.
  const open = (database: string, ...files: string[]) =>
    assertDuckdbConfigAllowed({ database, duckdb: { files } }, saved)
  const link = join(folder, 'link.csv')
  symlinkSync(chosen, link)

  // `link.csv` was not chosen itself, but it leads to `chosen.csv`, which was.
  await open('', chosen, link)
  await open(saved)
  await expect(open(saved, never)).rejects.toThrow(
    'never.csv: choose the file with the file picker or',
  )
  // Being the saved database does not make a file a data file: as one of `files` it is refused.
  await expect(open('', saved)).rejects.toThrow('saved.duckdb: not a data file Ketrel can open.')
  await expect(open(file('other.duckdb'))).rejects.toThrow(
    'Choose the DuckDB file with the file picker',
  )
  rmSync(chosen)
  symlinkSync(never, chosen) // the path is the same, the file is another
  await expect(open('', chosen)).rejects.toThrow('choose the file')
})

test('a SQLite file is opened once it was chosen or saved, and made where there is none', async () => {
  const path = join(folder, 'new.db')
  await expect(assertSqlitePathAllowed(path, undefined)).rejects.toThrow(
    'with the file picker first.',
  )
  // The file does not exist yet. The check asks only whether the path may be used, and a path
  // equal to the saved one needs no choice.
  await assertSqlitePathAllowed(path, path)
  await allowSqlitePath(path)
  await createSqliteFile(path)
  await assertSqlitePathAllowed(path, undefined)
  // A relative path is refused even when it equals the saved one.
  await expect(assertSqlitePathAllowed('new.db', 'new.db')).rejects.toThrow('with the file picker.')

  expect(await sqliteFileProblem(path)).toBeUndefined()
  // SQLite takes a file of zero bytes for an empty database.
  expect(await sqliteFileProblem(file('empty.db', ''))).toBeUndefined()
  expect(await sqliteFileProblem(folder)).toBe('That path is not a file.')
  expect(await sqliteFileProblem(join(folder, 'gone.db'))).toBe('That file does not exist.')
  await expect(createSqliteFile(file('notes.db'))).rejects.toThrow(
    'That file is not a SQLite database.',
  )
})

test('PostgreSQL connections are attached with the checks and the name of their own', async () => {
  const store = openTestStore()
  const save = (id: string, given: object) => {
    // `given` overrides the least that a connection needs, and `parse` fills in the rest, such as
    // the engine and the empty user.
    const least = { id, name: 'Prod DB', host: 'db', port: 5432, password: 'secret' }
    store.vault.saveConnection(ConnectionConfig.parse({ ...least, ...given }))
  }
  save('a', {})
  save('b', { database: 'shop', ssl: true, tls: { caFile: '/ca.pem' } })
  save('c', { ssl: true, tls: { mode: 'insecure', caFile: '/ca.pem' } })
  save('cache', { engine: 'redis' })
  save('far', { name: 'Far' })
  // The SSH settings are kept under the connection's id, apart from the vault. The cast lets the
  // test give only part of one.
  store.settings.setSetting('connectionSsh', { far: { host: 'jump', user: 'me' } as never })

  const attach = (...ids: string[]) => buildDuckdbAttachments(ids, store)
  const common = { host: 'db', port: 5432, user: '', password: 'secret' }
  // `c` has a CA file too, but its insecure mode becomes `require`, so the file is left out.
  expect(attach('a', 'b', 'c')).toEqual([
    { ...common, alias: 'pg_Prod_DB', database: 'postgres', sslmode: 'disable' },
    {
      ...common,
      alias: 'pg_Prod_DB_2',
      database: 'shop',
      sslmode: 'verify-full',
      sslrootcert: '/ca.pem',
    },
    { ...common, alias: 'pg_Prod_DB_3', database: 'postgres', sslmode: 'require' },
  ])
  expect(() => attach('gone')).toThrow('no longer exists')
  expect(() => attach('cache')).toThrow('only Postgres connections can be attached')
  // One connection that cannot be attached fails the whole call, though `a` alone would pass.
  expect(() => attach('a', 'far')).toThrow('Far connects through an SSH tunnel')
  // The same `c` was attached above without complaint; only the tag makes its unverified TLS an
  // error.
  store.settings.setSetting('connectionTags', { c: 'prod' })
  expect(() => attach('c')).toThrow('does not verify the server certificate')
})
