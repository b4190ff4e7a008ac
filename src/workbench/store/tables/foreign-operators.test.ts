// Filters, edits and searches name what they compare with, so that no operator of somebody else's runs.

import pg from 'pg'
import { expect, test } from 'vitest'
import { createTwins, usedTwins } from '../../../../tests/support/function-twins'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../../tests/support/worker'
import { POSTGRES_DIALECT as dialect } from '../../../shared/engines/sql-dialect'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { buildIncomingCountSql } from '../../grid/foreign-keys/foreign-key-sql'
import { buildHitsSearch, buildTableSearch, SEARCH_OPS } from '../../structure/db-search/search-sql'
import { buildEditBatch } from '../edits/build-edit-batch'
import type { TableFilter } from '../session/workbench-tab'
import { filterExceptions } from './filter-exceptions'
import { operatorSchemas, tableColumns } from './table-key'
import {
  buildCountSql,
  buildDataSql,
  buildDistinctValuesSql,
  type BuiltSql,
} from './table-page-sql'

// Each column with the value of the first row; the second row has another one.
const columns = {
  id: ['int PRIMARY KEY', '1', '2'],
  name: ['varchar(20)', `O'Brien, "B" \\`, 'x'],
  word: ['text', 'a', 'b'],
  mood: ['mood', 'sad', 'glad'],
  tags: ['text[]', '{a,b}', '{c}'],
  code: ['short', 'k', 'l'],
  span: ['int4range', '[1,3)', '[4,5)'],
  mail: ['citext', 'Ann@X', 'bob@x'],
  nick: ['handle', 'Annie', 'Bobby'],
  more: ['hstore', '"a"=>"1"', '"a"=>"2"'],
  doc: ['json', '{"a": 1}', '{"a": 2}'],
  body: ['jsonb', '{"a": 1}', '{"a": 2}'],
  spot: ['point', '(1,2)', '(3,4)'],
  ratio: ['float8', '0.1', '0.2'],
  page: ['xml', '<a/>', '<b/>'],
  none: ['text', null, 'there'],
} as const
const names = Object.keys(columns) as (keyof typeof columns)[]

const SETUP = `
  CREATE EXTENSION citext; CREATE EXTENSION hstore;
  CREATE TYPE mood AS ENUM ('sad', 'glad');
  CREATE DOMAIN short AS varchar(5); CREATE DOMAIN handle_base AS citext; CREATE DOMAIN handle AS handle_base;
  CREATE TABLE t (${names.map((name) => `${name} ${columns[name][0]}`).join(', ')})`

test.each(['postgres15', 'postgres18'] as const)(
  'on %s',
  async (server) => {
    const database = await createPostgresDatabase(server)
    await runOnPostgres(server, database, SETUP)
    for (const row of [1, 2] as const) {
      const places = names.map((_, index) => `$${index + 1}`).join()
      const values = names.map((name) => columns[name][row])
      await runOnPostgres(server, database, `INSERT INTO t VALUES (${places})`, values)
    }
    await createTwins(server, database)
    const worker = await startWorker()
    await worker.ask('connect', { config: postgresConfig(server, database) })
    const schema = SchemaInfo.parse((await worker.ask('introspect', {})).info)
    const client = new pg.Client({ ...servers[server], database })
    await client.connect()
    const run = async ({ sql, params }: { sql: string; params?: readonly unknown[] }) => {
      const query = { text: sql, values: [...(params ?? [])], rowMode: 'array' as const }
      const answer = await client.query(query).catch((error: Error) => {
        throw new Error(`${error.message}: ${sql}`)
      })
      return answer as unknown as { rows: unknown[][]; rowCount: number }
    }

    const target = { schema: 'public', table: 't' }
    const special = {
      filterExceptions: filterExceptions(schema, 'postgres', target),
      operatorSchemas: operatorSchemas(schema, target),
    }
    expect([...special.operatorSchemas.keys()].sort()).toEqual(['mail', 'more', 'nick'])
    const found = async (column: string, op: TableFilter['op'], value: string) => {
      const filters = [{ id: 'f', column, op, value }]
      const page = {
        page: 0,
        pageSize: 9,
        sort: [],
        allColumns: ['id'],
        hiddenColumns: new Set(''),
      }
      const asked = { dialect, ...target, ...special, filters }
      const rows = (await run(buildDataSql({ ...asked, ...page }))).rows.map(([id]) => id)
      expect((await run(buildCountSql(asked))).rows).toEqual([[String(rows.length)]])
      return rows
    }
    for (const name of names) {
      const value = columns[name][1]
      if (value === null) continue
      expect(await found(name, '=', value), name).toEqual([1])
      expect(await found(name, '!=', value), name).toEqual([2])
      expect(await found(name, 'ILIKE', value), name).toEqual([1])
      await run(buildDistinctValuesSql({ dialect, ...target }, name))
    }
    expect(await found('mail', '=', 'ann@x')).toEqual([1])
    expect(await found('nick', 'IN', 'ANNIE')).toEqual([1])
    expect(await found('name', 'IN', `'O''Brien, "B" \\', z`)).toEqual([1])
    expect(await found('id', 'NOT IN', '1, 3')).toEqual([2])
    expect(await found('id', 'BETWEEN', '2 and 3')).toEqual([2])
    expect(await found('word', '>', 'a')).toEqual([2])

    const lookup = { match: [{ column: 'mail', value: 'ANN@x' }] }
    const incoming = [{ group: { ...target }, lookup }] as never
    expect((await run(buildIncomingCountSql(incoming, dialect, () => special))).rows).toEqual([
      ['1'],
    ])

    for (const { id: op } of SEARCH_OPS) {
      for (const caseSensitive of [true, false]) {
        const spec = { op, caseSensitive, term: '1', limit: 5 }
        const search = buildTableSearch('public', 't', tableColumns(schema, 'public', 't'), spec)!
        expect((await run(search)).rows.length, op).toBeGreaterThan(0)
        expect((await run(buildHitsSearch([search]))).rows).toEqual([[0]])
      }
    }

    const { rows, columns: meta } = await worker.query('SELECT * FROM t WHERE id = 1')
    const before = await usedTwins(server, database) // of that statement, which is a user's
    const originalRow = meta.map(({ name: column, dataTypeName: type, noEquality }, index) => {
      const cell = rows[0]![index]
      const value = cell === null ? null : typeof cell === 'string' ? cell : JSON.stringify(cell)
      return { column, type, value, ...(noEquality && { noEquality }) }
    })
    const row = { ...target, id: 'e', pkValues: { id: '1' }, rowKey: '[["id","1"]]' }
    const change = { column: 'word', oldValue: 'a', oldType: 'text', newValue: 'b' }
    const batches: BuiltSql[] = [
      ...buildEditBatch([{ ...row, ...change, kind: 'update', originalRow } as never], {
        dialect,
        schema,
      }).updates,
      ...buildEditBatch([{ ...row, kind: 'delete', originalRow: [] } as never], {
        dialect,
        schema,
      }).updates,
    ]
    for (const statement of batches) expect((await run(statement)).rowCount).toBe(1)
    await client.end()
    expect(await usedTwins(server, database)).toEqual(before)
    expect(before).toEqual(['integer OPERATOR(pg_catalog.=) integer'])
  },
  60_000,
)
