/*
 * Holds the splitter to where statements begin and end, engine by engine. Scripts go through
 * `splitSqlStatements` as text in and list out, or through `splitSqlStatementRanges` where offsets
 * matter. Without an engine the text is read as PostgreSQL reads it, so the cases for MySQL,
 * SQLite and ClickHouse name theirs. The last test changes how a session reads backslashes, which
 * is kept outside the calls, and therefore has to put it back.
 */
import { readAsSession } from './sql-reading'
import { expect, test } from 'vitest'
import {
  isSingleSqlStatement,
  splitSqlStatementRanges,
  splitSqlStatements,
} from './split-statements'
import { unsupportedStatementReason } from './unsupported-statement-reason'

// An open parenthesis holds back the semicolon, but a surplus closing one is not counted, so
// `SELECT 1)` still ends. In 'a\'b' the backslash is a plain character: the string closes behind
// it, and the next quote opens one that swallows the rest. DELIMITER means nothing here without
// MySQL, hence the odd cut in the last row.
test.each<[string, string[]]>([
  ['', []],
  [' ;; -- note\n /* note */ ;', []],
  ['SELECT 1;; -- done', ['SELECT 1']],
  ['-- first\nSELECT 1 -- done', ['-- first\nSELECT 1 -- done']],
  ["SELECT ';'; SELECT $$;$$", ["SELECT ';'", 'SELECT $$;$$']],
  ["SELECT E'it\\'s;'; SELECT 2", ["SELECT E'it\\'s;'", 'SELECT 2']],
  ["SELECT 'a\\'b'; SELECT 1", ["SELECT 'a\\'b'; SELECT 1"]],
  ['SELECT 1 /* a /* b; */ c; */; SELECT 2', ['SELECT 1 /* a /* b; */ c; */', 'SELECT 2']],
  ['SELECT a$$; SELECT b$$', ['SELECT a$$', 'SELECT b$$']],
  ['SELECT (1; SELECT 2', ['SELECT (1; SELECT 2']],
  ['SELECT 1) ; SELECT 2', ['SELECT 1)', 'SELECT 2']],
  ['SELECT $a$ x; y', ['SELECT $a$ x; y']],
  ['SELECT 1; /* open', ['SELECT 1']],
  ['BEGIN; UPDATE t SET a = 1; COMMIT', ['BEGIN', 'UPDATE t SET a = 1', 'COMMIT']],
  [
    'CREATE TRIGGER t AFTER INSERT ON a BEGIN INSERT INTO b VALUES (1); END; SELECT 1',
    ['CREATE TRIGGER t AFTER INSERT ON a BEGIN INSERT INTO b VALUES (1); END', 'SELECT 1'],
  ],
  [
    'CREATE FUNCTION f() RETURNS int BEGIN ATOMIC SELECT CASE WHEN a THEN 1 END; END; SELECT 2',
    ['CREATE FUNCTION f() RETURNS int BEGIN ATOMIC SELECT CASE WHEN a THEN 1 END; END', 'SELECT 2'],
  ],
  [
    'DELIMITER //\nCREATE PROCEDURE p() BEGIN SELECT 1; END//\nDELIMITER ;',
    ['DELIMITER //\nCREATE PROCEDURE p() BEGIN SELECT 1', 'END//\nDELIMITER'],
  ],
])('%j is cut into %j', (sql, statements) => {
  expect(splitSqlStatements(sql)).toEqual(statements)
  // Exactly one is asked for, so a text of nothing but comments and semicolons is not single
  // either.
  expect(isSingleSqlStatement(sql)).toBe(statements.length === 1)
})

// The word before tells a keyword from a column: `end` behind SET, ELSE or an equals sign is a
// name. The open blocks go from "b" at BEGIN to "bc" at CASE, back to "b" at the END behind `ELSE
// end`, and to none at the last END.
test('in a trigger of SQLite, columns may be called as its words', () => {
  const trigger = `CREATE TRIGGER t AFTER UPDATE OF begin, end ON a WHEN NEW.end BEGIN
    UPDATE b SET end = CASE begin WHEN 1 THEN 2 ELSE end END, begin = 3 WHERE id = end;
    DELETE FROM b WHERE begin IS NULL; END`
  expect(splitSqlStatements(`${trigger}; SELECT 1`, 'sqlite')).toEqual([trigger, 'SELECT 1'])
})

