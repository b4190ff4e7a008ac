import { expect, test } from 'vitest'
import { isRefusedLogin } from './login-refused'

test.each([
  [{ code: '28P01', message: 'password authentication failed for user "ann"' }, true],
  [{ code: '28000', message: 'role "ann" does not exist' }, true],
  // The wrong network: the same login works once the VPN is back.
  [{ code: '28000', message: 'no pg_hba.conf entry for host "10.0.0.7", user "ann"' }, false],
  [{ errno: 1045, sqlState: '28000', message: 'Access denied for user' }, true],
  [{ errno: 4151, sqlState: 'HY000', message: 'Access denied, this account is locked' }, true],
  [{ errno: 1040, sqlState: '08004', message: 'Too many connections' }, false],
])('whether %o refuses the login itself: %s', ({ message, ...codes }, isRefused) => {
  expect(isRefusedLogin(Object.assign(new Error(message), codes))).toBe(isRefused)
})
