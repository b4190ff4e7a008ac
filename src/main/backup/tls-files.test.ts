import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { removeLeftOverTlsFolders, writeTlsFiles } from './tls-files'

test('a key is for its owner alone, and goes with its job', () => {
  const files = writeTlsFiles({ mode: 'verify-full', cert: 'mine', key: 'secret' })
  const folder = dirname(files.key!)
  expect([folder, files.key!].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])
  expect(dirname(files.rootCert!)).toBe(folder)
  files.remove()
  expect(existsSync(folder)).toBe(false)
})

test('what a crash left is removed at the next start, but nothing that is in use', async () => {
  const folderOf = (processId: number) => mkdtempSync(join(tmpdir(), `ketrel-tls-${processId}-`))
  const crashed = folderOf(spawnSync('true').pid)
  const running = folderOf(process.ppid)
  await removeLeftOverTlsFolders()
  expect([crashed, running].map(existsSync)).toEqual([false, true])
  rmSync(running, { recursive: true })
})
