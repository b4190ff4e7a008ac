import { expect, test } from 'vitest'
import { sessionValues } from './session-values'

// What is missed stores NULL after a lost connection, and what is found without need is refused there.
test.each<[string, string[]]>([
  ['UPDATE t SET a = @a, b = LAST_INSERT_ID()', ['last_insert_id()', '@a']],
  ['UPDATE seq SET id = LAST_INSERT_ID(id + 1)', []],
  ['SET @a = 1, @b = @a + 1', []],
  ['SET @b = @a + 1', ['@a']],
  ['BEGIN NOT ATOMIC SET @a = 1; INSERT INTO t VALUES (@a, @b); END', ['@b']],
  ['IF (@a > 1) THEN SET @b = 1; ELSEIF @c THEN SET @b = 2; END IF', ['@a', '@c']],
  ['WHILE @a < 3 DO CASE @b WHEN 1 THEN SELECT @c; END CASE; END WHILE', ['@a', '@b', '@c']],
  ['FOR i IN 1..3 DO LOOP SET @a = IF(@b, 1, 2); END LOOP; END FOR', ['@b']],
  [`UPDATE t SET a = @'a'`, ['@`a`']],
  ['/*!40101 SET sql_mode = @old */', ['@old']],
  ['SELECT max(a) INTO @x FROM t', []],
  ['SELECT @rn := @rn + 1, n FROM t, (SELECT @rn := 0) r', []],
  ['PREPARE s FROM @sql', ['@sql']],
  ['UPDATE t SET a = @@`identity`', ['@@`identity`']],
  [`INSERT INTO t VALUES ('me@home', @@sql_mode)`, []],
  [`GRANT SELECT ON x TO 'a'@'localhost'`, []],
  ['CREATE TRIGGER x BEFORE INSERT ON t FOR EACH ROW SET @s = @s + 1', []],
])('%s', (sql, expected) => expect(sessionValues(sql, 'mysql').uses).toEqual(expected))

// The quotes are dropped before the pattern for the function is tried, and only where empty
// parentheses follow, so that a quoted column of that name stays a column.
test('SQLite finds a function by its name in quotes too', () => {
  const { uses } = sessionValues('INSERT INTO t VALUES ("last_insert_rowid"())', 'sqlite')
  expect(uses).toEqual(['last_insert_rowid()'])
})
