// Brings node_modules in line with package-lock.json, and only when it is not already.
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ensurePrograms, findProgram } from './system-packages.mjs'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

export function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8')
  const record = join(root, 'node_modules', '.installed-lock')
  if (existsSync(record) && readFileSync(record, 'utf8') === lock) return
  console.log('Installing packages…')
  try {
    installFromLock()
  } catch (error) {
    if (process.platform !== 'linux' || compilers.every(({ program }) => findProgram(program))) {
      throw error
    }
    ensurePrograms(compilers)
    installFromLock()
  }
  writeFileSync(record, lock)
}

const purpose = 'compiling SQLite, whose finished build could not be downloaded'
const compilers = [
  { program: 'python3', package: 'python3', purpose },
  { program: 'make', package: 'make', purpose },
  { program: 'g++', package: 'g++', purpose },
]

function installFromLock() {
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  execFileSync(npm, ['ci', '--no-audit', '--no-fund'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
}
