import { expect, test } from 'vitest'
import type { Session } from '../session/session'
import { editRefusal } from './edit-refusal'

const tables = [
  { schema: 'shop', name: 'log', kind: 'table' },
  { schema: 'shop', name: 'totals', kind: 'view' },
]
const session = { schema: { tables }, columnSchemas: new Set(['shop']) } as unknown as Session
const on = (activeConfig: object) => ({ ...session, activeConfig }) as Session
const table = (tableName: string, tableSchema = 'shop') =>
  ({ kind: 'table', tableSchema, tableName }) as const

test.each([
  ['ALTER TABLE', on({ engine: 'clickhouse' }), table('log')],
  ['a view', on({ engine: 'clickhouse' }), table('totals')],
  ['for this engine', on({ engine: 'duckdb' }), table('totals')],
  ['Data files', on({ engine: 'duckdb', duckdb: { files: ['log.csv'] } }), table('totals')],
  ['Data files', on({ engine: 'duckdb', database: '/shop.duckdb' }), table('log')],
  ['Read-only connection', on({ engine: 'mysql', readOnly: true }), table('log')],
  ['still being read', on({ engine: 'postgres' }), table('log', 'elsewhere')],
  ['a view', on({ engine: 'postgres' }), table('totals')],
  ['no primary key', on({ engine: 'postgres' }), table('log')],
  ['rows of a query', on({ engine: 'clickhouse' }), { kind: 'sql' as const }],
])('what cannot be edited is explained: %s', (words, session, tab) => {
  expect(editRefusal(session, tab)).toContain(words)
})
