import { expect, test } from 'vitest'
import { userVariables } from './user-variables'

// After a lost connection, what is missed here stores NULL, and what is found without need is refused.
test.each<[string, string[], string[]]>([
  ['SET @a = 1, @b = @a + 1', ['@a', '@b'], []],
  ['SET @b = @b + 1', ['@b'], ['@b']],
  ['SELECT max(a) INTO @x FROM t', ['@x'], []],
  ['SELECT @rn := @rn + 1, n FROM t, (SELECT @rn := 0) r', ['@rn', '@rn'], []],
  ['CALL report(@total)', ['@total'], ['@total']],
  ['IF 1 > 0 THEN SET @a = 1; END IF', ['@a'], ['@a']],
  [`SELECT 5 INTO @'a b'`, ['@a b'], []],
  ['/*!40101 SET sql_mode = @old */', [], ['@old']],
  [`INSERT INTO t VALUES ('me@home', @@sql_mode)`, [], []],
  ['CREATE TRIGGER x BEFORE INSERT ON t FOR EACH ROW SET @s = @s + 1', [], []],
])('%s', (sql, sets, uses) => expect(userVariables(sql)).toMatchObject({ sets, uses }))
