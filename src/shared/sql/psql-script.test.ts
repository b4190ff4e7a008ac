/*
 * Tries the judge of restore scripts at two levels: lone lines go to `judgePsqlLine`, and whole
 * scripts go to `findPsqlProblem`, where null means that psql may run them. Most scripts are
 * passed as an array of one piece, since a bare string would be read one character at a time. The
 * later cases look at the line number and reason of a refusal, and at the lines reported through
 * `onRewrite`, which `lineForPsql` then turns into comments.
 */
import { expect, test } from 'vitest'
import { describePsqlProblem, findPsqlProblem, judgePsqlLine, lineForPsql } from './psql-script'
import { settingsUnknownTo } from './settings-of-dumps'

// The second column is a part of the expected refusal, or null for a line that passes. No context
// is known here, so `\N` and `\.` pass by their looks alone. A bare `\c` is refused while a bare
// `\connect` is not, because the pattern of allowed starts wants a blank after `\c`.
test.each([
  ['\\connect db', null],
  ['\\connect', null],
  ['\\c db', null],
  ['\\restrict k', null],
  ['\\.', null],
  ['\\N\tdata', null],
  ['\\c', 'psql meta-command \\c is'],
  ['  \\set x 1', 'psql meta-command \\set is'],
  ['\\! ls', 'psql meta-command \\! is'],
  ['SELECT 1; \\! ls', 'shell command'],
  ['SELECT 1 \\g | cat', 'shell command'],
  ["\\copy t from program 'x'", 'psql meta-command \\copy is'],
  ['\\c db `x`', 'backticks'],
  ['\\connect db user other.host 5432', 'psql meta-command \\connect is'],
  ['\\connect host=other.host', 'psql meta-command \\connect is'],
  ['\\connect postgresql://other.host/db', 'psql meta-command \\connect is'],
  [`\\connect -reuse-previous=on "dbname='my db'"`, null],
  [`\\connect -reuse-previous=on "dbname='db' host=other.host"`, 'psql meta-command \\connect is'],
])('the line %j: %j', (line, reason) => {
  if (reason === null) expect(judgePsqlLine(line)).toBeNull()
  else expect(judgePsqlLine(line)).toContain(reason)
})

// Each of these was seen to run a command, write a file or run another script in psql.
test.each([
  'SELECT 1; \\out |cmd',
  'SELECT 1 \\g file',
  'SELECT 1; \\i other.sql',
  'SELECT 1 \\g (format=csv) |cmd',
  'SELECT 1 \\g\r|cmd',
  '-- note\r\\out |cmd',
  'SELECT 1 AS a$$ \\out |cmd\n$$;',
  'SELECT 1 AS \u00a0$$ \\out |cmd\n$$;',
  "SET standard_conforming_strings = off;\nSELECT 'a\\'' \\out |cmd #'",
  "SET standard_conforming_strings = off;\nSELECT 'a\\';\nCOPY t FROM stdin;\nx' \\out |cmd #\n\\.",
  "SET client_encoding = 'SJIS';\nSELECT E'\ufffd\\' \\out |cmd #'",
  'CREATE FUNCTION f() RETURNS int BEGIN ATOMIC SELECT 1;\nCOPY t FROM stdin;\nx \\out |cmd',
  'CREATE (FUNCTION) BEGIN;\nCOPY t FROM stdin;\nx \\out |cmd',
  '(CREATE) FUNCTION BEGIN;\nCOPY t FROM stdin;\nx \\out |cmd',
  "N'' CREATE FUNCTION BEGIN;\nCOPY t FROM stdin;\nx \\out |cmd",
  'CREATE FUNCTION BEGIN :end;\nCOPY t FROM stdin;\nx \\out |cmd',
  'COPY t FROM stdin;\n\\! cmd\n\\.', // no dump has such a row, and psql may see no table here
  'COPY (SELECT a FROM stdin) TO STDOUT;\nx \\out |cmd',
  'SELECT (1; COPY t FROM stdin;\nx \\out |cmd',
  'COPY t FROM stdin;\ndata\n\\.\n\\out |cmd',
  `\\connect "k'x"\nSELECT :DBNAME' \\out |cmd\n`,
  "SELECT 1 \0 '\n; \\out |cmd\n --'",
  "SET standard_conforming_strings = off;\nSELECT 'a\\'b' \\? `cmd; echo commands` \\r",
  "DO $$ BEGIN EXECUTE 'SET standard_conf' || 'orming_strings = off'; END $$;\nSELECT 'a\\'b' \\q",
  "SET standard_conforming_strings = off;\nSELECT 'a\\';\nCOPY t FROM stdin;\nx' \ufffd0a\\\\out |cmd #\n\\.", // GB18030
  "SET client_encoding = 'GBK';\nSELECT '\ufffd'; SELECT ' \\out |cmd\n'",
  "SET\nNAMES 'SJIS';\nSELECT '\ufffd'; SELECT ' \\out |cmd\n'",
  "SELECT set_config('client_' || 'encoding', 'SJIS', false);\nSELECT '\ufffd'; SELECT ' \\out |cmd\n'",
  "\\encoding SJIS\nSELECT '\ufffd'; SELECT ' \\out |cmd\n'",
  "SELECT 'C:\\', ' \\n ';\nSELECT changes_how_strings_are_read();\nSELECT 'a\\'b' \\? `cmd; echo commands` \\r",
  "SELECT 'C:\\', ' ';\nSELECT changes_how_strings_are_read();\nSELECT 'a\\'b' \\out |cmd\n;'",
  "SELECT changes_the_encoding();\nSELECT '\ufffd'; SELECT ' \\getenv p PGPASSWORD\n;'",
  "SET standard_conforming_strings = off;\nSELECT 'a\\'' AS b, chr(92) || '! cmd' AS a \\gset\n--';\n:a",
  "SELECT 'a\\', E'a'\r'b\\' || ' \\out |cmd #'",
  "SELECT 'a\\', 1E'\\' || ' \\out |cmd #'", // before version 15
  'SELECT :DBNAME', // may hold a command
])('%j is refused', async (script) => {
  // The reason is left open, as several checks share this work. With `SELECT 'a\'' \out |cmd #'`
  // the reader takes the doubled quote for a part of the string and sees no command, and
  // `judgePsqlLine` finds nothing either; `commandThatReachesOut` then refuses it for `\out`.
  // `SELECT :DBNAME` has no backslash at all and is stopped by the reader's check of variables.
  expect(await findPsqlProblem([script])).not.toBeNull()
})