// END closes a block before the next word is known. In `END IF` the IF then puts it back: "b",
// none, "b" again. `END CASE` keeps it closed, as the CASE did open one, and so does `END FOR
// UPDATE`, where FOR belongs to the SELECT.
test.each([
  'CREATE PROCEDURE p() BEGIN IF 1 THEN SELECT 1; END IF; SELECT 2; END',
  'CREATE PROCEDURE p() BEGIN a: LOOP LEAVE a; END /* of */ LOOP a; WHILE 0 DO DO 1; END WHILE; END',
  'CREATE PROCEDURE p() BEGIN REPEAT DO 1; UNTIL 1 END REPEAT; FOR i IN 1..2 DO DO i; END FOR; END',
  'CREATE PROCEDURE p() BEGIN CASE 1 WHEN 1 THEN BEGIN END; IF 1 THEN DO 1; END IF; END CASE; END',
  'CREATE PROCEDURE p() BEGIN SELECT 1 FROM t WHERE CASE WHEN a THEN 1 END FOR UPDATE; END',
  'CREATE PROCEDURE p() BEGIN SELECT CASE WHEN a THEN 1 END, IF(a, 1, 2); END',
  'CREATE OR REPLACE TRIGGER t BEFORE INSERT ON a FOR EACH ROW BEGIN SET NEW.end = @begin; END',
  'CREATE DEFINER = root@localhost FUNCTION f() RETURNS int BEGIN RETURN 1; END',
  'CREATE DEFINER=`a`@`%` EVENT e ON SCHEDULE EVERY 1 DAY DO BEGIN DO 1; END',
  'CREATE DEFINER=`a`@`%` VIEW event AS SELECT begin FROM t',
  'CREATE PROCEDURE p() BEGIN SELECT begin, end FROM t WHERE end > begin; UPDATE t SET end = 1; END',
  'CREATE PROCEDURE p() BEGIN IF 1 THEN DO 1; ELSE BEGIN DO CASE WHEN end THEN end ELSE end END; END; END IF; END',
  'BEGIN NOT ATOMIC DECLARE a int; BEGIN /* b */ DO 1; END; END',
  'SET STATEMENT max_statement_time = 1, sort_buffer_size = (1) FOR CREATE PROCEDURE p() b: BEGIN DO 1; END',
  'IF (a) > 1 THEN DO IF(1, 2, 3); ELSEIF 2 THEN DO 1; ELSE IF (b) THEN DO 1; END IF; END IF',
  'WHILE @i < 3 DO SET @i = @i + 1; IF @i = 2 THEN DO 1; END IF; END WHILE',
  'FOR i IN 1..3 DO SELECT i FROM t FOR UPDATE; FOR j IN 1..2 DO DO j; END FOR; END FOR',
  "REPEAT SET @i = @i + 1; DO REPEAT('x', 3); UNTIL @i > 5 END REPEAT",
  'CASE 1 WHEN 1 THEN SELECT CASE WHEN 2 THEN IF(1, 2, 3) END; ELSE BEGIN DO 1; END; END CASE',
  'IF 1 THEN BEGIN DECLARE a int; SET a = CASE WHEN 1 THEN if(1, 2, 3) ELSE 2 END; END; END IF',
])('on MySQL, %s is whole and ends there', (definition) => {
  const script = `${definition}; DROP TABLE t`
  // The DROP behind it shows both mistakes: a block left open would swallow it, and one closed too
  // early would cut the definition into more pieces.
  expect(splitSqlStatements(script, 'mysql')).toEqual([definition, 'DROP TABLE t'])
})

// A DELIMITER line belongs to no statement, and what follows starts afresh behind it. Under
// another delimiter a semicolon still cuts, as in `SET a = 1; DO 2//`, except within a routine.
test.each([
  [
    'SELECT 1;\n-- of a dump\nDELIMITER ;;\n/*!50003 CREATE*/ /*!50003 TRIGGER a BEGIN DO 1; END */;;\nDELIMITER ;\nSELECT 2',
    ['SELECT 1', '/*!50003 CREATE*/ /*!50003 TRIGGER a BEGIN DO 1; END */', 'SELECT 2'],
  ],
  [
    "delimiter $$\r\nCREATE PROCEDURE p() BEGIN SELECT '$$;'; END$$\r\nDO 1 $$ delimiter ;\r\nDO 2; DO 3",
    ["CREATE PROCEDURE p() BEGIN SELECT '$$;'; END", 'DO 1', 'DO 2', 'DO 3'],
  ],
  [
    `DELIMITER //
     CREATE TRIGGER a BEFORE INSERT ON t FOR EACH ROW IF NEW.a THEN SET NEW.b = 1; END IF//
     SET STATEMENT max_statement_time = 1 FOR CREATE TRIGGER a BEFORE INSERT ON t FOR EACH ROW
       FOR i IN 1..2 DO DO 1; END FOR//
     BEGIN NOT ATOMIC DO 1; END//
     SET a = 1; DO 2//`,
    [
      'CREATE TRIGGER a BEFORE INSERT ON t FOR EACH ROW IF NEW.a THEN SET NEW.b = 1; END IF',
      `SET STATEMENT max_statement_time = 1 FOR CREATE TRIGGER a BEFORE INSERT ON t FOR EACH ROW
       FOR i IN 1..2 DO DO 1; END FOR`,
      'BEGIN NOT ATOMIC DO 1; END',
      ...['SET a = 1', 'DO 2'],
    ],
  ],
  // Each is judged by itself: a DROP must not hide behind a SELECT.
  ['DELIMITER //\nSELECT a$$; DROP TABLE b // DO 1', ['SELECT a$$', 'DROP TABLE b', 'DO 1']],
])('on MySQL, %j is cut where its client would', (script, statements) => {
  expect(splitSqlStatements(script, 'mysql')).toEqual(statements)
})

