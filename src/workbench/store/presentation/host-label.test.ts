/*
 * Checks what an audience may read in messages of a server and in statements. The texts that must
 * stay whole matter as much as those that lose something, since times, casts, versions and table
 * names look much like addresses. Each text is also passed with presenting off, and must then come
 * back unchanged.
 */
import { expect, test } from 'vitest'
import { withoutAddresses } from './host-label'
import { withoutTexts } from './statement-label'

// A port goes with its address, but the full stop of a sentence stays. 12:30:45 has neither "::"
// nor eight groups, 1.2.3.4.5 has a group too many for IPv4, and the 12 in shop.sql:12 is too
// short for a port there.
test.each<[text: string, shown: string]>([
  ['connect ECONNREFUSED ::1:5432', 'connect ECONNREFUSED •••'],
  ['connect ECONNREFUSED fe80::1%eth0:15432', 'connect ECONNREFUSED •••'],
  ['id=3 addr=[2001:db8::7]:6379 laddr=127.0.0.1:6379 name=', 'id=3 addr=••• laddr=••• name='],
  ['No answer from 2001:db8:0:0:0:0:0:1.', 'No answer from •••.'],
  ['No answer from 10.0.0.7.', 'No answer from •••.'],
  ['::ffff:10.0.0.7 left', '••• left'],
  [
    'could not translate host name "db7.corp" to address',
    'could not translate host name "•••" to address',
  ],
  ["Can't connect to MySQL server on 'db7' (111)", "Can't connect to MySQL server on '•••' (111)"],
  ["Access denied for user 'ann'@'db7.corp'", "Access denied for user 'ann'@'•••'"],
  ['Not found address of host: db7.corp. (db7.corp:9000)', 'Not found address of host: •••. (•••)'],
  ['getaddrinfo ENOTFOUND db7.corp', 'getaddrinfo ENOTFOUND •••'],
  ['redis-1:7001, redis:6379 do not answer.', '•••, ••• do not answer.'],
  ['cannot be reached (no answer from redis-1:7001).', 'cannot be reached (no answer from •••).'],
  ["HEAD to 'https://me@db7.corp:80/a.csv'", "HEAD to 'https://me@•••/a.csv'"],
  ['could not connect: "host=db7 port=1"', 'could not connect: "host=••• port=1"'],
  ['at 12:30:45 by aa:bb:cc:dd:ee:ff', 'at 12:30:45 by aa:bb:cc:dd:ee:ff'],
  [
    "'1'::text, x::date, room::1, version 1.2.3.4.5",
    "'1'::text, x::date, room::1, version 1.2.3.4.5",
  ],
  ...[
    'relation "shop.orders" does not exist, column host is unknown: no route to host (113)',
    'column "host" of relation "hosts" does not exist at shop.sql:12',
  ].map((harmless): [string, string] => [harmless, harmless]),
])('an audience reads no address in "%s"', (text, shown) => {
  expect(withoutAddresses(true, text)).toBe(shown)
  expect(withoutAddresses(false, text)).toBe(text)
})

// Neither a doubled nor an escaped quote ends a text, and one left open runs to the end. A comment
// goes with its line break, while quoted names and numbers stay.
test('an audience sees no text of a statement, however it is quoted', () => {
  const statement = `COPY "it's" FROM 'a''b' -- don't\n WHERE e = E'c\\'d' AND f = $$g'h$$ AND n = 1 AND i = 'cut`
  expect(withoutTexts(true, statement)).toBe(
    `COPY "it's" FROM '•••' ••• WHERE e = '•••' AND f = '•••' AND n = 1 AND i = '•••'`,
  )
  expect(withoutTexts(false, statement)).toBe(statement)
})
