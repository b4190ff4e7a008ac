/*
 * Checks how saved connections are grouped and how the line describing one reads, with and without
 * masking. Both tests build their input with ConnectionConfig.parse, so the schema's defaults take
 * part in the results.
 */
import { expect, test } from 'vitest'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import { metaLine } from './meta-line'
import { groupConnections } from './connection-groups'

const least = { id: '1', name: 'x', host: 'db1', port: 5432, password: '' }

test('groups are one despite case and blanks, and stand in the order of the language', () => {
  // The position in the list becomes the id, so the expected ids show both membership and order.
  // Positions 2 and 6, undefined and a blank, count as no group.
  const list = ['beta', ' Prod', undefined, 'prod', 'Alpha', 'PROD ', ' '].map((group, index) =>
    ConnectionConfig.parse({ ...least, id: String(index), group }),
  )
  const shown = groupConnections(list).map(({ group, items }) => [
    group,
    ...items.map(({ id }) => id),
  ])
  expect(shown).toEqual([
    [null, '2', '6'],
    ['Alpha', '4'],
    ['beta', '0'],
    ['Prod', '1', '3', '5'],
  ])
})

test.each([
  [
    { engine: 'postgres', database: 'shop', user: 'app' },
    'db1:5432 · shop · app',
    '••• · shop · app',
  ],
  [{ engine: 'redis' }, 'db1:5432 · db 0', '••• · db 0'],
  [{ engine: 'sqlite', database: '/me/shop.db' }, '/me/shop.db', 'database file'],
])('%o reads "%s", and "%s" before an audience', (given, plain, masked) => {
  // The given fields go over the least ones, so a case names only what matters to it.
  const connection = ConnectionConfig.parse({ ...least, ...given })
  expect([metaLine(connection), metaLine(connection, true)]).toEqual([plain, masked])
})
