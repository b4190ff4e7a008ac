// Makes sure that programs which npm cannot bring are on the machine: installs them where the user
// may, and names them where not.
import { execFileSync, spawnSync } from 'node:child_process'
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
 * @param {{ program: string, package: string, purpose: string }[]} needs
 */
export function ensurePrograms(needs) {
  const missing = needs.filter((need) => !findProgram(need.program))
  if (missing.length === 0) return
  const packages = [...new Set(missing.map((need) => need.package))]
  const mayInstall = findProgram('apt-get') && process.getuid?.() === 0
  if (mayInstall) {
    console.log(`Installing ${packages.join(', ')}…`)
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    spawnSync('apt-get', ['update', '-qq'], { env, stdio: 'ignore' })
    const args = ['install', '-y', '-qq', '--no-install-recommends', ...packages]
    execFileSync('apt-get', args, { env, stdio: ['ignore', 'ignore', 'inherit'] })
  }
  const still = missing.filter((need) => !findProgram(need.program))
  if (still.length > 0) {
    const lines = still.map((need) => `  ${need.package}: ${need.purpose}`)
    throw new Error(`These packages are missing; install them and try again:\n${lines.join('\n')}`)
  }
}
