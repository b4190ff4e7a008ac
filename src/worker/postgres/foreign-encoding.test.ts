// What the server says of texts that are not UTF-8 depends on the encoding of the database, so it is asked.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'

let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())

test('a database without an encoding: the message says how its texts can be read', async () => {
  const name = `test_${crypto.randomUUID().replaceAll('-', '')}`
  // PostgreSQL takes an encoding that differs from that of its usual template only with template0.
  const options = `ENCODING 'SQL_ASCII' TEMPLATE template0 LC_COLLATE 'C' LC_CTYPE 'C'`
  await runOnPostgres('postgres18', 'postgres', `CREATE DATABASE ${name} ${options}`)
  await worker.ask('connect', { config: postgresConfig('postgres18', name) })
  await worker.query('CREATE TABLE words (name text)')
  // The bytes e9 74 e9 are été in LATIN1. They are not valid UTF-8, where e9 needs two
  // continuation bytes after it, and 74 is a plain t. SQL_ASCII lets them in unchecked.
  await worker.query(`INSERT INTO words SELECT convert_from('\\xe974e9', 'SQL_ASCII')`)

  const failure = await worker.query('SELECT * FROM words').catch((error: Error) => error.message)
  // The expression in the hint reads a column called name, which the table has, so it can run as
  // it stands.
  const [expression] = /convert_from\(.*'UTF8'\)/.exec(String(failure)) ?? []
  expect(failure).toContain('HINT: This database has no encoding')
  expect((await worker.query(`SELECT ${expression} FROM words`)).rows).toEqual([['été']])

  const { notices } = await worker.query(`SET client_encoding = 'LATIN1'`)
  expect(notices).toMatchObject([{ message: expect.stringContaining('before the next') as string }])
  // This is the next statement, before which the encoding has been set back.
  expect(await worker.query('SHOW client_encoding')).toMatchObject({ rows: [['UTF8']] })
})
