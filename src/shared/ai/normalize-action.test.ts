/*
 * Hands normalizeAction raw names and arguments and compares the whole answer, so that a trimmed,
 * dropped or added field shows up as a difference. The first table holds calls that are accepted,
 * the second calls that are refused, and the last test passes an engine, because quoting rules
 * decide where a string ends.
 */
import { expect, test } from 'vitest'
import { normalizeAction } from './normalize-action'

test.each<[string, object, object]>([
  [
    'show_table',
    { schema: ' public ', table: 'orders', limit: 10, other: 1 },
    { schema: 'public', table: 'orders', rawView: { limit: 10 } },
  ],
  ['run_query', { sql: ' SELECT 1; ', title: '  ' }, { sql: 'SELECT 1;' }],
  ['propose_change', { sql: 'DELETE FROM t' }, { sql: 'DELETE FROM t', summary: '' }],
  ['open_in_editor', { sql: 'SELECT 1; SELECT 2' }, { sql: 'SELECT 1; SELECT 2' }],
  ['remember', { text: `Prices ${' '.repeat(600)}are net.` }, { text: 'Prices are net.' }],
  ['forget', { id: 'm:a1b2c3' }, { id: 'm:a1b2c3' }],
])('%s of %o', (name, args, action) => {
  expect(normalizeAction(name, args)).toEqual({ ok: true, action: { name, ...action } })
})

// The two empty statements fail at different steps: blank SQL at the schema, which puts the field
// before the message, and a lone comment later, when it splits into no statement.
test.each<[string, unknown, string]>([
  ['drop_table', {}, 'unknown action drop_table'],
  ['run_query', ['SELECT 1'], 'sql is required'],
  ['run_query', { sql: ' ' }, 'sql: sql is empty'],
  ['run_query', { sql: '-- nothing' }, 'sql is empty'],
  ['run_query', { sql: 'x'.repeat(20_001) }, 'sql: sql is longer than 20000 characters'],
  ['run_query', { sql: 'SELECT 1; SELECT 2' }, 'send exactly one statement per call (found 2); '],
  ['run_query', { sql: 'UPDATE t SET a = 1' }, 'run_query is for read-only queries'],
  ['propose_change', { sql: 'SELECT 1' }, 'This statement only reads data.'],
  ['show_table', { schema: 'public', table: 'x'.repeat(201) }, 'table: Too big'],
  ['remember', { text: 'The password is hunter2!' }, "Memory can't hold passwords or keys."],
])('%s of %o: %s', (name, args, error) => {
  // Rows of this table give just a piece of the refusal, so the rest may be reworded freely.
  expect(normalizeAction(name, args)).toEqual({ ok: false, error: expect.stringContaining(error) })
})

test('a statement is read as its engine reads it', () => {
  // In MySQL the backslash escapes the second quote and the third one ends the string, so
  // load_file is a real call. By standard quoting those two quotes are a doubled one, and the call
  // would be harmless text.
  const sql = `SELECT '\\'', load_file('/etc/passwd') -- '`
  expect(normalizeAction('run_query', { sql }, 'mysql').ok).toBe(false)
  // The semicolon lies inside the string once the backslash is read as an escape. Otherwise the
  // string would end before the s and the text would count as two statements.
  expect(normalizeAction('run_query', { sql: "SELECT 'it\\'s; fine'" }, 'mysql').ok).toBe(true)
})
