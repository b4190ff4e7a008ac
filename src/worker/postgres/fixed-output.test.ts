// Sessions whose settings write values in other forms, or texts in other bytes.

import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  type PostgresServer,
} from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'
import { openRows } from '../../shared/results/open-rows'

/**
 * The order counts: the check with SHOW further down takes the first three, so bytea_output has to
 * stay last.
 */
const OWN_FORMS = {
  DateStyle: 'SQL, DMY',
  IntervalStyle: 'sql_standard',
  extra_float_digits: '0',
  bytea_output: 'escape',
}
const VALUES = `SELECT d, ARRAY[d], i, f, b FROM kept`
/**
 * As float8, 0.1 + 0.2 is 0.30000000000000004 with all its digits. With extra_float_digits at 0
 * the server writes 15 significant digits, hence the 0.3 in the copy for the user.
 */
const FIXED = ['2026-04-03', '{2026-04-03}', '-1 days +02:03:00', 0.30000000000000004, '\\x00ff']
const OF_USER = FIXED.with(3, 0.3) // with the digits that the user's setting leaves

let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())

describe.each<PostgresServer>(['postgres15', 'postgres18'])('on %s', (server) => {
  let database: string
  let connectionGen: number
  const connect = async (settings = {}) => {
    const reply = await worker.ask('connect', {
      config: postgresConfig(server, database, settings),
    })
    connectionGen = reply.connectionGen!
  }
  const rowsOf = async (sql: string, options = {}) => (await worker.query(sql, options)).rows
  const sideRead = async (sql: string, timeoutMs?: number) =>
    openRows((await worker.ask('sidebandQuery', { sql, timeoutMs, readsTables: true })).result).rows
  // Returns the exported text without the byte order mark and the last line end, so that a single
  // row can be compared as a plain line. The file is removed since the next export uses the same
  // path.
  const exported = async (sql: string, { isOfTable = false } = {}) => {
    const filePath = join(tmpdir(), `${database}.csv`)
    await worker.ask('exportQuery', {
      sql,
      isOfTable,
      format: 'csv',
      filePath,
      csv: { header: false },
    })
    const text = readFileSync(filePath, 'utf8')
    rmSync(filePath)
    return text.replace('\uFEFF', '').trimEnd()
  }
  const setAll = (scope: string) =>
    Object.entries(OWN_FORMS).map(([name, value]) => `${scope} SET ${name} = '${value}'`)

  beforeAll(async () => {
    database = await createPostgresDatabase(server)
    const sql = `CREATE TABLE kept (d date, i interval, f float8, b bytea);
      INSERT INTO kept VALUES ('2026-04-03', '-1 day +02:03', 0.1::float8 + 0.2, '\\x00ff');
      CREATE TABLE texts (id int PRIMARY KEY, text text);
      CREATE FUNCTION note() RETURNS int LANGUAGE sql AS
        $$ INSERT INTO texts SELECT 9, d::text FROM kept RETURNING id $$`
    await runOnPostgres(server, database, sql)
  })

  test.each(['the session', 'the database', 'an open transaction'])(
    'values come in the same forms whatever %s says',
    async (whose) => {
      const ofDatabase = setAll(`ALTER DATABASE ${database}`).join(';')
      // Defaults of a database reach a session when it starts, so they are set before connecting.
      // In the third case BEGIN comes before the SETs, which then belong to the open transaction.
      if (whose === 'the database') await runOnPostgres(server, database, ofDatabase)
      await connect()
      if (whose === 'an open transaction') await worker.query('BEGIN')
      if (whose !== 'the database') for (const sql of setAll('')) await worker.query(sql)

      const own = await rowsOf('SHOW DateStyle')
      expect(own).toEqual([['SQL, DMY']])
      // The same rows as a DELETE would remove.
      expect(await rowsOf(`${VALUES} WHERE d::text = '03/04/2026'`)).toEqual([OF_USER])
      expect(await rowsOf(VALUES, { internal: true })).toEqual([FIXED])
      // The export puts an apostrophe before the interval, which starts with a minus sign. The
      // user's own statement gives 0.3 here, the content of a table all 17 digits.
      const line = `2026-04-03,{2026-04-03},'-1 days +02:03:00,0.3,\\x00ff`
      expect(await exported(VALUES)).toBe(line)
      expect(await exported(VALUES, { isOfTable: true })).toBe(
        line.replace('0.3', '0.30000000000000004'),
      )
      await worker.query('BEGIN')
      await worker.query(`DECLARE c CURSOR WITH HOLD FOR ${VALUES}`)
      expect(await rowsOf('FETCH ALL FROM c')).toEqual([OF_USER])
      if (whose === 'the database') {
        expect([await sideRead(VALUES), await sideRead(VALUES, 5_000)]).toEqual([[FIXED], [FIXED]])
      }

      // What is stored follows the user's settings, and these are as they were.
      await rowsOf('SELECT note()')
      // Day first, as DMY has it: 2026-04-03 here would mean that the fixed DateStyle had been in
      // force while note() stored its text.
      expect(await rowsOf(`SELECT text FROM texts WHERE id = 9`)).toEqual([['03/04/2026']])
      // In the third case a rollback would undo the SETs made in the transaction, and the SHOWs
      // below would fail.
      await worker.ask('commitTxn', {})
      // Otherwise the next case would insert id 9 a second time, which the primary key refuses.
      await worker.query('DELETE FROM texts')
      for (const [name, value] of Object.entries(OWN_FORMS).slice(0, 3)) {
        expect(await rowsOf(`SHOW ${name}`)).toEqual([[value]])
      }
      // Else these defaults would still hold for the sessions of the tests that follow.
      await runOnPostgres(server, database, `ALTER DATABASE ${database} RESET ALL`)
    },
  )

  test('values of every style are written as a session without one writes them', async () => {
    // In Berlin summer time ends on 2026-10-25, so 02:30+02 and 02:30+01 are both 02:30 on the
    // clock, and the offset alone tells them apart. In 1850 the offset there has seconds,
    // +00:53:28. Texts that merely look like dates must come back untouched.
    const values = `SELECT date '2026-04-03', date '0044-03-15 BC', date 'infinity', date '12026-04-03',
      timestamp '2026-04-03 12:00:00.5', timestamp '0044-03-15 12:00 BC', timestamptz '2026-04-03 12:00',
      timestamptz '2026-10-25 02:30+02', timestamptz '2026-10-25 02:30+01', timestamptz '1850-01-01 12:00',
      ARRAY[timestamp '2026-04-03 12:00:00.5', NULL], daterange('2026-04-03', '2026-05-01'),
      tstzrange('2026-04-03', NULL), ROW(date '2026-04-03', timestamptz '2026-04-03', 'on 03/04/2026'),
      (SELECT k FROM kept k), text '03/04/2026',
      interval '1 year 2 mons', interval '-1 day +02:03:04.5', interval '0', interval '3 days',
      interval '1 year 2 mons -3 days +04:05:06', interval '-1 year -2 mons -3 days -04:05:06.7',
      interval '-0.5 sec', interval '1 day -1 sec', interval '25 hours',
      ARRAY[interval '1 mon 1 day', interval '1 day', interval '2 hours'],
      '[2:3]={1 day,02:00}'::interval[], bytea 'a\\\\b', bytea '\\x00ff', ARRAY[bytea '\\x00ff', NULL, 'a']
      ${server === 'postgres18' ? `, interval 'infinity', ARRAY[interval '-infinity']` : ''}`
    for (const zone of [
      'Europe/Berlin',
      'America/New_York',
      'Asia/Kathmandu',
      '<+03>-3',
      '+05:30',
    ]) {
      await connect()
      await worker.query(`SET TimeZone = '${zone}'`)
      const [plain] = await rowsOf(values)
      for (const dateStyle of [
        'SQL, MDY',
        'SQL, DMY',
        'Postgres, MDY',
        'Postgres, DMY',
        'German',
      ]) {
        await worker.query(`SET DateStyle = '${dateStyle}'`)
        expect((await rowsOf(values))[0]).toEqual(plain)
      }
      await worker.query(`SET bytea_output = 'escape'`)
      // DateStyle is still German here, so dates and intervals are rewritten together. The whole
      // row k, which holds an interval and bytes, is left out of the statement and, as index 14,
      // out of the expected values.
      for (const style of ['sql_standard', 'postgres_verbose', 'iso_8601']) {
        await worker.query(`SET IntervalStyle = '${style}'`)
        expect((await rowsOf(values.replace('(SELECT k FROM kept k), ', '')))[0]).toEqual(
          plain!.toSpliced(14, 1),
        )
      }
    }
  })

  test('the session says how it reads backslashes', async () => {
    await connect({ bootstrapSql: 'SET standard_conforming_strings = off' })
    // With the setting off, \' is a quote within the text, so the semicolon belongs to the text
    // too and this is one statement.
    expect(await worker.query(String.raw`SELECT 'it\'s; x'`)).toMatchObject({
      rows: [["it's; x"]],
      backslashEscapes: true,
    })
    const after = await worker.query('SET standard_conforming_strings = on')
    expect(after).not.toHaveProperty('backslashEscapes')
  })

  test('texts stay whole when the client encoding is changed', async () => {
    const text = 'José Müller, 5 €, łódź 🎈'
    await connect()
    for (const change of [
      `SET client_encoding = 'LATIN1'`,
      `SELECT set_config('client_encoding', 'SQL_ASCII', false)`,
      'BEGIN',
    ]) {
      await worker.query(change)
      const updates = [
        { sql: 'INSERT INTO texts VALUES (1, $1)', params: [text], kind: 'insert' as const },
      ]
      await worker.ask('commitEditBatch', { connectionGen, updates })
      // The worker sets the encoding back before a statement, so the change is repeated to come
      // right before the read as well. SET LOCAL needs the transaction that BEGIN has opened.
      await worker.query(change === 'BEGIN' ? `SET LOCAL client_encoding = 'LATIN1'` : change)
      // Wrong bytes on the way in and out could cancel out, so the server counts the characters
      // too: é stored as two LATIN1 characters would add one. The spread counts the emoji as one,
      // where length gives two. Deleting frees id 1 for the next round.
      expect(await rowsOf('DELETE FROM texts RETURNING text, char_length(text)')).toEqual([
        [text, [...text].length],
      ])
    }
    await worker.ask('rollbackTxn', {})
  })
})