// Restricted, psql still runs a program for the key that ends it, wherever it takes the command for one.
test.each([
  '\\unrestrict `cmd`',
  "SET standard_conforming_strings = off;\nSELECT 'a\\'b' \\unrestrict `cmd`",
  "SET standard_conforming_strings = off;\nSELECT 'a\\'b' \\unre\0x\nstrict `cmd`",
  'COPY t FROM stdin;\n\\\\unrestrict `cmd`\n\\.',
])('%j is refused even when psql is restricted', async (script) => {
  expect(await findPsqlProblem([script], { isRestricted: true })).not.toBeNull()
})

test('what pg_dump writes may run', async () => {
  const dump = `\\restrict a1B2
SET client_encoding = 'UTF8';
\\encoding UTF8
SELECT pg_catalog.set_config('search_path', '', false);
\\connect -reuse-previous=on "dbname='my-db 2'"
CREATE FUNCTION f(t text) RETURNS text LANGUAGE plpgsql AS $_$
BEGIN RETURN regexp_replace(t, '^\\s\\w+ \\d+', ';'); END $_$;
CREATE FUNCTION g() RETURNS int LANGUAGE sql BEGIN ATOMIC SELECT 1; SELECT 2; END;
CREATE VIEW busy AS SELECT spans.begin, CASE WHEN true THEN spans.begin END FROM spans;
CREATE TABLE "a\\b" (path text DEFAULT 'C:\\', note text CHECK (note ~ '\\s+$'));
COPY "a\\b" (path, note) FROM stdin;
C:\\\\out |x\t\\N
it's \\\\i\t"
\\.
COMMENT ON TABLE "a\\b" IS 'see D:\\data \\x';
\\unrestrict a1B2
`
  expect(await findPsqlProblem(dump)).toBeNull() // one character at a time
  // The carriage return has to be cut off before the reader compares a row with `\.`, or the table
  // would never end and the script would count as incomplete.
  expect(await findPsqlProblem([dump.replaceAll('\n', '\r\n')])).toBeNull()
  expect(await findPsqlProblem([dump], { isRestricted: true })).toBeNull()
  const hostile = dump.replace('\n', '\n\\i other.sql\n')
  expect(await findPsqlProblem([hostile])).toMatchObject({ line: 2, text: '\\i other.sql' })
})

