// Brings node_modules in line with package-lock.json, and only when it is not already.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ensurePrograms, findProgram } from './system-packages.mjs'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

export function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8')
  const record = join(root, 'node_modules', '.installed-lock')
  if (existsSync(record) && readFileSync(record, 'utf8') === lock) return
  console.log('Installing packages, which may take a few minutes…')
  let failure = installFromLock()
  const lacksCompilers = compilers.some(({ program }) => !findProgram(program))
  if (failure?.includes('gyp ERR!') && process.platform === 'linux' && lacksCompilers) {
    ensurePrograms(compilers)
    failure = installFromLock()
  }
  if (failure !== undefined) throw new Error(`The packages could not be installed:\n${failure}`)
  writeFileSync(record, lock)
}

const purpose = 'compiling SQLite, whose finished build could not be downloaded'
const compilers = [
  { program: 'python3', package: 'python3', purpose },
  { program: 'make', package: 'make', purpose },
  { program: 'g++', package: 'g++', purpose },
]

/** What npm complained of, when it failed; kept back, since a second try may mend it. */
function installFromLock() {
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const run = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
    maxBuffer: Infinity,
    shell: process.platform === 'win32',
  })
  return run.status === 0 ? undefined : (run.error?.message ?? run.stderr)
}
