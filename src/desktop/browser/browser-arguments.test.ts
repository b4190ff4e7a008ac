/*
 * Checks which browser arguments depend on the platform and on running as root, and that the
 * debugging pipe is asked for in each of these cases.
 */
import { expect, test } from 'vitest'
import { browserArguments } from './browser-arguments'

const setup = {
  program: 'chromium',
  profileFolder: '/profile',
  firstPage: 'data:,',
  bounds: { width: 1440, height: 900 },
  isDark: false,
}

// Without these it starts itself anew, and the pipe to us is lost.
const staysOurs = ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch']

test.each([
  ['win32', false, staysOurs],
  ['linux', false, []],
  ['linux', true, ['--no-sandbox']],
  ['darwin', false, []],
] as const)('on %s, as root: %s', (platform, isRoot, expected) => {
  const args = browserArguments(setup, platform, { isRoot })
  expect(args).toContain('--remote-debugging-pipe')
  const special = [...staysOurs, '--no-sandbox']
  // Leaves only the special arguments, so one that belongs to another case fails the test just as
  // a missing one does.
  expect(args.filter((arg) => special.includes(arg))).toEqual(expected)
})
