// What is typed becomes one safe piece of SQL, or is refused in words. Whether the server reads that piece as
// meant is asked in structure-on-postgres.test.ts.

import { describe, expect, test } from 'vitest'
import { DdlError } from '../../../shared/sql/postgres-names'
import { readAsSession } from '../../../shared/sql/sql-reading'
import { checkExpression } from './check-expression'
import { checkType } from './check-type'
import { buildCreateTable } from './create-table'
import { buildCreateView } from './create-view'
import { catalogDefault, defaultSql } from './default-value'
import { constraintSql } from './constraint-sql'
import { createIndexSql } from './create-index'
import { suggestUsing } from './type-category'
import { buildAlterPlan, formatPlan } from './structure-plan'

/** A refusal is a sentence for the user, never a crash. */
function outcome(build: () => unknown): unknown {
  try {
    return build()
  } catch (error) {
    expect(error).toBeInstanceOf(DdlError)
    return `! ${(error as Error).message}`
  }
}

test.each([
  ['  character   varying(20) ', 'character varying(20)'],
  ['timestamp(3) with time zone', 'timestamp(3) with time zone'],
  ['numeric(10, -2)[]', 'numeric(10, -2)[]'],
  ['public."Order; Status"', 'public."Order; Status"'],
  [' ', '! Type is empty'],
  ['int;', '! "int;" is not a valid type'],
  ['1int', '! "1int" is not a valid type'],
  ['int, DROP COLUMN b', '! "int, DROP COLUMN b" is not a valid type'],
  ['"int', '! ""int" has an unclosed quote'],
  ['foo((1))', '! "foo((1))" has unbalanced parentheses'],
  ['varchar(n)', '! "varchar(n)" has an invalid modifier (n)'],
])('type %j', (typed, expected) => expect(outcome(() => checkType(typed))).toBe(expected))

test.each([
  [` price > 0 AND note <> 'a;b--' `, `price > 0 AND note <> 'a;b--'`],
  ['ARRAY[1, 2] || $$a;b$$', 'ARRAY[1, 2] || $$a;b$$'],
  ['', '! Value is empty'],
  ['1; DROP TABLE t', '! Value must be a single expression (no ";")'],
  ['0, DROP COLUMN b', '! Value must be a single expression (no "," outside brackets)'],
  ['1) OR (1', '! Value has unbalanced parentheses'],
  ['1 -- not null', '! Value must not contain comments'],
  ['1 /* x', '! Value must not contain comments'],
  [`'it`, '! Value has an unclosed string'],
  [`E'\\'' ; DROP TABLE victim; --'`, '! Value has an unclosed string'],
  ['"a', '! Value has an unclosed quote'],
  ['$a$ x', '! Value has an unclosed $-quoted string'],
  ['a$b$ ; DROP TABLE t; SELECT a$b$', '! Value must be a single expression (no ";")'],
])('expression %j', (typed, expected) => {
  expect(outcome(() => checkExpression(typed, 'Value'))).toBe(expected)
})

test('an expression ends where a session finds its end that takes backslashes for escapes', () => {
  const check = () =>
    outcome(() => checkExpression(String.raw`'\' || '; DROP TABLE t; --'`, 'Value'))
  expect(check()).toBe(String.raw`'\' || '; DROP TABLE t; --'`)
  readAsSession('postgres', true)
  try {
    expect(check()).toBe('! Value must be a single expression (no ";")')
  } finally {
    readAsSession('postgres', undefined)
  }
})

test.each([
  ['hello', 'text', `'hello'`],
  [`it's`, 'varchar(9)', `'it''s'`],
  ['2024-01-01', 'date', `'2024-01-01'`],
  ['Now', 'timestamptz', 'now()'],
  [`'today'`, 'date', 'CURRENT_DATE'],
  ['today', 'text', `'today'`],
  ['epoch', 'timestamp', `'epoch'`],
  ['user', 'text', `'user'`],
  ['42', 'text', '42'],
  ['01234', 'varchar(9)', `'01234'`],
  ['+49', 'text', `'+49'`],
  ['007', 'integer', '007'],
  ['Current_Timestamp', 'timestamptz', 'Current_Timestamp'],
  ['now()', 'text', 'now()'],
  ['abc', 'integer', 'abc'],
  [' ', 'text', '! Default is empty'],
])('default %j of a column of %s', (typed, type, expected) => {
  expect(outcome(() => defaultSql(typed, type))).toBe(expected)
})

