/*
 * Runs a statement and its plan through the prompt builder, and a model's answer through the
 * reader of index advice, and compares the resulting text. The plan tests wrap a small plan object
 * as a query result, let readPlan turn it into steps, and pass those to explainPlanPrompt along
 * with the SQL; plans that are already drawn as text skip readPlan. The last test needs no plan,
 * since readPlanAdvice works on the answer and an engine name alone.
 */
import { expect, test } from 'vitest'
import { readPlan } from '../../store/plans/read-plan'
import { explainPlanPrompt, readPlanAdvice } from './plan-advice'

/**
 * The numbers are picked to show the rounding in the expected text: a cost of 12.5 becomes 13 and
 * a time of 0.456 becomes 0.46ms. The zero block count does not appear there at all.
 */
const scan = {
  'Node Type': 'Seq Scan',
  Schema: 'public',
  'Relation Name': 'orders',
  Filter: '(id > 5)',
  'Total Cost': 12.5,
  'Plan Rows': 3,
  'Actual Rows': 2,
  'Actual Loops': 1,
  'Actual Total Time': 0.456,
  'Shared Read Blocks': 0,
}
const sort = { 'Node Type': 'Sort', 'Sort Key': ['a', 'b'], 'Actual Loops': 1, Plans: [scan] }

test('the question holds the plan in a few lines, and no password', () => {
  const payload = [{ Plan: sort, 'Planning Time': 0.123 }]
  // The result has one row with one cell, and that cell holds the whole JSON array of the plan.
  const plan = readPlan({ rows: [[payload]] } as never, true)
  const prompt = explainPlanPrompt("SELECT dblink('password=hunter22') WHERE id > 5", plan)
  expect(prompt).not.toContain('hunter22')
  // Compares from the plan's heading to the very end, so an extra line after the planning time
  // would fail too.
  expect(prompt.slice(prompt.indexOf('Plan ('))).toBe(`Plan (EXPLAIN ANALYZE, real timings):
- Sort
  Sort Key: a, b
  - Seq Scan on public.orders (cost=13 rows=3 actual_rows=2 loops=1 time=0.46ms)
    Filter: (id > 5)
Planning time: 0.12 ms`)
})

test.each([
  "(((password)::text = 'hunter22'::text) AND (status = 'open'::text))",
  "(status = 'open' AND `Customer Password` in ('hunter22','hunter22x'))",
  "│ Filters: password > 'very │\n│ hunter22' │\n│ ~1 row │ status = 'open'",
])('the plan repeats no password: %s', (filter) => {
  const payload = [{ Plan: { ...scan, Filter: filter } }]
  const steps = readPlan({ rows: [[payload]] } as never, true)
  // Text in a drawn box stands for engines whose plan is not JSON, and goes in as it is. In the
  // third case the quoted password runs over a line break and the box borders, so it has to be
  // found across two lines.
  const plan = filter.startsWith('│') ? ({ kind: 'text', text: filter } as const) : steps
  const sql = `SELECT 1 WHERE "password" = 'hunter22' AND status = 'open'`
  const prompt = explainPlanPrompt(sql, plan)
  expect(prompt).not.toContain('hunter22')
  expect(prompt).toContain('status =')
})

test.each([
  "o.pw = 'hun''ter1' and o.n > 4711 and o.d <> '2020-01-01' and status = 'open'",
  "equals(pw, 'hunter1'_String) and greater(n, 4711_UInt16) and status = 'open'",
  "((status = 'open') AND (pw = ANY ('{hunter1,open}'::text[])) AND n > 4711)",
  "╭─ Scan ──────╮\n│ Filters: pw = 'hunter1', │ │ Row Groups Scanned: 1 / 1 │\n│ n = 4711 │\n│ status = 'open' │\n│ 17 rows 0µs │",
])('the plan shows no value that the server has read for it: %s', (filter) => {
  const plan = filter.startsWith('╭')
    ? ({ kind: 'text', text: filter } as const)
    : readPlan({ rows: [[[{ Plan: { ...scan, Filter: filter } }]]] } as never, true)
  // The query itself holds 'open', so that value may stay in the plan. The names, numbers and
  // dates in the filters are not in the query, and must be gone even where they stand in one array
  // with 'open'.
  const prompt = explainPlanPrompt("SELECT * FROM p JOIN o USING (pw) WHERE status = 'open'", plan)
  expect(prompt).not.toMatch(/hun|4711|2020/)
  expect(prompt).toContain("status = 'open'")
  // Row counts must survive the masking: 2 comes from the scan above, 17 from the drawn box.
  expect(prompt).toMatch(/actual_rows=2|17 rows/)
})

test('indexes are built aside where the engine can, and nothing else is suggested', () => {
  // The first block becomes advice with its comment lines as the reason, and the two equal ones
  // count once. The DROP is no index, and the last block is refused as a whole because a second
  // statement follows its index.
  const blocks = [
    '-- Reads all.\n-- Slow.\ncreate unique index if not exists i on t (a);',
    'CREATE INDEX CONCURRENTLY j ON t (b)',
    'CREATE INDEX CONCURRENTLY j ON t (b)',
    'DROP INDEX i',
    'CREATE INDEX k ON t (c); DROP TABLE t',
  ]
  const answer = `It scans.\n${blocks.map((code) => `\`\`\`sql\n${code}\n\`\`\``).join('\n')}`
  expect(readPlanAdvice(answer, 'postgres')).toEqual({
    explanation: 'It scans.',
    indexes: [
      {
        sql: 'CREATE UNIQUE INDEX CONCURRENTLY if not exists i on t (a)',
        reason: 'Reads all. Slow.',
      },
      { sql: 'CREATE INDEX CONCURRENTLY j ON t (b)', reason: '' },
    ],
  })
  // Here CONCURRENTLY is taken out again, although the model wrote it.
  expect(readPlanAdvice(answer, 'mysql').indexes[1]!.sql).toBe('CREATE INDEX j ON t (b)')
})
