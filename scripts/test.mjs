// `npm test`: installs what is missing, builds, and runs every check and every test.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { installPackages, root } from './install.mjs'
import { ensurePrograms } from './system-packages.mjs'

installPackages()
ensurePrograms([
  { program: 'chromium', package: 'chromium', purpose: 'the window tests' },
  { program: 'Xvfb', package: 'xvfb', purpose: 'the window tests, which need a display' },
  {
    program: 'openbox',
    package: 'openbox',
    purpose: 'the window tests, to move and focus windows',
  },
  { program: 'xdotool', package: 'xdotool', purpose: 'the window tests, to press real keys' },
])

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
  const path = [join(root, 'node_modules', '.bin'), process.env.PATH].join(
    process.platform === 'win32' ? ';' : ':',
  )
  const run = spawnSync(program, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PATH: path },
    shell: process.platform === 'win32',
  })
  if (run.status !== 0) {
    console.error(`${name} failed.`)
    process.exit(run.status ?? 1)
  }
  console.log(`${name}: done in ${((Date.now() - startedAt) / 1000).toFixed(1)} s`)
}