test.each([
  ['USER', '(USER)'],
  ['CURRENT_SCHEMA', '(CURRENT_SCHEMA)'],
  ['ARRAY[1, 2]', '(ARRAY[1, 2])'],
  [`'USER'::text`, `'USER'::text`],
  ['CURRENT_USER', 'CURRENT_USER'],
])('the default %s of the server stays an expression', (expression, expected) => {
  expect(defaultSql(catalogDefault(expression), 'text')).toBe(expected)
})

test.each([
  ['text', 'integer', 'qty::integer'],
  ['integer', 'bigint', null],
  ['numeric(10, 2)', 'NUMERIC', null],
  ['integer', 'varchar(9)', null],
  ['text', 'order_status', 'qty::order_status'],
  ['text[]', 'varchar(3)[]', null],
])('from %s to %s', (from, to, expected) => expect(suggestUsing('qty', from, to)).toBe(expected))

describe('what cannot be a statement is refused', () => {
  const id = { name: 'id', type: 'int', nullable: false }
  const table = { schema: 'public', name: 't' }
  const key = { type: 'foreign', refSchema: 'public', refTable: 'u', refColumns: ['id'] } as const
  test.each<[string, () => unknown]>([
    ['Add at least one column', () => buildCreateTable({ ...table, columns: [] })],
    ['Column "id" appears twice', () => buildCreateTable({ ...table, columns: [id, id] })],
    ['Column name is empty', () => buildCreateTable({ ...table, columns: [{ ...id, name: '' }] })],
    ['Pick at least one column', () => createIndexSql('public', 't', { columns: [] })],
    [
      'Only btree indexes can be unique',
      () => createIndexSql('public', 't', { columns: ['a'], method: 'gin', unique: true }),
    ],
    [
      'Foreign key needs the same number of local and referenced columns',
      () => constraintSql({ ...key, columns: ['a', ''] }),
    ],
    ['The view needs a query', () => buildCreateView({ ...table, query: ' ; ' })],
    [
      'The view query must start with SELECT, WITH, VALUES or TABLE',
      () => buildCreateView({ ...table, query: 'DELETE FROM t' }),
    ],
    [
      'The view query must be a single statement',
      () => buildCreateView({ ...table, query: 'SELECT 1; DROP TABLE t;' }),
    ],
    [
      'Materialized views cannot use OR REPLACE',
      () => buildCreateView({ ...table, query: 'TABLE t', materialized: true, orReplace: true }),
    ],
  ])('%s', (message, build) => expect(outcome(build)).toBe(`! ${message}`))
})

test('a plan keeps apart what refuses to run in a transaction', () => {
  const plan = buildAlterPlan('public', 'Orders', [
    { kind: 'addIndex', index: { name: 'by_day', columns: ['day'], concurrently: true } },
    {
      kind: 'addColumn',
      column: {
        name: 'id',
        type: 'int',
        nullable: true,
        unique: true,
        primaryKey: true,
        comment: `it's`,
      },
    },
    { kind: 'renameColumn', from: 'day', to: 'day' },
    { kind: 'dropIndex', schema: 'public', name: 'old', concurrently: true, cascade: true },
  ])
  expect(formatPlan(plan)).toBe(`\
BEGIN;
ALTER TABLE public."Orders" ADD COLUMN id int NOT NULL;
ALTER TABLE public."Orders" ADD PRIMARY KEY (id);
COMMENT ON COLUMN public."Orders".id IS 'it''s';
COMMIT;

-- Runs outside the transaction, one statement at a time:
CREATE INDEX CONCURRENTLY by_day ON public."Orders" (day);
DROP INDEX CONCURRENTLY public.old;`)
  expect(formatPlan({ transactional: [], concurrent: [] })).toBe('')
})
