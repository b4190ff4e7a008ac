import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { scanPsqlScript } from './scan-psql-script'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-psql-script-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const file = (name: string, bytes: string | Uint8Array) => {
  const path = join(folder, name)
  writeFileSync(path, bytes)
  return { path, gunzip: name.endsWith('.gz') }
}

test('a script is read to its end, packed or not', async () => {
  const harmless = "INSERT INTO t VALUES ('é');\n".repeat(20_000)
  const script = `${harmless}\\i other.sql\n`
  const problem = 'Restore refused: line 20001 (\\i other.sql)'
  await expect(scanPsqlScript(file('a.sql', script))).rejects.toThrow(problem)
  await expect(scanPsqlScript(file('a.sql.gz', gzipSync(script)))).rejects.toThrow(problem)
  expect(await scanPsqlScript(file('b.sql', harmless))).toEqual([])
  expect(await scanPsqlScript(file('empty.sql', ''))).toEqual([])
})

test('a script that cannot be read to its end is not called clean', async () => {
  const half = gzipSync('SELECT 1;\n'.repeat(1_000)).subarray(0, -12)
  await expect(scanPsqlScript(file('half.gz', half))).rejects.toThrow('unexpected end')
  await expect(
    scanPsqlScript({ path: join(folder, 'missing.sql'), gunzip: false }),
  ).rejects.toThrow('ENOENT')
})
