/*
 * Gives `dangersOfSql` one statement and its engine per row and compares the codes it returns,
 * joined by spaces. Codes must therefore come in the expected order, and an extra or repeated one
 * fails the row.
 */
import { expect, test } from 'vitest'
import { dangersOfSql } from './dangers-of-sql'

// A WHERE counts only for the statement it belongs to: `DELETE FROM t RETURNING (SELECT 1 WHERE
// true)` is still `deleteAll`, as the condition sits in the subquery. A DELETE limited by
// something else, such as LIMIT or a join, gives `deleteWithoutWhere`. Words inside quoted names
// do not count, so the column `"drop a"` yields `newType` alone.
test.each([
  ['postgres', 'ALTER TABLE t ALTER COLUMN "drop a" SET DATA TYPE numeric(8, 2)', 'newType'],
  [
    'postgres',
    'ALTER TABLE t ALTER a TYPE int, DROP b, DROP CONSTRAINT c',
    'newType dropColumn dropConstraint',
  ],
  ['postgres', 'ALTER TABLE t ALTER a DROP DEFAULT, ALTER b DROP NOT NULL', 'dropDefault dropRule'],
  ['postgres', 'ALTER TABLE t SET ACCESS METHOD heap, RENAME a TO b', 'rename'],
  ['postgres', 'ALTER VIEW v RENAME TO w', 'rename'],
  ['postgres', 'DROP MATERIALIZED VIEW v', 'dropOther'],
  ['postgres', 'DELETE FROM t RETURNING (SELECT 1 WHERE true)', 'deleteAll'],
  ['postgres', 'DELETE FROM t WHERE id = 1', 'delete'],
  ['postgres', 'DO $$ BEGIN DELETE FROM t; END $$', 'other'],
  ['mysql', 'ALTER TABLE `t` MODIFY `price` INT NOT NULL, ADD c int', 'newType'],
  ['mysql', 'ALTER TABLE t ENGINE = BLACKHOLE', 'other'],
  ['mysql', 'ALTER IGNORE TABLE t ADD UNIQUE (a)', 'other'],
  ['mysql', 'ALTER TABLE t DROP PARTITION p', 'other'],
  ['mysql', 'SET STATEMENT max_statement_time = 1 FOR DROP DATABASE shop', 'dropAll'],
  ['mysql', 'DELETE FROM t LIMIT 5', 'deleteWithoutWhere'],
  ['mysql', 'DELETE a FROM a JOIN b ON a.id = b.id', 'deleteWithoutWhere'],
  ['postgres', 'DELETE FROM a USING b', 'deleteWithoutWhere'],
  ['postgres', 'DELETE FROM a USING b WHERE a.id = b.id', 'delete'],
  ['postgres', 'WITH old AS (SELECT 1 WHERE true) DELETE FROM t', 'deleteAll'],
  ['postgres', 'WITH old AS (SELECT 1) DELETE FROM t WHERE id IN (TABLE old)', 'delete'],
  [
    'postgres',
    'WITH d AS (DELETE FROM t WHERE id = 1 RETURNING *) INSERT INTO u SELECT * FROM d',
    'delete',
  ],
  ['postgres', 'WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d WHERE id = 1', 'deleteAll'],
  ['postgres', 'WITH x AS (SELECT 1) UPDATE t SET a = 1 WHERE id = 1', 'other'],
  ['mysql', 'REPLACE INTO t VALUES (1)', 'overwrite'],
  ['clickhouse', 'ALTER TABLE t ON CLUSTER c DROP PARTITION 1', 'other'],
  ['sqlite', 'UPDATE t SET a = (SELECT b FROM u WHERE true)', 'updateAll'],
  ['sqlite', 'UPDATE t SET a = 1 WHERE id = 1', ''],
])('on %s, %s: %s', (engine, sql, dangers) => {
  // Three actions in one ALTER TABLE give `newType dropColumn dropConstraint`, in the order they
  // are written.
  expect(dangersOfSql(sql, engine).join(' ')).toBe(dangers)
})