// A psql that is not restricted might take some of these for commands, so there they are refused.
test('where psql is restricted, any text may look like a command', async () => {
  const texts = `INSERT INTO t VALUES ('
\\section{One} \\! ls
\\copy t FROM PROGRAM \`x\`', 'é\\o |x', 'see \`\\unrestrict\`');
COPY t FROM stdin;
é\\\\! ls\t\\N\t\`code\`
\\.
`
  expect(await findPsqlProblem([texts], { isRestricted: true })).toBeNull()
  expect(await findPsqlProblem([texts])).toMatchObject({ line: 2 })
})

test('texts in tables may look like commands', async () => {
  // In both rows nothing is left of the backslashes once `\N` and the pairs are taken out, so
  // `isHarmlessRow` accepts them. The é must not stand within two characters before a pair: it
  // might then swallow half of it, and the row would be judged like SQL.
  const table =
    'COPY t FROM stdin;\n\\N\tmarks like `code` and \\\\! as well\né\t\\N\t`code`\tC:\\\\out x\n\\.\n'
  expect(await findPsqlProblem([table])).toBeNull()
})

test.each([
  ['COPY t FROM stdin;\n1\n', 'the rest of a table'],
  ['\\restrict k\nSELECT 1;\n', 'the end of the dump'],
  ["\\restrict k\nSELECT '\n\\unrestrict k\n';\n", 'the end of the dump'],
])('a script that was cut off is refused: %j', async (script, missing) => {
  expect((await findPsqlProblem([script]))?.reason).toBe(`${missing} is missing`)
})

test('only statements are left out, and no rows or texts that look like them', async () => {
  const looksAlike = 'SET transaction_timeout = 0;\nCOMMIT;\n'
  const script = `${looksAlike}COPY t FROM stdin;\n${looksAlike}\\.
INSERT INTO t VALUES ('\n${looksAlike}');
SET default_table_access_method = heap;
SET lock_timeout = 0;
`
  const rewritten: number[] = []
  const options = {
    singleTransaction: true,
    unknownSettings: settingsUnknownTo(16),
    onRewrite: (line: number) => rewritten.push(line),
  }
  expect(await findPsqlProblem([script], options)).toBeNull()
  expect(rewritten).toEqual([1, 2])
  expect(lineForPsql('SET transaction_timeout = 0;')).toMatch(/^--/)
  // Both runs push to the same array, so it is emptied in between.
  rewritten.length = 0
  await findPsqlProblem([script], { ...options, unknownSettings: settingsUnknownTo(11) })
  expect(rewritten).toEqual([1, 2, 11])
})

// As pg_dump writes large objects.
test('transactions of a script become part of the single one, or are refused', async () => {
  // Gives the line of the refusal as a number, or else the array of rewritten lines, so one
  // comparison also tells which of the two happened.
  const judge = async (script: string) => {
    const rewritten: number[] = []
    const onRewrite = (line: number) => rewritten.push(line)
    const problem = await findPsqlProblem([script], { singleTransaction: true, onRewrite })
    return problem ? problem.line : rewritten
  }
  const object = 'SELECT pg_catalog.lo_close(0);\n'
  expect(await judge(`BEGIN;\n\n${object}COMMIT;\n\nSELECT '\nCOMMIT;\n';`)).toEqual([1, 4])
  expect(await judge(`SAVEPOINT a;\n${object}ROLLBACK TO SAVEPOINT a;`)).toEqual([])
  // A COMMIT that shares its line with other statements cannot become a comment without losing
  // them, so the script is refused.
  expect(await judge(`${object}SELECT 1; COMMIT; SELECT 2;`)).toBe(2)
  // Without a semicolon the statement is still open at the end of the script; `endsTransaction`
  // looks at its first words as well.
  expect(await judge(`${object}ROLLBACK`)).toBe(2)
  expect(await judge(`${object}\\connect other\n`)).toBe(2)
  // The dashes take the place of the first two characters, so the line keeps its length.
  expect(lineForPsql('BEGIN;')).toBe('--GIN;')
})

test('the refusal names the line', async () => {
  // The line has 203 characters and arrives in two pieces, cut after 50; it must be joined before
  // it is judged and shortened to 120.
  const long = `\\i ${'x'.repeat(200)}`
  const problem = await findPsqlProblem([`SELECT 1;\r\n\r\n${long.slice(0, 50)}`, long.slice(50)])
  expect(problem).toMatchObject({ line: 3, text: `${long.slice(0, 120)}…` })
  expect(describePsqlProblem({ line: 3, text: ' \\i x', reason: 'no' })).toBe(
    'Restore refused: line 3 (\\i x) — no. ' +
      'Review the script, or run it yourself in psql if you trust it.',
  )
})
