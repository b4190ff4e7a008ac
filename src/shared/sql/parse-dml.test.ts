/*
 * Checks the way from the text of a change to a Safe Run: splitting it into tokens, parsing it,
 * building the queries that read its rows before and after, and accepting or refusing a whole
 * script. Most tests are tables of a text and the result expected for it, and need no server. One
 * test runs the built queries on a real PostgreSQL, where the statements work on the same table
 * one after the other. No test depends on what another has left behind.
 */
import { expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { parseDml } from './parse-dml'
import { planSafeRunScript, SAFE_RUN_SINGLE_REFUSAL } from './plan-safe-run-script'
import { buildBeforeSelect, withReturning } from './safe-run-sql'
import { tokenize } from './tokenize'

test('tokens know their depth, and what never closes has none', () => {
  // Each entry is a token's text followed by its depth, so $10 is the token $1 at depth 0. Both
  // parentheses have the depth outside them, only what is between them is one deeper, and the
  // comment yields no token.
  expect(tokenize('f(a) = $1 -- x')?.map(({ text, depth }) => text + depth)).toEqual([
    'f0',
    '(0',
    'a1',
    ')0',
    '=0',
    '$10',
  ])
  // An open string, an open parenthesis, a closing one too many, an open dollar quote and an open
  // comment. Each gives null for the whole text, not the tokens read so far.
  for (const sql of ["SELECT 'a", 'SELECT (1', 'SELECT 1)', 'SELECT $x$ a', '/* x']) {
    expect(tokenize(sql), sql).toBeNull()
  }
})

// Some rows differ in small things. The FROM in a subquery or in IS DISTINCT FROM joins no table,
// while a FROM after the SET list does. A carriage return ends a line comment, so the DELETE after
// -- x\r; is a second statement.
test.each([
  ['DELETE FROM t', { kind: 'delete', beforeSnapshot: true }],
  [
    'DELETE FROM ONLY s.t * AS x WHERE x.id = 1 -- one\n RETURNING x.id',
    {
      only: true,
      target: { table: 't', schema: 's', sql: 's.t' },
      alias: 'x',
      hasReturning: true,
      where: 'x.id = 1',
      beforeSnapshot: true,
    },
  ],
  ['UPDATE t SET a = (SELECT max(b) FROM u) WHERE id = 1', { beforeSnapshot: true }],
  ['UPDATE t SET a = b IS DISTINCT FROM c', { beforeSnapshot: true }],
  ['UPDATE t SET a = 1 FROM u', { reason: 'UPDATE … FROM joins other tables', multiTable: true }],
  ['DELETE FROM t USING u', { reason: 'DELETE … USING joins other tables' }],
  ['UPDATE a.b.c SET x = 1', { reason: 'could not read the target table' }],
  ['UPDATE s .t SET x = 1', { reason: 'expected SET after the table name' }],
  ['INSERT INTO t AS x (a) VALUES (1) RETURNING *', { alias: 'x', hasReturning: true }],
  ['INSERT t VALUES (1)', { kind: 'insert', reason: 'expected INTO after insert' }],
  ['DELETE t', { reason: 'expected FROM after DELETE' }],
  ['DELETE FROM t WHERE CURRENT OF c', { reason: 'WHERE CURRENT OF refers to a cursor' }],
  ['DELETE FROM t WHERE', { reason: 'empty WHERE clause', beforeSnapshot: false }],
  ['SELECT 1; SELECT 2', { kind: 'other', reason: 'more than one statement' }],
  ['UPDATE t SET a = 1 -- x\r; DELETE FROM t', { reason: 'more than one statement' }],
  ['(DELETE FROM t)', { kind: 'other', reason: 'not a data-changing statement' }],
])('%j is parsed', (sql, parts) => {
  // Only the fields that a row names are compared, so a row may leave out whatever else parseDml
  // returns.
  expect(parseDml(sql)).toMatchObject(parts)
})

test('the rows around a change are read by PostgreSQL, comments or not', async () => {
  const database = await createPostgresDatabase('postgres18')
  const run = (sql: string | null) => runOnPostgres('postgres18', database, sql!)
  await run('CREATE TABLE t (id int, a int)')
  await run('INSERT INTO t VALUES (1, 1), (2, 2)')
  // All three change only the row with id 2, whose a goes from 2 to 3, 4 and 5. Were a WHERE lost
  // to the comment before it, row 1 would come back too, and the match would fail on the number of
  // rows.
  for (const sql of [
    'UPDATE t SET a = a + 1 WHERE id = 2 -- only one',
    'UPDATE t AS x SET a = a + 1 -- which?\r WHERE x.id = 2 /* this */',
    'MERGE INTO t USING (SELECT 2 AS id) s ON t.id = s.id WHEN MATCHED THEN UPDATE SET a = 5 -- x',
  ]) {
    const parsed = parseDml(sql)
    const before = buildBeforeSelect(parsed, { ctid: true })
    // A MERGE gets no query for the rows before it, so null is expected and nothing is run.
    if (parsed.kind === 'merge') expect(before).toBeNull()
    else expect(await run(before)).toMatchObject([{ id: 2, __ketrel_ctid: expect.any(String) }])
    expect(before ?? 'FOR UPDATE').toMatch(/FOR UPDATE$/)
    const after = withReturning(parsed, { ctid: true, serverVersionNum: 180_000 })
    // This carries out the change itself. The RETURNING must not end up inside the trailing
    // comment, or no row would come back.
    expect(await run(after)).toMatchObject([{ id: 2, __ketrel_ctid: expect.any(String) }])
  }
  // A MERGE gets its RETURNING for server version 180_000 above, but for 160_000 the answer is
  // null.
  const merge = parseDml('MERGE INTO t USING s ON t.id = s.id WHEN MATCHED THEN DELETE')
  expect(withReturning(merge, { ctid: false, serverVersionNum: 160_000 })).toBeNull()
})

/**
 * The ending shared by the refusals that point to one statement of a script.
 */
const only =
  'A Safe Run script takes only INSERT, UPDATE, DELETE and MERGE statements. Nothing was run.'
// The 21 copies each end with a semicolon, and the last one adds no empty statement to the count.
// A lone SELECT gets a message of its own, while in a longer script the refusal names the
// statement's place, counted from 1.
test.each([
  ['', 'There is nothing to run.'],
  [
    'DELETE FROM t;'.repeat(21),
    'A Safe Run takes at most 20 statements; this script has 21. Nothing was run.',
  ],
  ['SELECT 1', SAFE_RUN_SINGLE_REFUSAL],
  ['UPDATE t SET a = 1; SELECT 1', `Statement 2 is a SELECT statement. ${only}`],
  [
    'DELETE FROM t; WITH x AS (SELECT 1) SELECT * FROM x',
    `Statement 2 only reads, it changes no data. ${only}`,
  ],
  ['DELETE FROM t; 42', `Statement 2 is not an INSERT, UPDATE, DELETE or MERGE. ${only}`],
])('%j is no Safe Run', (sql, message) => {
  expect(planSafeRunScript(sql)).toEqual({ ok: false, message })
})

test('a script of changes is one, a writing WITH among them', () => {
  // The second statement ends in a SELECT, yet the DELETE inside its WITH makes it a change,
  // unlike the WITH refused above.
  const statements = ['UPDATE t SET a = 1', 'WITH d AS (DELETE FROM u RETURNING *) SELECT * FROM d']
  // The statements come back in their order and as written, without the semicolon between them.
  expect(planSafeRunScript(statements.join(';'))).toEqual({ ok: true, statements })
})
