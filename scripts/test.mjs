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
    { program: 'gnome-keyring-daemon', package: 'gnome-keyring', purpose: 'the keyring test' },
    { program: 'dbus-daemon', package: 'dbus', purpose: 'the keyring test' },
    ...serverPrograms,
  ])
  await installPackages()
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}

const folder = mkdtempSync(join(tmpdir(), 'ketrel-test-'))
chmodSync(folder, 0o1777) // like /tmp: the servers may run under an account of their own
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }))

/** @type {Set<import('node:child_process').ChildProcess>} */
const running = new Set()
for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
  process.once(signal, () => {
    process.exitCode = 128 + constants.signals[signal]
    for (const child of running) child.kill(signal)
  })
}

await Promise.all([
  run('Formatting', 'prettier', '--check', '--log-level', 'warn', '.'),
  run('Types', 'tsc', '-b'),
  run('Lint', 'eslint', '.'),
  run('Build', process.execPath, 'scripts/build.mjs'),
])
// A failure ends the run, so that it stands in the last lines, which may be all that is kept of a log.
if (!process.exitCode) await run('Unit tests', 'vitest', 'run', '--project', 'unit')
if (!process.exitCode) await run('Window tests', 'vitest', 'run', '--project', 'window')

/**
 * @param {string} name
 * @param {string} program
 * @param {string[]} args
 */
async function run(name, program, ...args) {
  const startedAt = Date.now()
  const path = [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter)
  const child = spawn(program, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PATH: path, TMPDIR: folder },
    shell: process.platform === 'win32',
  })
  running.add(child)
  const status = await new Promise((resolve, reject) => {
    child.once('error', reject).once('exit', resolve)
  })
  running.delete(child)
  const seconds = ((Date.now() - startedAt) / 1000).toFixed(1)
  console.log(`${name}: ${status === 0 ? 'passed' : 'FAILED'} after ${seconds} s`)
  if (status !== 0) process.exitCode ||= 1
}
