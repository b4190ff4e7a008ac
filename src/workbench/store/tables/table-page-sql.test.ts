import { expect, test } from 'vitest'
import { withSqlEngine } from '../../../../tests/support/sql-engines'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { TableFilterOperator } from '../../../shared/settings/saved-query'
import type { TableFilter } from '../session/workbench-tab'
import { buildRlsCountSql, buildRlsEnabledSql, buildRlsPoliciesSql } from './postgres-table-sql'
import {
  buildCountSql,
  buildDataSql,
  buildDistinctValuesSql,
  type PageQuery,
} from './table-page-sql'

const filter = (column: string, op: TableFilterOperator, value = ''): TableFilter => ({
  id: 'f',
  column,
  op,
  value,
})

const engines = ['postgres', 'mysql', 'sqlite', 'duckdb'] as const

const filters: [string, TableFilter, number[]][] = [
  ['a number', filter('id', '>=', '3'), [3, 4]],
  ['a text that looks like a number', filter('code', '=', '10'), [2]],
  ['a computed column', filter('size', '>', '3'), [1, 4]],
  ['a list with quotes', filter('note', 'IN', `'a, b', "",new`), [2, 3]],
  ['what is not in a list', filter('id', 'NOT IN', '1, 2,,'), [3, 4]],
  ['a range', filter('id', 'BETWEEN', '2 and 3'), [2, 3]],
  ['signs that a pattern would read', filter('note', 'ILIKE', '50%_OFF'), [1]],
  ['NULL, whatever was typed before', filter('note', 'IS NULL', 'old'), [4]],
  ['an operator without a value yet', filter('id', '=', ' '), [1, 2, 3, 4]],
  ['a filter that is switched off', { ...filter('id', '=', '1'), enabled: false }, [1, 2, 3, 4]],
]

test.each(['postgres15', 'postgres'] as const)(
  '%s finds a part of a text under a collation without regard to case',
  async (server) => {
    await withSqlEngine(server, async (run, schema) => {
      await run(
        "CREATE COLLATION any_case (provider = icu, locale = 'und-u-ks-level2', deterministic = false)",
      )
      await run('CREATE TABLE people (mail text COLLATE any_case)')
      await run("INSERT INTO people VALUES ('Ann@example.com'), ('bob@example.org')")
      for (const op of ['LIKE', 'ILIKE'] as const) {
        const filters = [filter('mail', op, 'nn@ex')]
        const { sql, params } = buildCountSql({ schema, table: 'people', filters })
        expect((await run(sql, params)).map(([count]) => Number(count))).toEqual([1])
      }
    })
  },
)

test.each(engines)('%s filters, sorts and pages', async (engine) => {
  await withSqlEngine(engine, async (run, schema) => {
    const dialect = dialectFor(engine)
    await run('CREATE TABLE t (id INTEGER PRIMARY KEY, code VARCHAR(20), note VARCHAR(20))')
    await run(
      "INSERT INTO t VALUES (1, '0010', '50%_off'), (2, '10', 'a, b'), (3, '7', 'new'), (4, '0107', NULL)",
    )
    await run('CREATE VIEW v AS SELECT id, code, note, length(code) AS size FROM t')
    const page: PageQuery = {
      dialect,
      schema,
      table: 'v',
      sort: [],
      filters: [],
      primaryKey: ['id'],
      allColumns: ['id', 'code', 'note', 'size'],
      hiddenColumns: new Set(['code', 'note']),
      page: 0,
      pageSize: 50,
    }
    const idsOf = async (query: Partial<PageQuery>) => {
      const { sql, params } = buildDataSql({ ...page, ...query })
      return (await run(sql, params)).map(([id]) => Number(id))
    }
    for (const [what, wanted, ids] of filters) {
      expect(await idsOf({ filters: [wanted] }), what).toEqual(ids)
    }
    const bySize = [{ column: 'size', direction: 'desc' }] as const
    expect(await idsOf({ sort: bySize, pageSize: 2 })).toEqual([1, 4])
    expect(await idsOf({ sort: bySize, pageSize: 2, page: 1 })).toEqual([2, 3])

    const count = buildCountSql({ dialect, schema, table: 't', filters: [filter('id', '<', '3')] })
    expect(Number((await run(count.sql, count.params))[0]?.[0])).toBe(2)
    const values = buildDistinctValuesSql({ dialect, schema, table: 't' }, 'note')
    expect(await run(values.sql)).toEqual([['50%_off'], ['a, b'], ['new']])
  })
})

test('rows without a key are told by their place', () => {
  const query = (engine: string) =>
    buildDataSql({
      dialect: dialectFor(engine),
      schema: 's',
      table: 't',
      sort: [],
      filters: [],
      allColumns: ['a'],
      hiddenColumns: new Set(['a']),
      page: 2,
      pageSize: 10,
      ...(engine === 'sqlite' ? { implicitKey: 'rowid' } : { lastTerms: ['ctid'] }),
    }).sql.split('\n')
  expect(query('postgres')).toEqual([
    'SELECT * FROM "s"."t"',
    'ORDER BY ctid',
    'LIMIT 10 OFFSET 20',
  ])
  expect(query('sqlite')).toEqual(['SELECT "rowid", * FROM "s"."t"', 'LIMIT 10 OFFSET 20'])
})

test("PostgreSQL's catalogs tell a table's policies", async () => {
  await withSqlEngine('postgres', async (run) => {
    await run('CREATE SCHEMA "a.b"')
    await run(`CREATE TABLE "a.b"."T" (id int PRIMARY KEY)`)
    await run('CREATE POLICY own ON "a.b"."T" FOR SELECT USING (id > 1)')
    const rowsOf = ({ sql, params }: { sql: string; params: unknown[] }) => run(sql, params)
    expect(await rowsOf(buildRlsPoliciesSql('a.b', 'T'))).toEqual([
      ['own', 'SELECT', 'public', '(id > 1)', '', 'PERMISSIVE'],
    ])
    expect(await rowsOf(buildRlsCountSql('a.b', 'T'))).toEqual([[1]])
    expect(await rowsOf(buildRlsEnabledSql('a.b', 'T'))).toEqual([[false]])
    await run('ALTER TABLE "a.b"."T" ENABLE ROW LEVEL SECURITY')
    expect(await rowsOf(buildRlsEnabledSql('a.b', 'T'))).toEqual([[true]])
  })
})
