// `npm test`: installs what is missing, builds, and runs every check and every test. What the tests start
// and write ends with them, also when they fail or are broken off.
import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { constants, tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { installPackages, root } from './install.mjs'
import { ensurePrograms } from './system-packages.mjs'
import { serverPrograms } from './test-servers.mjs'

try {
  ensurePrograms([
    { program: 'chromium', package: 'chromium', purpose: 'the window tests' },
    { program: 'Xvfb', package: 'xvfb', purpose: 'the window tests, which need a display' },
    { program: 'openbox', package: 'openbox', purpose: 'the window tests, to focus windows' },
    { program: 'xdotool', package: 'xdotool', purpose: 'the window tests, to press real keys' },
    { program: 'pgrep', package: 'procps', purpose: 'the window tests, to end helper processes' },
    ...serverPrograms,
  ])
  installPackages()
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}

const folder = mkdtempSync(join(tmpdir(), 'ketrel-test-'))
chmodSync(folder, 0o755) // the database servers may run under an account of their own
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }))

/** @type {import('node:child_process').ChildProcess | undefined} */
let running
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
  process.once(signal, () => {
    process.exitCode = 128 + constants.signals[signal]
    running?.kill(signal)
  })
}

const steps = /** @type {const} */ ([
  ['Formatting', 'prettier', ['--check', '--log-level', 'warn', '.']],
  ['Types', 'tsc', ['-b']],
  ['Lint', 'eslint', ['.']],
  ['Build', process.execPath, ['scripts/build.mjs']],
  ['Tests', 'vitest', ['run']],
])
for (const [name, program, args] of steps) {
  const startedAt = Date.now()
  console.log(`${name}…`)
  const status = await run(program, args)
  if (process.exitCode) break // by a signal
  if (status !== 0) {
    console.error(`${name} failed.`)
    process.exitCode = status || 1
    break
  }
  console.log(`${name}: done in ${((Date.now() - startedAt) / 1000).toFixed(1)} s`)
}

/**
 * @param {string} program
 * @param {readonly string[]} args
 * @returns {Promise<number | null>}
 */
function run(program, args) {
  const path = [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter)
  running = spawn(program, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PATH: path, TMPDIR: folder },
    shell: process.platform === 'win32',
  })
  return new Promise((resolve, reject) => {
    running?.once('error', reject)
    running?.once('exit', resolve)
  })
}
