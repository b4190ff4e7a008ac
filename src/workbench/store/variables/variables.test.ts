import { expect, test } from 'vitest'
import type { SavedVariableValue } from '../../../shared/settings/variable-values'
import { inlineVariables, variableProblem } from './bind-variables'
import { listVariables } from './find-variables'
import { runWithVariables } from './run-with-variables'
import { secretsAmong, validateVariableValue } from './variable-value'

type Mode = SavedVariableValue['mode']
const value = (mode: Mode, text = ''): SavedVariableValue => ({ mode, value: text })

test.each([
  ["a = :a AND b = :'b' AND c = $c AND a <> :a", 'a b c'],
  [`':a' "$b" $$ :c $$ $x$ :d $x$ -- :e\n /* /* :f */ :g */ E'\\' :h' :i`, 'i'],
  ["x::int, now()::text, a[1:n], a[f(1):n], 12:30, {'key':v}, a$b", ''],
])('%s holds the variables "%s"', (sql, names) => {
  expect(listVariables(sql).join(' ')).toBe(names)
})

test('a backslash escapes a quote where the engine reads it so', () => {
  const sql = String.raw`SELECT 'it\'s :a', ${'`:b`'}, :c`
  expect(listVariables(sql, 'mysql')).toEqual(['c'])
  expect(listVariables(sql, 'clickhouse')).toEqual(['c'])
})

test.each<[string, Record<string, SavedVariableValue>, string | undefined, string]>([
  ['SELECT x-:n', { n: value('number', ' -5 ') }, 'postgres', 'SELECT x- -5'],
  ['SELECT x!=:n, :n::text', { n: value('number', '-5') }, 'postgres', 'SELECT x!= -5, (-5)::text'],
  ['SELECT 2/:e', { e: value('raw', '*') }, 'postgres', 'SELECT 2/ *'],
  ['SELECT :t', { t: value('text', "it's \\") }, 'postgres', "SELECT 'it''s \\'"],
  ['SELECT :t', { t: value('text', "it's \\") }, 'mysql', "SELECT 'it''s \\\\'"],
  ['SELECT :n LIMIT :n, :n', { n: value('text', '5') }, 'mysql', "SELECT '5' LIMIT 5, 5"],
  ['SELECT 1 LIMIT :n', { n: value('text', '5') }, 'clickhouse', 'SELECT 1 LIMIT 5'],
  [
    'SELECT 1 FETCH FIRST :n ROWS ONLY',
    { n: value('text', '5') },
    'mysql',
    'SELECT 1 FETCH FIRST 5 ROWS ONLY',
  ],
  ['SELECT 1 LIMIT :n', { n: value('text', '5 --') }, 'mysql', "SELECT 1 LIMIT '5 --'"],
  ['SELECT * ORDER BY :by', { by: value('raw', ' a DESC ') }, 'sqlite', 'SELECT * ORDER BY a DESC'],
  [
    'SELECT :a, :b',
    { a: value('null'), b: value('boolean', 'TRUE') },
    'duckdb',
    'SELECT NULL, true',
  ],
  ['SELECT :a, :b', { a: value('null') }, 'duckdb', 'SELECT :a, :b'],
])('%s with its values written in', (sql, values, engine, expected) => {
  expect(inlineVariables(sql, values, engine)).toBe(expected)
})

test.each<[string, Record<string, SavedVariableValue>, string | null]>([
  ['SELECT :from, :to', {}, 'Fill in :from, :to first'],
  ['SELECT :n, :m', { n: value('number', '1e') }, ':n — Enter a number'],
  ['SELECT :n, $1', { n: value('number', '1') }, 'cannot be mixed'],
  ['SELECT $1', {}, null],
])('%s: %j', (sql, values, problem) => {
  const found = variableProblem(sql, values)
  if (problem === null) expect(found).toBeNull()
  else expect(found).toContain(problem)
})

test.each<[Mode, string[], string[]]>([
  ['number', ['1e3', '-.5', '+7.'], ['', '1e', '1,5', '0x1']],
  ['date', ['2024-01-31', '2024-01-31T10:00:00.5+01:00', '2024-01-31 10:00Z'], ['2024-1-31']],
  ['boolean', ['True'], ['yes']],
  ['raw', ['a'], [' ']],
])('a %s is checked', (mode, valid, invalid) => {
  expect(valid.filter((text) => validateVariableValue(value(mode, text)))).toEqual([])
  expect(invalid.filter((text) => !validateVariableValue(value(mode, text)))).toEqual([])
})

test('what PostgreSQL cannot infer is written in, and within a transaction everything is', async () => {
  const values = { a: value('text', 'x'), b: value('number', '2') }
  const sent: unknown[] = []
  const send = async (sql: string, params?: unknown[]) => {
    sent.push([sql, params])
    if (sql.includes('SELECT $1')) throw new Error('could not determine data type of parameter $1')
  }
  const run = (engine: string, failureIsCostly: boolean) =>
    runWithVariables('SELECT :a WHERE n = :b OR m = :b', values, { engine, failureIsCostly }, send)

  await run('postgres', false)
  await run('postgres', true)
  await run('sqlite', false).catch(() => {})
  expect(sent).toEqual([
    ['SELECT $1 WHERE n = $2 OR m = $2', ['x', '2']],
    ["SELECT 'x' WHERE n = $1 OR m = $1", ['2']],
    ["SELECT 'x' WHERE n = 2 OR m = 2", undefined],
    ['SELECT $1 WHERE n = 2 OR m = 2', ['x']],
    ["SELECT 'x' WHERE n = 2 OR m = 2", undefined],
  ])
})

test('secrets are known as they stand in a statement, and NULL is none', () => {
  const values = {
    a_token: value('text', ' hunter2 '),
    pwd: value('number', ' 482913 '),
    secret: value('raw', "'x9Lm' "),
    has_token: value('boolean', 'true'),
    token: value('null', 'items'),
  }
  const secrets = { a_token: ' hunter2 ', pwd: '482913', secret: "'x9Lm'" }
  expect(secretsAmong(Object.keys(values), values)).toEqual(secrets)
})
