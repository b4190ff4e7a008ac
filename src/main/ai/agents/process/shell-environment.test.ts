/*
 * Tests how variables of the login shell are read, merged with the application's own and kept.
 * Reading runs real scripts that pose as login shells, merging works on plain objects, and keeping
 * uses a fake reader and a clock moved by hand.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { atEnd } from '../../../../../tests/support/at-end'
import { readLoginShell, type Surroundings, type Variables } from './login-shell'
import { mergeVariables, ShellEnvironment } from './shell-environment'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-shells-'))
atEnd(() => rmSync(folder, { recursive: true }))
afterEach(() => vi.useRealTimers())

/** A login shell whose profile holds these lines. */
function shellWith(name: string, profile: string): string {
  const path = join(folder, name)
  // Called as `-ilc command`, so `$2` is the command; the profile's lines run before it, as in a
  // real login shell.
  writeFileSync(path, `#!/bin/sh\n${profile}\nexec /bin/sh -c "$2"\n`, { mode: 0o755 })
  return path
}

const around = (env: NodeJS.ProcessEnv, accountShell: string | null = null): Surroundings => ({
  platform: 'linux',
  env,
  home: '/home/ada',
  accountShell,
})

test('the login shell tells what its profile sets, whatever else it says', async () => {
  const asked = join(folder, 'asked')
  // The space and the semicolon make this value unfit as a shell path, so it is refused before
  // anything starts and the file is never touched.
  const dangerous = `${shellWith('sh', `touch ${asked}`)} -x;`
  // Exits before the command runs, so its key must not turn up in the result.
  const broken = shellWith('broken', 'OPENAI_API_KEY=old; export OPENAI_API_KEY; exit 1')
  // The greeting falls outside the marks, and the empty LANG yields no entry. The sleeping child
  // holds the output open, which must not cost the answer.
  const good = shellWith(
    'good',
    'echo "Welcome back!"; export PATH=/opt/bin:/bin:/usr/bin HTTPS_PROXY="http://proxy:8080" LANG=\nsleep 3 &',
  )
  const found = await readLoginShell(around({ SHELL: dangerous }, good))
  expect(found).toMatchObject({ PATH: '/opt/bin:/bin:/usr/bin', HTTPS_PROXY: 'http://proxy:8080' })
  expect(found).not.toHaveProperty('LANG')
  expect(existsSync(asked)).toBe(false)
  await expect(readLoginShell(around({ SHELL: broken }, good))).resolves.not.toHaveProperty(
    'OPENAI_API_KEY',
  )
  await expect(readLoginShell({ ...around({ SHELL: good }), platform: 'win32' })).resolves.toEqual(
    {},
  )
})

test('what the application knows itself stays, and its PATH grows', () => {
  const env = { PATH: '/usr/bin:/bin:', HTTPS_PROXY: 'http://mine', OPENAI_API_KEY: '' }
  const found = {
    PATH: '/opt/bin:/usr/bin',
    HTTPS_PROXY: 'http://theirs',
    OPENAI_API_KEY: 'key',
    CODEX_HOME: '~/codex',
    CLAUDE_CONFIG_DIR: '~eve/claude',
  }
  // Holds just what changes: the proxy is missing because the application has its own, while its
  // empty key counts as unset. The shell's folders come first in PATH, and `/usr/bin` is not
  // repeated.
  expect(mergeVariables(around(env), found)).toEqual({
    PATH: '/opt/bin:/usr/bin:/bin',
    OPENAI_API_KEY: 'key',
    CODEX_HOME: '/home/ada/codex',
    CLAUDE_CONFIG_DIR: '~eve/claude',
  })
})

test('a shell that failed is asked again after a minute, and one that answered never', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  // Without PATH this counts as a failed answer, though its LANG is kept meanwhile.
  let answer: Variables = { LANG: 'de' }
  const read = vi.fn(async () => answer)
  const environment = new ShellEnvironment(() => around({}), read)
  await Promise.all([environment.ready(), environment.ready()])
  vi.setSystemTime(Date.now() + 30_000)
  await environment.ready()
  expect(read).toHaveBeenCalledOnce()
  expect(environment.variables).toEqual({ LANG: 'de' })

  answer = { PATH: '/bin' }
  // 30 and 31 seconds make 61, just past the minute.
  vi.setSystemTime(Date.now() + 31_000)
  await environment.ready()
  await environment.ready()
  expect(read).toHaveBeenCalledTimes(2)
  expect(environment.variables).toEqual({ PATH: '/bin' })
})
