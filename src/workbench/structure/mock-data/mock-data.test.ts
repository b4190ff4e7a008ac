// Made-up rows have to be taken by the tables of every engine, and leave a transaction as it was found.

import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { withSqlEngine, type SqlEngineName } from '../../../../tests/support/sql-engines'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { defaultGenerator, mockValue, type Generator } from './generators'
import { toSqliteBinding } from '../../../worker/sqlite/cells'
import { buildMockInserts } from './mock-inserts'

afterEach(() => vi.unstubAllGlobals())

const TABLES: Partial<Record<SqlEngineName, Record<string, string>>> = {
  postgres: {
    name: 'character varying(12)',
    country: 'character(2)',
    code: 'character(1)',
    'e"mail': 'text',
    age: 'integer',
    price: 'numeric(10,2)',
    active: 'boolean',
    seen: 'timestamp with time zone',
    born: 'date',
    key: 'uuid',
    doc: 'jsonb',
  },
  mysql: {
    name: 'varchar(12)',
    country: 'char(2)',
    'e`mail': 'text',
    age: 'int',
    size: 'tinyint',
    price: 'decimal(10,2)',
    active: 'tinyint(1)',
    seen: 'timestamp',
    born: 'datetime',
    doc: 'json',
  },
  sqlite: {
    name: 'VARCHAR(12)',
    'e"mail': 'TEXT',
    age: 'INTEGER',
    active: 'BOOLEAN',
    price: 'REAL',
    seen: 'TIMESTAMP',
  },
}

test.each(Object.keys(TABLES) as SqlEngineName[])('%s takes 5,000 rows', async (engine) => {
  const types = Object.entries(TABLES[engine]!)
  const dialect = dialectFor(engine)
  await withSqlEngine(engine, async (run, schema) => {
    const target = dialect.qualify(schema, 'people')
    const definitions = types.map(([name, type]) => `${dialect.quoteIdent(name)} ${type}`)
    await run(`CREATE TABLE ${target} (${definitions.join(', ')})`)
    const columns = types.map(([name, dataType]) => ({
      ...{ name, dataType, generator: 'auto' as Generator, fixedValue: '' },
    }))
    const cell = (column: number, row: number) => mockValue(columns[column]!, row, dialect.engine)
    const names = columns.map(({ name }) => name)
    for (const { sql, params } of buildMockInserts(
      { schema, table: 'people', columns: names, count: 5_000, cell },
      dialect,
    )) {
      await run(sql, engine === 'sqlite' ? params.map(toSqliteBinding) : [...params])
    }
    const [[count, longest] = []] = await run(`SELECT count(*), max(length(name)) FROM ${target}`)
    expect(Number(count)).toBe(5_000)
    expect(Number(longest)).toBeLessThanOrEqual(12)
  })
})

test.each([
  ['postgres', 12, [5_000]],
  ['postgres', 13, [4_615, 385]],
  ['sqlite', 12, [2_666, 2_334]],
])('%s, %i columns: as many rows with each statement as it takes values', (engine, width, rows) => {
  const columns = Array.from({ length: width }, (_, at) => `c${at}`)
  const cell = (column: number) => (column === 0 ? null : column === 1 ? undefined : 1)
  const batches = buildMockInserts(
    { schema: 's', table: 't', columns, count: 5_000, cell },
    dialectFor(engine),
  )
  expect(batches.map((batch) => batch.rows)).toEqual(rows)
  expect(batches[0]!.sql).toContain('VALUES\n(NULL, DEFAULT, $1, $2,')
})

test.each([
  ['email', 'character varying(10)', 'email'],
  ['country', 'text', 'lorem'],
  ['country', 'character varying(20)', 'country'],
  ['code', 'character(3)', 'letters'],
  ['note', 'character varying(20)[]', 'lorem'],
  ['updated_at', 'text', 'timestamp'],
  ['given_name', 'text', 'name-first'],
  ['span', 'interval', 'int'],
])('%s of type %s is filled with %s', (name, dataType, generator) => {
  expect(defaultGenerator({ name, dataType })).toBe(generator)
})

const batches = [1, 2].map((n) => ({ sql: `INSERT ${n}`, params: [], rows: 1 }))

test.each([
  ['none', false, ['begin', 'INSERT 1', 'INSERT 2', 'commit']],
  ['none', true, ['begin', 'INSERT 1', 'INSERT 2', 'rollback']],
  ['active', true, ['INSERT 1', 'INSERT 2']],
])('in a transaction that is %s, refused: %s', async (txnState, isRefused, steps) => {
  const done: string[] = []
  const step = (name: string) => () => {
    done.push(name)
    return name === 'begin' ? 'active' : 'none'
  }
  const { session } = await openSessionStore({
    'query.run': (sql: string) => {
      // What ran before has begun a transaction by now, or has not; the store does not know yet.
      if (sql === 'SELECT 1') return { rows: [], txnState }
      done.push(sql)
      if (isRefused && sql === 'INSERT 2') throw new Error('duplicate key')
      return { rows: [] }
    },
    ...{
      'txn.begin': step('begin'),
      'txn.commit': step('commit'),
      'txn.rollback': step('rollback'),
    },
  })
  await session.getState().connectSaved('a')
  const { insertMockRows } = await import('./insert-mock-rows')
  expect(await insertMockRows(batches, 'Insert 2 mock rows')).toEqual(
    isRefused ? { state: 'failed', message: 'duplicate key' } : { state: 'done' },
  )
  expect(done).toEqual(steps)
})
