import { expect, test } from 'vitest'
import { sessionValues } from './session-values'

// What is missed stores NULL after a lost connection, and what is found without need is refused there.
test.each<[string, string[]]>([
  ['UPDATE t SET a = @a, b = LAST_INSERT_ID()', ['last_insert_id()', '@a']],
  ['UPDATE seq SET id = LAST_INSERT_ID(id + 1)', []],
  ['SET @a = 1, @b = @a + 1', []],
  ['SET @b = @a + 1', ['@a']],
  ['BEGIN NOT ATOMIC SET @a = 1; INSERT INTO t VALUES (@a, @b); END', ['@b']],
  [`UPDATE t SET a = @'a'`, ['@`a`']],
  ['/*!40101 SET sql_mode = @old */', ['@old']],
  ['SELECT max(a) INTO @x FROM t', []],
  ['SELECT @rn := @rn + 1, n FROM t, (SELECT @rn := 0) r', []],
  ['PREPARE s FROM @sql', ['@sql']],
  [`INSERT INTO t VALUES ('me@home', @@sql_mode)`, []],
  [`GRANT SELECT ON x TO 'a'@'localhost'`, []],
  ['CREATE TRIGGER x BEFORE INSERT ON t FOR EACH ROW SET @s = @s + 1', []],
])('%s', (sql, expected) => expect(sessionValues(sql, 'mysql').uses).toEqual(expected))
