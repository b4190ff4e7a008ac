// Brings node_modules in line with package-lock.json, and only when it is not already.
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

export function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8')
  const record = join(root, 'node_modules', '.installed-lock')
  if (existsSync(record) && readFileSync(record, 'utf8') === lock) return
  console.log('Installing packages…')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  execFileSync(npm, ['ci', '--no-audit', '--no-fund'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
  writeFileSync(record, lock)
}
