import { expect, test } from 'vitest'
import { findConnections } from './find-connections'

test('the connection of that name comes before all that only contain it', () => {
  const connections = [
    { name: 'Reports', host: 'db.shop.example' },
    { name: 'Old shop', host: 'a' },
    { name: 'Shop staging', host: 'b' },
    { name: 'Shop', host: 'c' },
    { name: 'Mail', host: 'd' },
  ]
  const found = findConnections(connections, ' shop ').map(({ name }) => name)
  expect(found).toEqual(['Shop', 'Shop staging', 'Old shop', 'Reports'])
  expect(findConnections(connections, ' ')).toEqual(connections)
})
