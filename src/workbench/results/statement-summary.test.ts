import { expect, test } from 'vitest'
import { formatDuration } from '../base/format-duration'
import { commandBadge, commandDetail, commandTitle } from './statement-summary'

test.each<[string | undefined, string | undefined, string]>([
  ['CREATE', '-- new\n/* view */ create  or replace view v as select 1', 'CREATE VIEW'],
  [undefined, 'drop table if exists t', 'DROP TABLE'],
  ['CREATE', 'create unique index i on t (a)', 'CREATE UNIQUE INDEX'],
  ['CREATE', 'CREATE OR REPLACE TEMP VIEW v AS SELECT 1', 'CREATE'],
  ['SELECT', 'CREATE TABLE t AS SELECT 1', 'SELECT'],
  [undefined, 'update t set a = 1', 'OK'],
  [undefined, '-- nothing else', 'OK'],
])('%s: %s', (command, sql, title) => {
  expect(commandTitle(command, sql)).toBe(title)
})

test('counts belong to statements that touch rows', () => {
  expect(commandBadge({ command: 'insert ', rowCount: 1204 })).toBe(
    `INSERT ${(1204).toLocaleString()}`,
  )
  expect(commandDetail('UPDATE', 1)).toBe('1 row affected')
  expect(commandDetail('INSERT', 6, 'clickhouse')).toContain('6 rows written, materialized views')
  expect(commandDetail('DELETE', 0, 'clickhouse')).not.toContain('0') // it never counts them
  expect(commandDetail('SELECT', 2)).toBe('2 rows')
  expect(commandDetail('CREATE', 0)).toBe('Query executed successfully')
  expect(commandDetail('ROLLBACK', 0, 'postgres', 'rollback')).toBe('Query executed successfully')
  expect(commandDetail('ROLLBACK', 0, 'postgres', '-- all\ncommit;')).toMatch(/^Nothing was saved/)
})

test.each([
  [-1, '–'],
  [999.4, '999 ms'],
  [1_000, '1s'],
  [1_999.7, '2s'],
  [59_999, '59s 999 ms'],
  [60_004, '1m 4 ms'],
  [3_723_004, '62m 3s 4 ms'],
])('%s ms', (duration, text) => {
  expect(formatDuration(duration)).toBe(text)
})
