import Database from 'better-sqlite3'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { frozenFileUri } from './frozen-file'

// A test may not mount a medium, so the system's answer is played.
let medium = 'EROFS'
vi.mock('node:fs', async (original) => ({
  ...(await original<typeof import('node:fs')>()),
  accessSync: () => {
    throw Object.assign(new Error(medium), { code: medium })
  },
}))

const folder = mkdtempSync(join(tmpdir(), 'ketrel-frozen-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('only a file that nobody can change, and that is whole, is read as frozen', () => {
  const path = join(folder, '100% #1?.db')
  const database = new Database(path)
  database.exec('CREATE TABLE t AS SELECT 5 AS n')
  expect(frozenFileUri(path)).toBeUndefined() // it needs no side files
  database.pragma('journal_mode = wal')
  database.exec('UPDATE t SET n = 6')
  expect(frozenFileUri(path)).toBeUndefined() // the 6 lies in the log
  database.close()
  medium = 'EACCES'
  expect(frozenFileUri(path)).toBeUndefined()
  medium = 'EROFS'

  const read = `const file = new (require('better-sqlite3'))(process.argv[1], { readonly: true })
    console.log(file.prepare('SELECT n FROM t').pluck().get())`
  const env = { ...process.env, SQLITE_USE_URI: '1' }
  const { stdout } = spawnSync(process.execPath, ['-e', read, frozenFileUri(path)!], { env })
  expect(stdout.toString()).toBe('6\n')
})
