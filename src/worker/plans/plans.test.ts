/*
 * Checks that the plan converters bring each engine's EXPLAIN output into the common tree. SQLite,
 * ClickHouse and MySQL get small handmade inputs, while MariaDB explains real queries on a test
 * server. Most checks compare a plan's outline, which shows only steps, nesting and tables. Index
 * names, costs and filters need a look at the plan itself.
 */
import { createConnection, type RowDataPacket } from 'mysql2/promise'
import { expect, test } from 'vitest'
import { servers } from '../../../tests/support/servers'
import { clickhousePlanToJson } from './clickhouse-plan'
import { mysqlPlanToJson } from './mysql-plan'
import type { Plan, PlanNode } from './plan'
import { sqlitePlanToJson } from './sqlite-plan'

/** One line for each node, indented, with the table that it reads. */
function outline([{ Plan: root }]: Plan): string[] {
  // Depth first, with each parent before its children and two more blanks a level.
  const lines = (node: PlanNode, indent: string): string[] => [
    `${indent}${node['Node Type']}${node['Relation Name'] ? ` → ${node['Relation Name']}` : ''}`,
    ...(node.Plans ?? []).flatMap((child) => lines(child, `${indent}  `)),
  ]
  return lines(root, '')
}

test('SQLite', () => {
  // Row 5 hangs below row 2. No row has the id 99, so the last one falls back to the root.
  const plan = sqlitePlanToJson([
    { id: 2, parent: 0, detail: 'SCAN "old orders"' },
    { id: 5, parent: 2, detail: 'SEARCH users USING COVERING INDEX by_id (id=?)' },
    { id: 7, parent: 99, detail: 'USE TEMP B-TREE FOR ORDER BY' },
  ])
  expect(outline(plan)).toEqual([
    'Query plan',
    '  SCAN "old orders" → old orders',
    '    SEARCH users USING COVERING INDEX by_id (id=?) → users',
    '  USE TEMP B-TREE FOR ORDER BY',
  ])
  // The outline leaves the index out, so it is checked here.
  expect(plan[0].Plan.Plans![0]!.Plans![0]).toMatchObject({ 'Index Name': 'by_id' })
})

test('ClickHouse', () => {
  // The empty line is skipped. Five blanks round down to level 2, one below `Filter`, and `Union`
  // with none returns to the top.
  const lines = ['Expression', '  Filter', '', '     ReadFromMergeTree (db.t)', 'Union']
  expect(outline(clickhousePlanToJson(lines))).toEqual([
    'Query plan',
    '  Expression',
    '    Filter',
    '      ReadFromMergeTree (db.t) → db.t',
    '  Union',
  ])
})

test('MySQL', () => {
  const a = { table_name: 'a', access_type: 'ALL', rows_examined_per_scan: 1000 }
  const b = {
    table_name: 'b',
    access_type: 'ref',
    key: 'by_a',
    attached_condition: '(b.n > 1)',
    cost_info: { prefix_cost: '12.50' },
  }
  // Each entry holds nothing but a table, so the expected plan has no node for the loop itself.
  const nested_loop = [{ table: a }, { table: b }]
  // `n/a` is no number, so the root is expected without a `Total Cost`.
  const query_block = { cost_info: { query_cost: 'n/a' }, ordering_operation: { nested_loop } }
  expect(mysqlPlanToJson(JSON.stringify({ query_block }))).toEqual([
    {
      Plan: {
        'Node Type': 'Query block',
        Plans: [
          {
            'Node Type': 'Ordering operation',
            Plans: [
              { 'Node Type': 'Full scan', 'Relation Name': 'a', 'Plan Rows': 1000 },
              {
                'Node Type': 'ref scan',
                'Relation Name': 'b',
                'Index Name': 'by_a',
                'Total Cost': 12.5,
                Filter: '(b.n > 1)',
              },
            ],
          },
        ],
      },
    },
  ])
  // Valid JSON, but without a `query_block`.
  expect(() => mysqlPlanToJson('[]')).toThrow('unexpected EXPLAIN payload')
})

test('MariaDB shows every table that a query reads', async () => {
  // Temporary tables exist only for the connection that made them. The queries must therefore run
  // on this same one, and closing it clears the tables away.
  const connection = await createConnection({ ...servers.mariadb, database: 'ketrel' })
  try {
    // `seq_1_to_100` is a virtual table of MariaDB's sequence engine, with the numbers 1 to 100 in
    // `seq`.
    await connection.query('CREATE TEMPORARY TABLE a AS SELECT seq AS n FROM seq_1_to_100')
    await connection.query('CREATE TEMPORARY TABLE b AS SELECT seq AS n FROM seq_1_to_100')
    // The second text names the expected tables by letter: `ab` stands for both `a` and `b`, and
    // the inner loop takes it apart.
    for (const [sql, tables] of [
      ['SELECT * FROM a ORDER BY n', 'a'],
      ['SELECT n, count(*) FROM a GROUP BY n ORDER BY 2', 'a'],
      ['SELECT a.n, b.n FROM a JOIN b ON a.n < b.n', 'ab'],
      ['SELECT n, row_number() OVER (ORDER BY n) FROM a', 'a'],
      ['SELECT (SELECT max(n) FROM b WHERE b.n < a.n) FROM a', 'ab'],
      ['SELECT * FROM (SELECT n, count(*) AS c FROM a GROUP BY n) x WHERE c > 0', 'a'],
    ]) {
      const [rows] = await connection.query<RowDataPacket[]>(`EXPLAIN FORMAT=JSON ${sql}`)
      const text = outline(mysqlPlanToJson(rows[0]!.EXPLAIN)).join('\n')
      // With the `m` flag, `$` matches at the end of each line, so the table may turn up at any
      // depth, but a longer name that starts with the same letter doesn't count.
      for (const table of tables!) expect(text).toMatch(new RegExp(`→ ${table}$`, 'm'))
    }
  } finally {
    await connection.end()
  }
})
