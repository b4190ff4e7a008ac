// Makes sure that programs which npm cannot bring are on the machine: installs them where the user
// may, and names them where not.
import { spawnSync } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const SERVER_FOLDERS = ['/usr/sbin', '/usr/local/sbin', '/sbin']

/**
 * The full path of a program, looked for on the search path and where Debian keeps its servers.
 * @param {string} name
 * @returns {string | undefined}
 */
export function findProgram(name) {
  const folders = [...(process.env.PATH ?? '').split(delimiter), ...SERVER_FOLDERS]
  for (const folder of folders) {
    const path = join(folder, name)
    try {
      accessSync(path, constants.X_OK)
      return path
    } catch {
      // not here
    }
  }
  return undefined
}

/**
 * A program that has to be on the machine. `find` looks for one that is not on the search path.
 * @typedef {{ program: string, package: string, purpose: string, find?: () => string | undefined }} Need
 */

/** @param {Need[]} needs */
export function ensurePrograms(needs) {
  const isMissing = (/** @type {Need} */ need) => !(need.find ?? findProgram)(need.program)
  const missing = needs.filter(isMissing)
  if (missing.length === 0) return
  if (findProgram('apt-get') && process.getuid?.() === 0) {
    const packages = [...new Set(missing.map((need) => need.package))]
    console.log(`Installing ${packages.join(', ')}…`)
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    const args = ['install', '-y', '-qq', '--no-install-recommends', ...packages]
    spawnSync('apt-get', ['update', '-qq'], { env, stdio: 'ignore' })
    spawnSync('apt-get', args, { env, stdio: ['ignore', 'ignore', 'inherit'] })
  }
  const still = missing.filter(isMissing)
  if (still.length > 0) {
    const lines = still.map((need) => `  ${need.package}: ${need.purpose}`)
    throw new Error(`These packages are missing; install them and try again:\n${lines.join('\n')}`)
  }
}