// `dataStart` counts from the start of the statement, not of the script, and points right behind
// the name of the format: 33 is the line break after CSV. The column called format is passed over
// because it stands in parentheses.
test.each([
  ['INSERT INTO t (format) FORMAT CSV\n1,a; b\n2,"\t', 33],
  ['/* x */ insert into t SETTINGS a = 1 format TSV 1;2 ', 47],
])('the rows of %j stay whole', (insert, dataStart) => {
  const [, statement, ...more] = splitSqlStatementRanges(`SELECT 1;${insert}`, 'clickhouse')
  expect(statement).toMatchObject({ text: insert, dataStart })
  expect(more).toEqual([])
})

// Here no rows follow FORMAT: Values is written as SQL, SELECT is no name of a format, a semicolon
// comes right after CSV, or the statement is no INSERT.
test.each([
  'INSERT INTO t FORMAT Values (1)',
  'INSERT INTO format SELECT 1',
  'INSERT INTO t SELECT 1 FORMAT CSV',
  'SELECT 1 FORMAT CSV',
])('%s ends at its semicolon', (sql) => {
  expect(splitSqlStatements(`${sql}; SELECT 2`, 'clickhouse')).toEqual([sql, 'SELECT 2'])
})

test('the lines around a dump that restrict psql are no SQL', () => {
  const dump = `-- Dump\n\n\\restrict k9\r\n\n-- of a\nSET a = 1;\nSELECT '\n\\restrict b\n';\n\\unrestrict k9\n`
  expect(splitSqlStatements(dump, 'postgres')).toEqual([
    '-- of a\nSET a = 1',
    `SELECT '\n\\restrict b\n'`,
  ])
  // Two words behind the command do not fit the pattern for such a line, so it stays a statement.
  expect(splitSqlStatements('\\restrict a b; SELECT 1')).toEqual(['\\restrict a b', 'SELECT 1'])
})

test('offsets lead back to the text', () => {
  // Offsets count UTF-16 units, as `slice` does: the emoji takes two, which puts the end of the
  // first statement at 11.
  expect(splitSqlStatementRanges("SELECT '🙂' ;\n SELECT 2 ")).toEqual([
    { text: "SELECT '🙂'", start: 0, end: 11 },
    { text: 'SELECT 2', start: 15, end: 23 },
  ])
})

test('a string of MySQL cannot smuggle in a statement, and its dumps keep what they hold in comments', () => {
  const update = "UPDATE t SET a = 'x\\'; DELETE FROM t; -- ' WHERE id = 1"
  expect(splitSqlStatements(`${update}; SELECT 5--1; SELECT 2 # it's`, 'mysql')).toEqual([
    update,
    'SELECT 5--1',
    "SELECT 2 # it's",
  ])
  // A comment that the server executes counts as code; as a plain comment it would yield no
  // statement at all.
  const trigger = '/*!50003 CREATE TRIGGER t BEFORE INSERT ON a FOR EACH ROW SET b = 1 */'
  expect(splitSqlStatements(`${trigger};`, 'mysql')).toEqual([trigger])
})

test.each([
  ['\\dt', 'psql meta-commands'],
  ["/* a /* b */ */ \\copy t from 'f'", 'psql meta-commands'],
  ['copy t (a) from stdin with csv', 'COPY … FROM STDIN'],
  ['COPY (SELECT 1) TO STDOUT', 'COPY … TO STDOUT'],
  ["COPY t TO '/tmp/t.csv'", 'none'],
  ["SELECT 'copy from stdin'", 'none'],
])('%s cannot be run because of %s', (statement, reason) => {
  expect(unsupportedStatementReason(statement) ?? 'none').toContain(reason)
})

test('a session may read backslashes in another way than its engine usually does', () => {
  const texts = (sql: string, engine: string) =>
    splitSqlStatements(sql, engine).map((text) => text.trim())
  const escaped = String.raw`SELECT 'it\'s; x'; SELECT 2`
  const plain = String.raw`SELECT 'C:\'; SELECT ';'`
  try {
    readAsSession('postgres', true)
    expect(texts(escaped, 'postgres')).toEqual([String.raw`SELECT 'it\'s; x'`, 'SELECT 2'])
    readAsSession('mysql', false)
    expect(texts(plain, 'mysql')).toEqual([String.raw`SELECT 'C:\'`, `SELECT ';'`])
    expect(texts(plain, 'postgres')).toHaveLength(2) // as usual again
  } finally {
    // In `finally`, so that a failed expectation cannot leave the changed reading to whatever is
    // split next.
    readAsSession('mysql', undefined)
  }
})
