/*
 * Checks the choice among browsers and the profile path against small scripts and a link in a
 * temporary folder, which are resolved and read but never run.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { preferredBrowser, snapProfileFolder } from './snap-browser'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-browsers-'))
afterAll(() => rmSync(folder, { recursive: true }))

const script = (name: string, text: string) => {
  writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`)
  return join(folder, name)
}
const chrome = script('google-chrome', 'exec /opt/google/chrome/chrome "$@"')
const ubuntu = script('chromium-browser', 'exec /snap/bin/chromium "$@"')
// The link resolves to a file named `snap`, so the snap's name is taken from the link, `chromium`,
// before any script text is searched.
symlinkSync(script('snap', ''), join(folder, 'chromium'))
const snap = join(folder, 'chromium')

test.each([
  [[snap, ubuntu, chrome], { program: chrome }],
  [[ubuntu], { program: ubuntu, snap: 'chromium' }],
  [[snap, ubuntu], { program: snap, snap: 'chromium' }],
  [[], undefined],
])('of %o one that may write anywhere is preferred', (programs, found) => {
  expect(preferredBrowser(programs)).toEqual(found)
})

test('each data folder has a profile of its own, where a snap may write', () => {
  const [one, other] = ['/data/one', '/data/other'].map((data) =>
    snapProfileFolder('chromium', data, '/home/ann'),
  )
  // The `\w+` matches 12 hex digits of the data folder's SHA-256, so the same folder gets the same
  // profile again.
  expect(one).toMatch(/^\/home\/ann\/snap\/chromium\/common\/ketrel-\w+$/)
  expect(other).not.toBe(one)
})
