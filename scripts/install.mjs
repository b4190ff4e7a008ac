// Brings node_modules in line with package-lock.json and this Node.js, and only when it is not already.
import { spawn } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { constants } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { ensurePrograms, findProgram } from './system-packages.mjs'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

export async function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8')
  // Compiled packages only fit the generation of Node.js that they were installed for.
  const wanted = `${lock}modules of Node.js: ${process.versions.modules}\n`
  const record = join(root, 'node_modules', '.installed-lock')
  if (!existsSync(record) || readFileSync(record, 'utf8') !== wanted) {
    console.log('Installing packages, which may take a few minutes…')
    let failure = await installFromLock()
    const lacksCompilers = compilers.some(({ program }) => !findProgram(program))
    if (failure?.includes('gyp ERR!') && process.platform === 'linux' && lacksCompilers) {
      ensurePrograms(compilers)
      failure = await installFromLock()
    }
    // Elsewhere nobody has compilers at hand, and a newer Node.js finds its finished build.
    if (failure?.includes('gyp ERR!') && process.platform !== 'linux') {
      throw new Error(
        'The finished build of SQLite could not be downloaded. Install Node.js 22 or later, or, behind a proxy, ' +
          'allow downloads from GitHub. Then run the same command again.',
      )
    }
    if (failure !== undefined) throw new Error(`The packages could not be installed:\n${failure}`)
    writeFileSync(record, wanted)
  }
  if (!existsSync(join(root, 'node_modules/better-sqlite3/build/Release/better_sqlite3.node'))) {
    throw new Error(
      'The compiled part of SQLite is missing, because npm is set to run no install scripts ' +
        '(ignore-scripts).\nRun "npm rebuild better-sqlite3 --ignore-scripts=false", then try again.',
    )
  }
}

const purpose =
  Number.parseInt(process.versions.node) < 22
    ? 'compiling SQLite, which Node.js 22 or later spares you'
    : 'compiling SQLite, whose finished build could not be downloaded'
const compilers = [
  { program: 'python3', package: 'python3', purpose },
  { program: 'make', package: 'make', purpose },
  { program: 'g++', package: 'g++', purpose },
]

/**
 * Resolves to npm's error output if it failed. It is not shown yet, since a second attempt may succeed.
 * @returns {Promise<string | undefined>}
 */
async function installFromLock() {
  const onWindows = process.platform === 'win32'
  const npm = spawn(
    onWindows ? 'npm.cmd' : 'npm',
    ['ci', '--no-audit', '--no-fund', '--loglevel=error'],
    {
      cwd: root,
      stdio: ['ignore', 'ignore', 'pipe'],
      shell: onWindows,
      detached: !onWindows, // a group of its own, which can be ended with all that it started
    },
  )
  let complaint = ''
  npm.stderr.setEncoding('utf8').on('data', (text) => (complaint += text))
  /** @type {NodeJS.Signals | undefined} */
  let brokenOffBy
  /** @param {NodeJS.Signals} signal */
  const breakOff = (signal) => {
    brokenOffBy = signal
    // Asked politely, npm would wait for its compilers. The next installation removes what is left half-done.
    if (onWindows || !npm.pid) npm.kill()
    else process.kill(-npm.pid, 'SIGKILL')
  }
  const signals = /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])
  for (const signal of signals) process.on(signal, breakOff)
  try {
    const status = await new Promise((resolve, reject) => {
      npm.once('error', reject).once('close', resolve)
    })
    // This waits until npm has ended, which would otherwise disturb the next installation.
    if (brokenOffBy) process.exit(128 + constants.signals[brokenOffBy])
    return status === 0 ? undefined : complaint
  } catch (error) {
    return error instanceof Error ? error.message : String(error)
  } finally {
    for (const signal of signals) process.off(signal, breakOff)
  }
}
