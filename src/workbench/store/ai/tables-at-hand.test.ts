// Where every customer has a schema of his own, a model must not read of other customers.
import { expect, test } from 'vitest'
import type { Session } from '../session/session'
import { tablesAtHand } from './tables-at-hand'

/**
 * Every tenant has invoices and orders, while plans and extras exist in one schema each. That
 * tells apart names the chosen schema has too from names found only elsewhere.
 */
const tenants = ['public', 'tenant_1', 'tenant_2', 'tenant_3']
const table = (schema: string, name: string) => ({ schema, name })
const tables = [
  table('public', 'plans'),
  ...tenants.slice(1).flatMap((name) => [table(name, 'invoices'), table(name, 'orders')]),
  table('tenant_3', 'extras'),
]
/**
 * Belongs to tenant_3 while tenant_2 is chosen, so it would be left out as a repeated name if it
 * were not open.
 */
const open = { id: 'a', kind: 'table', tableSchema: 'tenant_3', tableName: 'orders' }

// The chosen schema, tenant_2, already has invoices and orders, so those of other tenants drop
// out, while plans and extras stay. Naming tenant_1 brings back both of its tables, also orders,
// which the question doesn't mention. Behind the open table and the chosen schema, the others keep
// the order of the schema.
test.each<[string, string, object, string[]]>([
  [
    'the chosen schema, and names that only others have',
    'Which invoices are unpaid?',
    {},
    ['tenant_2.invoices', 'tenant_2.orders', 'public.plans', 'tenant_3.extras'],
  ],
  [
    'a schema that the question names',
    'Compare with tenant_1.invoices',
    {},
    [
      ...['tenant_2.invoices', 'tenant_2.orders', 'public.plans'],
      ...['tenant_1.invoices', 'tenant_1.orders', 'tenant_3.extras'],
    ],
  ],
  [
    'the open table, before all others',
    'How many are open?',
    { tabs: [open], activeTabId: 'a' },
    ['tenant_3.orders', 'tenant_2.invoices', 'tenant_2.orders', 'public.plans', 'tenant_3.extras'],
  ],
])('a question is about %s', (_, question, more, expected) => {
  const session = {
    schema: { schemas: tenants.map((name) => ({ name })), tables },
    currentSchema: 'tenant_2',
    activeConfig: { engine: 'postgres' },
    tabs: [],
    activeTabId: null,
    ...more,
  } as unknown as Session
  const found = tablesAtHand(session, [question]).map(({ schema, name }) => `${schema}.${name}`)
  expect(found).toEqual(expected)
})

test('one of many schemas with the same tables tells what all are like', () => {
  // Thirty tables called invoices are more than the ten that may stand side by side, so they
  // shrink to one.
  const names = ['public', ...Array.from({ length: 30 }, (_, at) => `tenant_${at + 1}`)]
  const session = {
    schema: {
      schemas: names.map((name) => ({ name })),
      tables: [table('public', 'plans'), ...names.slice(1).map((name) => table(name, 'invoices'))],
    },
    currentSchema: 'public',
    activeConfig: { engine: 'postgres' },
    tabs: [],
    activeTabId: null,
  } as unknown as Session
  const schemasFor = (question: string) =>
    tablesAtHand(session, [question]).map(({ schema }) => schema)
  // With no tenant named, the first in schema order stands for all. A named one takes its place,
  // and tenant_1 is then gone. The table of public comes first both times, as that schema is the
  // chosen one.
  expect(schemasFor('Which invoices are unpaid?')).toEqual(['public', 'tenant_1'])
  expect(schemasFor('Which invoices of tenant_7 are unpaid?')).toEqual(['public', 'tenant_7'])
})
