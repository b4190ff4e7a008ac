// Where is the ClickHouse that the tests run? In a cache of the user's that outlives the checkout: half a
// gigabyte is too much for `npm install`, which everybody needs.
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

const PACKAGE = 'chdb@3.4.0'
const UNFINISHED = 'unfinished-'
const LONGEST_INSTALL_MS = 3_600_000

/**
 * The path of its library, which is installed where it is missing.
 * @returns {Promise<string>}
 */
export async function installClickhouse() {
  const cache = process.env.KETREL_TEST_CACHE || join(userCache(), 'ketrel-tests')
  const place = join(cache, PACKAGE)
  if (!findLibrary(place)) {
    console.log(`Installing ClickHouse for the tests into ${place}…`)
    mkdirSync(cache, { recursive: true })
    removeLeftovers(cache)
    // Another run may do the same just now, and this one may be broken off.
    const unfinished = mkdtempSync(join(cache, UNFINISHED))
    try {
      await installInto(unfinished)
      if (!findLibrary(place)) {
        rmSync(place, { recursive: true, force: true })
        renameSync(unfinished, place)
      }
    } finally {
      rmSync(unfinished, { recursive: true, force: true })
    }
  }
  const library = findLibrary(place)
  if (!library) {
    throw new Error(
      `The ClickHouse tests cannot run here: ${PACKAGE} has no server for ${process.platform} on ${process.arch}.`,
    )
  }
  return library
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

/** @param {string} place */
function findLibrary(place) {
  const platforms = join(place, 'node_modules', '@chdb')
  if (!existsSync(platforms)) return undefined
  return readdirSync(platforms)
    .map((platform) => join(platforms, platform, 'libchdb.so'))
    .find((library) => existsSync(library))
}

/**
 * @param {string} folder
 * @returns {Promise<void>}
 */
function installInto(folder) {
  const args = ['install', '--prefix', folder, '--no-save', '--no-audit', '--no-fund']
  return new Promise((resolve, reject) => {
    const npm = spawn('npm', [...args, '--ignore-scripts', '--loglevel=error', PACKAGE], {
      cwd: folder,
      stdio: ['ignore', 'ignore', 'pipe'],
      shell: process.platform === 'win32',
    })
    let complaint = ''
    npm.stderr?.on('data', (text) => (complaint += text))
    npm.on('error', reject)
    npm.on('close', (status) => {
      const failure = `ClickHouse, which the tests need, could not be installed into ${folder}:\n`
      if (status === 0) resolve()
      else reject(new Error(failure + complaint))
    })
  })
}
