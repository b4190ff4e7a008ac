import { expect, test } from 'vitest'
import { connectionLabel } from './connection-label'

test.each([
  ['shop on db1', 'db1', 'shop on •••'],
  ['shop on db1 (copy)', 'db1', 'shop on ••• (copy)'],
  ['sales on tour on localhost', 'db.example.com', 'sales on tour on •••'], // has moved since it was named
  ['Redis on a:7000, b:7001', 'a:7000, b:7001', 'Redis on •••'],
  ['shop on db.example.com', undefined, 'shop on •••'], // as the audit log recorded it
  ['Orders on staging', 'db.example.com', 'Orders on staging'],
  ['Shop', 'Shop', 'Shop'],
  ['localhost', 'localhost', '•••'], // as a connection URL names it
])('an audience does not learn from "%s" where the server is', (name, host, shown) => {
  const connection = { name, ...(host !== undefined && { host }) }
  expect(connectionLabel(true, connection)).toBe(shown)
  expect(connectionLabel(false, connection)).toBe(name)
})
