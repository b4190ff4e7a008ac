import { expect, test } from 'vitest'
import { schemaOfSql, schemaOfTable } from './schema-of-sql'

type Session = Parameters<typeof schemaOfSql>[0]

const schema = {
  schemas: [{ name: 'app' }, { name: 'public' }],
  tables: [
    { schema: 'public', name: 'customer' },
    { schema: 'app', name: 'customer' },
    { schema: 'public', name: 'city' },
  ],
}
const session = {
  activeConfig: { engine: 'postgres', database: 'shop' },
  connectionGen: 2,
  schema,
  searchPath: { connectionGen: 2, schemas: ['app', 'public'], setting: 'app, public' },
  usedDatabase: null,
}

test.each([
  ['the first schema of the path', {}, 'app', 'app', 'public'],
  [
    'none, behind a dump',
    { searchPath: { connectionGen: 2, schemas: [], setting: '""' } },
    '',
    'public',
    'public',
  ],
  ['not that of the session before', { connectionGen: 3 }, 'public', 'public', 'public'],
])('SQL runs in %s', (_, change, place, ofCustomer, ofCity) => {
  const now = { ...session, ...change } as unknown as Session
  expect(schemaOfSql(now)).toBe(place)
  expect(schemaOfTable(now, { table: 'customer' })).toBe(ofCustomer)
  expect(schemaOfTable(now, { table: 'city' })).toBe(ofCity)
  expect(schemaOfTable(now, { schema: 'sales', table: 'city' })).toBe('sales')
})
