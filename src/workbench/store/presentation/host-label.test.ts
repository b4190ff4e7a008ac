import { expect, test } from 'vitest'
import { withoutAddresses } from './host-label'

test.each([
  ['connect ECONNREFUSED ::1:5432', 'connect ECONNREFUSED •••'],
  ['connect ECONNREFUSED fe80::1%eth0:15432', 'connect ECONNREFUSED •••'],
  ['id=3 addr=[2001:db8::7]:6379 laddr=127.0.0.1:6379 name=', 'id=3 addr=••• laddr=••• name='],
  ['No answer from 2001:db8:0:0:0:0:0:1.', 'No answer from •••.'],
  ['No answer from 10.0.0.7.', 'No answer from •••.'],
  ['::ffff:10.0.0.7 left', '••• left'],
  ['at 12:30:45 by aa:bb:cc:dd:ee:ff', 'at 12:30:45 by aa:bb:cc:dd:ee:ff'],
  [
    "'1'::text, x::date, room::1, version 1.2.3.4.5",
    "'1'::text, x::date, room::1, version 1.2.3.4.5",
  ],
])('an audience reads no address in "%s"', (text, shown) => {
  expect(withoutAddresses(true, text)).toBe(shown)
  expect(withoutAddresses(false, text)).toBe(text)
})
