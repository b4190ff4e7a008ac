// Sessions whose settings write values in other forms, or texts in other bytes.

import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  type PostgresServer,
} from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'
import { openRows } from '../../shared/results/open-rows'

/**
 * Each of these makes the server write a value of `VALUES` differently from `USUAL`.
 */
const OWN_FORMS = {
  DateStyle: 'SQL, DMY',
  IntervalStyle: 'sql_standard',
  extra_float_digits: '0',
  bytea_output: 'escape',
}
const VALUES = `SELECT d, ARRAY[d], i, f, b FROM kept`
/**
 * The fraction shows all its digits only when `extra_float_digits` is at least 1; with 0 it would
 * come as 0.3. The bytes are in hex, where `escape` would write them in octal.
 */
const USUAL = ['2026-04-03', '{2026-04-03}', '-1 days +02:03:00', 0.30000000000000004, '\\x00ff']

let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())

describe.each<PostgresServer>(['postgres15', 'postgres18'])('on %s', (server) => {
  let database: string
  let connectionGen: number
  // Connects the shared worker anew and keeps the generation, which `commitEditBatch` has to be
  // given.
  const connect = async (settings = {}) => {
    const reply = await worker.ask('connect', {
      config: postgresConfig(server, database, settings),
    })
    connectionGen = reply.connectionGen!
  }
  const rowsOf = async (sql: string) => (await worker.query(sql)).rows

  beforeAll(async () => {
    database = await createPostgresDatabase(server)
    const sql = `CREATE TABLE kept (d date, i interval, f float8, b bytea);
      INSERT INTO kept VALUES ('2026-04-03', '-1 day +02:03', 0.1::float8 + 0.2, '\\x00ff');
      CREATE TABLE texts (id int PRIMARY KEY, text text)`
    await runOnPostgres(server, database, sql)
  })

  test('values come in the usual forms for every role, and in others once the user sets them', async () => {
    // Defaults of a database hold only for sessions that start later, so the connect has to
    // follow.
    for (const [name, value] of Object.entries(OWN_FORMS)) {
      await runOnPostgres(server, database, `ALTER DATABASE ${database} SET ${name} = '${value}'`)
    }
    await connect()
    expect(await rowsOf(VALUES)).toEqual([USUAL])
    const { result } = await worker.ask('sidebandQuery', { sql: VALUES, readsTables: true })
    expect(openRows(result).rows).toEqual([USUAL])
    // The output is in ISO form, yet the order of day and month from the database's `DMY` still
    // holds for reading: 03/04 is the 3rd of April.
    expect(await rowsOf(`SELECT date '03/04/2026'`)).toEqual([['2026-04-03']]) // the day first
    await worker.query(`SET DateStyle = 'German'`)
    expect(await rowsOf('SELECT d FROM kept')).toEqual([['03.04.2026']])
    // The other tests use the same database and would start with these defaults.
    await runOnPostgres(server, database, `ALTER DATABASE ${database} RESET ALL`)
  })

  test('the session says how it reads backslashes', async () => {
    await connect({ bootstrapSql: 'SET standard_conforming_strings = off' })
    // With the setting off, the backslash escapes the quote, so the semicolon is part of the text
    // and does not end the statement.
    expect(await worker.query(String.raw`SELECT 'it\'s; x'`)).toMatchObject({
      rows: [["it's; x"]],
      backslashEscapes: true,
    })
    const after = await worker.query('SET standard_conforming_strings = on')
    expect(after).not.toHaveProperty('backslashEscapes')
  })

  test('texts stay whole when the client encoding is changed', async () => {
    // The euro sign, the Polish letters and the emoji do not exist in LATIN1, so a text sent or
    // read in that encoding could not come back whole.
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
      // The encoding is changed again between writing and reading, so that both directions are
      // tried. In the last round that happens inside the open transaction.
      await worker.query(change === 'BEGIN' ? `SET LOCAL client_encoding = 'LATIN1'` : change)
      // Deleting the row frees id 1 for the next round. The server counts characters, as the
      // spread does, while `text.length` would count the emoji as two.
      expect(await rowsOf('DELETE FROM texts RETURNING text, char_length(text)')).toEqual([
        [text, [...text].length],
      ])
    }
    await worker.ask('rollbackTxn', {})
  })
})
