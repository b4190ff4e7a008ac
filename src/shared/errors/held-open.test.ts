/*
 * Runs whenReleased with a fake rename that fails a set number of times, to see when it tries
 * again, gives up or passes the error on.
 */
import { expect, test } from 'vitest'
import { whenReleased } from './held-open'

const refusal = (code: string) => Object.assign(new Error(`${code}: rename`), { code })

// The platform is an argument, so the Windows rows run on any system. With Infinity the rename
// never succeeds, and that row really waits out RELEASED_WITHIN_MS.
test.each([
  ['win32', 'EPERM', 3, 'renamed'], // a scanner lets go of it
  ['win32', 'EBUSY', Infinity, 'another program has the file open'],
  ['win32', 'ENOSPC', 1, 'ENOSPC'],
  ['linux', 'EACCES', 1, 'EACCES'], // nobody else can hold a file there
])('on %s, %s for %d times ends as %s', async (platform, code, times, outcome) => {
  let tries = 0
  const rename = async () => {
    // Where times is 1, a second try would succeed, so a retry that must not happen would show up
    // as 'renamed'.
    if (++tries <= times) throw refusal(code)
  }
  const end = await whenReleased(rename, platform).then(
    () => 'renamed',
    (error: Error) => error.message,
  )
  expect(end).toContain(outcome)
})
