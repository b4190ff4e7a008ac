// Where is a program that only the tests need, and that npm has? In a cache of the user's that outlives the
// checkout: it is too large for `npm install`, which everybody needs.
import { spawn } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

const UNFINISHED = 'unfinished-'
const LONGEST_INSTALL_MS = 3_600_000

/**
 * What `find` sees in the folder of the package, which is installed where it is missing.
 * @param {string} name with its version
 * @param {(folder: string) => string | undefined} find
 * @param {{ title: string, runsScripts?: boolean }} options
 * @returns {Promise<string>}
 */
export async function cachedPackage(name, find, { title, runsScripts = false }) {
  const cache = process.env.KETREL_TEST_CACHE || join(userCache(), 'ketrel-tests')
  const place = join(cache, name.replaceAll('/', '-'))
  if (!find(place)) {
    console.log(`Installing ${title} for the tests into ${place}…`)
    mkdirSync(cache, { recursive: true })
    removeLeftovers(cache)
    // Another run may do the same just now, and this one may be broken off.
    const unfinished = mkdtempSync(join(cache, UNFINISHED))
    try {
      await installInto(unfinished, name, title, runsScripts)
      if (!find(place)) {
        rmSync(place, { recursive: true, force: true })
        renameSync(unfinished, place)
      }
    } finally {
      rmSync(unfinished, { recursive: true, force: true })
    }
  }
  const found = find(place)
  if (!found) {
    throw new Error(
      `The ${title} tests cannot run here: ${name} has no server for ${process.platform} on ${process.arch}.`,
    )
  }
  return found
}

function userCache() {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Caches')
  return process.env.XDG_CACHE_HOME || join(homedir(), '.cache')
}

/** @param {string} cache */
function removeLeftovers(cache) {
  for (const name of readdirSync(cache).filter((name) => name.startsWith(UNFINISHED))) {
    const path = join(cache, name)
    const begunAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (Date.now() - begunAt > LONGEST_INSTALL_MS) rmSync(path, { recursive: true, force: true })
  }
}

/**
 * @param {string} folder
 * @param {string} name
 * @param {string} title
 * @param {boolean} runsScripts
 * @returns {Promise<void>}
 */
function installInto(folder, name, title, runsScripts) {
  const args = ['install', '--prefix', folder, '--no-save', '--no-audit', '--no-fund']
  if (!runsScripts) args.push('--ignore-scripts')
  return new Promise((resolve, reject) => {
    const npm = spawn('npm', [...args, '--loglevel=error', name], {
      cwd: folder,
      stdio: ['ignore', 'ignore', 'pipe'],
      shell: process.platform === 'win32',
    })
    let complaint = ''
    npm.stderr?.on('data', (text) => (complaint += text))
    npm.on('error', reject)
    npm.on('close', (status) => {
      const failure = `${title}, which the tests need, could not be installed into ${folder}:\n`
      if (status === 0) resolve()
      else reject(new Error(failure + complaint))
    })
  })
}
