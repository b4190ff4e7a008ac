// Does an export of a whole table bring all its rows back, on every engine?

import { expect, test } from 'vitest'
import { withSqlEngine, type SqlEngineName } from '../../../../tests/support/sql-engines'
import { createPostgresDatabase } from '../../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../../tests/support/worker'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { DEFAULT_CSV_OPTIONS } from '../../../shared/exports/csv-text'
import type { QueryResult } from '../../../shared/results/query-result'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { formatRows } from '../../grid/copy-formats'
import { insertRules } from '../../store/tables/set-by-server'
import { queryFullExport, tableFullExport } from './full-export'
import { formatResult } from './result-text'

test.each<SqlEngineName>(['postgres', 'mysql', 'sqlite', 'duckdb'])('%s', async (engine) => {
  await withSqlEngine(engine, async (run, schema) => {
    const dialect = dialectFor(engine)
    const table = 'Order "lines"'
    const name = dialect.qualify(schema, table)
    const columns = ['group', 'it\'s "it"', 'secret'].map(dialect.quoteIdent)
    await run(`CREATE TABLE ${name} (${columns.map((column) => `${column} VARCHAR(20)`).join()})`)
    const rows = Array.from({ length: 120 }, (_, index) => [
      `g${index % 3}`,
      `\\ '${String(index).padStart(3, '0')}'`,
    ])
    const values = rows.map((row) => `(${row.map(dialect.quoteText).join()}, 'x')`)
    await run(`INSERT INTO ${name} VALUES ${values.join()}`)

    const { sql, params, label, targetTable } = tableFullExport({
      dialect,
      schema,
      table,
      allColumns: ['group', 'it\'s "it"', 'secret'],
      hiddenColumns: new Set(['secret']),
      sort: [{ column: 'it\'s "it"', direction: 'desc' }],
      filters: [{ id: 'f', column: 'group', op: '=', value: 'g1' }],
    })
    const wanted = rows.filter(([group]) => group === 'g1').reverse()
    const read = await run(sql, params)
    expect({ label, read }).toEqual({ label: 'All matching', read: wanted })

    const exported = {
      ...result,
      columns: ['group', 'it\'s "it"'].map((name) => ({ ...text, name })),
      rows: read,
    }
    const options = { targetTable, dialect, csv: DEFAULT_CSV_OPTIONS }
    const inserts = formatResult(exported, 'sql', options).trim().split('\n')
    await run(`DELETE FROM ${name}`)
    for (const insert of inserts) await run(insert)
    expect(await run(sql, params)).toEqual(wanted)
  })
})

test('INSERT statements bring back rows that the server numbers and computes', async () => {
  const worker = await startWorker()
  try {
    const config = postgresConfig('postgres18', await createPostgresDatabase('postgres18'))
    await worker.ask('connect', { config })
    await worker.query(
      `CREATE TABLE t (id int GENERATED ALWAYS AS IDENTITY, twice int GENERATED ALWAYS AS (n * 2) STORED,
         n int)`,
    )
    await worker.query('INSERT INTO t (n) VALUES (5), (6)')
    const { info } = await worker.ask('introspect', {})
    const rules = insertRules(info as SchemaInfo, 'public', 't')
    const { columns, rows } = await worker.query('SELECT * FROM t')
    const options = { dialect: dialectFor('postgres'), csv: DEFAULT_CSV_OPTIONS }
    const whole = { ...result, columns, rows }
    const copies = [
      formatResult(whole, 'sql', { ...options, targetTable: 't', insertRules: rules }),
      formatRows('sql', columns, rows, [0, 1, 2], { name: 't', rules }),
    ]
    for (const copy of copies) {
      await worker.query('TRUNCATE t')
      for (const insert of copy.trim().split('\n')) await worker.query(insert)
      expect((await worker.query('SELECT * FROM t')).rows).toEqual(rows)
    }
  } finally {
    await worker.stop()
  }
})

const text = { name: 'a', dataTypeID: 0, dataTypeName: 'text' }
const result: QueryResult = { columns: [text], rows: [], rowCount: 0, durationMs: 0 }

test.each<[string, Partial<QueryResult>, string | undefined]>([
  ['one read', { sql: ' SELECT 1; ' }, 'SELECT 1;'],
  ['with variables', { sql: 'SELECT :a', boundSql: `SELECT '5'` }, `SELECT '5'`],
  ['all rows are loaded', { sql: 'SELECT 1', truncated: false }, undefined],
  ['a script', { sql: 'SELECT 1; SELECT 2' }, undefined],
  ['a write', { sql: 'DELETE FROM t RETURNING *' }, undefined],
  ['takes numbers', { sql: "SELECT nextval('ids') FROM t" }, undefined],
])('a query is read again when that is possible and safe: %s', (_, given, sql) => {
  expect(queryFullExport({ ...result, truncated: true, ...given }, 'postgres')?.sql).toBe(sql)
})
