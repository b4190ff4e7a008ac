import { execFileSync, spawnSync } from 'node:child_process'
import {
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { installedLauncher, installLauncher, launcherScript } from './launcher'

const resourcesFolder = fileURLToPath(new URL('../../../resources', import.meta.url))
const script = launcherScript({ platform: 'linux', resourcesFolder })
const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-launcher-'))
  atEnd(() => rmSync(folder, { recursive: true }))
  return folder
}

/** Writes down how it was started, under a name that a shell could take for more than a name. */
const folder = newFolder()
const program = join(folder, 'Ketrel "$HOME" `x`.AppImage')
const noted = join(folder, 'arguments')
writeFileSync(
  program,
  `#!/bin/sh\nprintf '%s\\n' "$@" > '${noted}.new' && mv '${noted}.new' '${noted}'\n`,
  {
    mode: 0o755,
  },
)

test.each([
  [['open', 'postgres://a b/$x'], ['--ketrel-open=postgres://a b/$x']],
  [
    ['import', '--table', 't', 'my file.csv', '--into=mysql://db'],
    ['--ketrel-import=my file.csv', '--ketrel-into=mysql://db', '--ketrel-table=t'],
  ],
  [['mcp'], ['--ketrel-mcp-bridge']],
  [['ketrel://connect?url=x&name=y'], ['ketrel://connect?url=x&name=y']],
  [
    ['/data/a b.csv', 'file:///data/b.sql'],
    ['/data/a b.csv', 'file:///data/b.sql'],
  ],
])('an installed launcher hands on %o', async (words, args) => {
  const launcher = installLauncher(script, newFolder(), program)
  rmSync(noted, { force: true })
  execFileSync('sh', [launcher, ...words])
  await vi.waitFor(() => expect(readFileSync(noted, 'utf8').trimEnd().split('\n')).toEqual(args))
})

test.each([[['open']], [['import', 'a.csv', '--into']], [['import', 'a.csv']], [['opne', 'x']]])(
  '%o starts nothing and tells how it is used',
  (words) => {
    const env = { ...process.env, KETREL_APP: '/bin/false' }
    const { status, stderr } = spawnSync('sh', [script, ...words], { env, encoding: 'utf8' })
    expect(status).toBe(2)
    expect(stderr).toContain('Usage:')
  },
)

test.each([{ KETREL_APP: '/gone/Ketrel.AppImage' }, { KETREL_APP: '', KETREL_NODE: '/gone/node' }])(
  'a script hears that nothing was started: %o',
  (gone) => {
    const env = { ...process.env, ...gone }
    const { status, stderr } = spawnSync('sh', [script, 'open', 'x'], { env, encoding: 'utf8' })
    expect([status, stderr]).toEqual([127, expect.stringContaining('was not found')])
  },
)

test('only our own launcher is replaced, and only by a good one', () => {
  const bin = newFolder()
  const path = join(bin, 'ketrel')
  writeFileSync(path, 'something else')
  expect(installedLauncher([bin])).toBeUndefined()
  expect(() => installLauncher(script, bin)).toThrow(
    'already exists and is not the Ketrel launcher',
  )
  expect(readFileSync(path, 'utf8')).toBe('something else')

  rmSync(path)
  symlinkSync('/gone/bin/ketrel', path) // of a version that was removed
  expect(installedLauncher([bin])).toBeUndefined()
  expect(installLauncher(script, bin)).toBe(path)
  expect(readlinkSync(path)).toBe(script)
  expect(installedLauncher([bin])).toBe(path)

  const damaged = join(newFolder(), 'ketrel')
  writeFileSync(damaged, '')
  expect(() => installLauncher(damaged, bin, program)).toThrow('The launcher script is unexpected')
  expect(installedLauncher([bin])).toBe(path)
})
