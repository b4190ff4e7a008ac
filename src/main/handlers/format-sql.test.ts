import { beforeAll, describe, expect, test } from 'vitest'
import { createClickhouseDatabase, runOnClickhouse } from '../../../tests/support/clickhouse'
import { createMariaDbDatabase, runOnMariaDb } from '../../../tests/support/mariadb'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { formatSql } from './format-sql'

test.each(['postgres', 'mysql', 'sqlite', 'duckdb', 'clickhouse'] as const)(
  'variables stay variables on %s',
  async (engine) => {
    const formatted = await formatSql("SELECT $a FROM t WHERE id=:id AND :b < :'c'", engine)
    expect(formatted).toBe("SELECT\n  $a\nFROM\n  t\nWHERE\n  id = :id\n  AND :b < :'c'")
  },
)

test('casts, slices and bodies hold no variables', async () => {
  const formatted = await formatSql('select x::int, a[1:n], $f$ :b $f$')
  expect(formatted.split('\n  ')).toEqual(['SELECT', 'x::int,', 'a[1:n],', '$f$ :b $f$'])
})

test('a remark stays behind its statement, or above the next one', async () => {
  const sql =
    'delete from a; -- the first\ndelete from b; /* all */ -- of it\n\n-- c too\ndelete from c; /* d */ ' +
    'delete from d; -- done'
  const table = (name: string) => `DELETE FROM ${name};`
  expect(await formatSql(sql)).toBe(
    `${table('a')} -- the first\n\n${table('b')} /* all */ -- of it\n\n-- c too\n${table('c')}\n\n/* d */\n` +
      `${table('d')} -- done`,
  )
})

test('lines for psql stay as they are, and so does a script with data', async () => {
  const script = "\\set day 'today'\nselect 1;\n  \\echo done, select it\nselect 2\n\\gx"
  expect(await formatSql(script)).toBe(
    "\\set day 'today'\nSELECT\n  1;\n\n\\echo done, select it\nSELECT\n  2\n  \\gx",
  )
  const data = 'copy t from stdin;\n1\tselect  a\n\\.\n\\echo done'
  expect(await formatSql(data)).toBe(data)
})

test.each([
  ['clickhouse', 'type'],
  ['postgres', 'lock'],
] as const)('on %s the column %s begins no clause', async (engine, name) => {
  expect(await formatSql(`SELECT ${name}, level FROM t`, engine)).toBe(
    `SELECT\n  ${name},\n  level\nFROM\n  t`,
  )
})

test('keywords for ClickHouse stay as they were typed, since names look like them', async () => {
  const sql =
    'with source as (select 1 as a) SELECT a, s.order key From source s order by order desc'
  const formatted = await formatSql(sql, 'clickhouse')
  expect(formatted).toContain('\n')
  expect(formatted.replace(/\s+/g, ' ')).toBe(sql.replace('(', '( ').replace(')', ' )'))
})

test.each([
  ['truncate option;', 'TRUNCATE option;'],
  ['drop table if exists system', 'DROP TABLE IF EXISTS system'],
  [
    'with window as (select 1) select * from window',
    'WITH window AS ( SELECT 1 ) SELECT * FROM window',
  ],
  ['alter table a rename to function', 'ALTER TABLE a RENAME TO function'],
  ['rename table a to option', 'RENAME TABLE a TO option'],
  ['truncate table a; explain update a set b = 1', 'TRUNCATE TABLE a; EXPLAIN UPDATE a SET b = 1'],
])('tables of MySQL, whose case counts, keep their names: %s', async (sql, expected) => {
  expect((await formatSql(sql, 'mysql')).replace(/\s+/g, ' ')).toBe(expected)
})

describe('a new layout says the same to the server', () => {
  const run: Partial<Record<ConnectionEngine, (sql: string) => Promise<unknown>>> = {}

  beforeAll(async () => {
    const postgres = await createPostgresDatabase('postgres18')
    run.postgres = (sql) => runOnPostgres('postgres18', postgres, sql)
    await run.postgres(`
      CREATE FUNCTION twice(int, int) RETURNS int LANGUAGE sql AS 'SELECT $1 * $2 * 2';
      CREATE OPERATOR *= (LEFTARG = int, RIGHTARG = int, FUNCTION = twice);
      CREATE OPERATOR ?@> (LEFTARG = int, RIGHTARG = int, FUNCTION = twice);
      CREATE OPERATOR <<->> (LEFTARG = int, RIGHTARG = int, FUNCTION = twice)`)
    const mysql = await createMariaDbDatabase()
    run.mysql = (sql) => runOnMariaDb(mysql, sql)
    await run.mysql('CREATE TABLE `groups` (`key` int, count int, Name text)')
    await run.mysql("INSERT INTO `groups` VALUES (1, 2, 'a')")
    const clickhouse = await createClickhouseDatabase()
    run.clickhouse = (sql) => runOnClickhouse(clickhouse, sql)
  })

  test('no name for ClickHouse becomes another one, whichever keyword it is', async () => {
    const words =
      'select from where and or in is as join left any using group order by union case when then end with like ' +
      'limit format final array desc interval values set over source name type date key table index to column'
    for (const word of words.split(' ')) {
      const sql = `with ${word} as (select 1 as ${word}, 2 as b) select b, ${word} from ${word} where ${word} in (1)
        group by b, ${word} order by ${word} format JSONEachRow`
      const answer = await run.clickhouse!(sql).catch(() => undefined)
      if (answer)
        expect(await run.clickhouse!(await formatSql(sql, 'clickhouse')), word).toEqual(answer)
    }
  })

  test.each<[ConnectionEngine, string]>([
    [
      'clickhouse',
      `select name, database, table as key from system.columns order by key, name limit 3`,
    ],
    [
      'clickhouse',
      `select map('a', 1)['a'], tuple(1, 'b').2, [1, 2][1], 1 ? 2 : 3 as rows format JSONEachRow`,
    ],
    [
      'mysql',
      'select groups.`key`, Name as end from groups where count in (1, 2) order by end desc',
    ],
    [
      'mysql',
      `select case when count = 2 then 'a''b' end, count(*), 5--1, @x := 1 from groups -- all`,
    ],
    [
      'postgres',
      `select 2*-3, - -1, 'a'||'b', (array[1, 2])[1], b'1', 1.5e-1, .5 /* half */ as value`,
    ],
    ['postgres', `select '{"a": 1}'::jsonb->>'a', e'it\\'s', $$ b  c $$, interval '1 day'`],
  ])('%s: %s', async (engine, sql) => {
    const formatted = await formatSql(sql, engine)
    expect(formatted).not.toBe(sql)
    expect(await run[engine]!(formatted)).toEqual(await run[engine]!(sql))
  })

  // The formatter would take these apart, or put together what belongs apart.
  test.each<[ConnectionEngine, string]>([
    ['postgres', 'select 1 *= 2'],
    ['postgres', 'select 1 ?@> 2'],
    ['postgres', 'select 1 <<->> 2'],
    ['postgres', `select n'x'`],
    ['postgres', `select 'a'\n'b'`],
    ['mysql', `insert into groups (count) select count (1) from groups`],
  ])('%s keeps its layout: %s', async (engine, sql) => {
    expect(await formatSql(sql, engine)).toBe(sql)
    await run[engine]!(sql)
  })
})
