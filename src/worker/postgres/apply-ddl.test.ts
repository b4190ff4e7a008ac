// A structure change is made as a whole or not at all.

import pg from 'pg'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'

let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())

describe.each<PostgresServer>(['postgres15', 'postgres18'])('on %s', (server) => {
  let database: string
  let connectionGen: number

  const apply = async (transactional: string[], concurrent: string[] = []) => {
    const request = { connectionGen, transactional, concurrent }
    return (await worker.ask('applyDdl', { request })).result
  }
  const relations = async () => {
    const sql = `SELECT relname FROM pg_class WHERE relnamespace = 'public'::regnamespace ORDER BY 1`
    return (await runOnPostgres(server, database, sql)).map(({ relname }) => relname).join()
  }

  beforeEach(async () => {
    database = await createPostgresDatabase(server)
    // Two equal rows make a unique index on `a` impossible, which the tests below use to provoke
    // failures.
    await runOnPostgres(server, database, 'CREATE TABLE t (a int); INSERT INTO t VALUES (1), (1)')
    const reply = await worker.ask('connect', { config: postgresConfig(server, database) })
    connectionGen = reply.connectionGen!
  })

  test('all statements run, then each index by itself up to the first that fails', async () => {
    const index = (name: string) => `CREATE INDEX CONCURRENTLY ${name} ON t (a)`
    const result = await apply(
      ['CREATE TABLE u ()', 'CREATE TABLE v ()'],
      [index('i'), index('i'), index('j')],
    )
    // The index counts through both lists: two statements in the transaction plus position 1 among
    // the indexes gives 2 + 1 = 3. `executed` is 3 as well, since all that came before the failure
    // stays done, and `j` is never tried.
    expect(result).toEqual({
      executed: 3,
      error: { index: 3, statement: index('i'), message: 'relation "i" already exists' },
    })
    expect(await relations()).toBe('i,t,u,v')

    const { error } = await apply([], ['CREATE UNIQUE INDEX CONCURRENTLY half ON t (a)'])
    expect(error?.message).toMatch(/is duplicated. The index half was left behind unfinished/)
    // Now it may be somebody else who builds it.
    const again = await apply([], ['CREATE INDEX CONCURRENTLY half ON t (a)'])
    // The comparison is exact, so a remark about an index left behind would fail it: `half`
    // existed before this statement began.
    expect(again.error?.message).toBe('relation "half" already exists')
  })

  test('one failure undoes them all, also one that only the commit finds', async () => {
    const unique = 'ALTER TABLE t ADD UNIQUE (a)'
    const late = [
      'CREATE TABLE u (a int UNIQUE DEFERRABLE INITIALLY DEFERRED)',
      'INSERT INTO u VALUES (1), (1)',
    ]
    expect(await apply(['CREATE TABLE u ()', unique, 'CREATE TABLE v ()'])).toEqual({
      executed: 0,
      error: {
        index: 1,
        statement: unique,
        message:
          'could not create unique index "t_a_key" — Key (a)=(1) is duplicated. Nothing was changed.',
      },
    })
    // The deferred check waits for the COMMIT, so both statements succeed and the duplicate shows
    // only there. By then the loop has counted to 2, past the end of the list, and
    // `transactional[2]` is undefined.
    expect(await apply(late)).toMatchObject({ executed: 0, error: { index: 2, statement: '' } })
    expect(await relations()).toBe('t')
  })

  test('a change gives up when others use its table, and names them', async () => {
    const reader = new pg.Client({ ...servers[server], database, application_name: 'night report' })
    await reader.connect()
    try {
      // The open transaction keeps its read lock on `t` after the SELECT is done. ALTER TABLE
      // needs the table to itself, so it waits for the 5 s of `LIMIT_WAIT` and gives up.
      await reader.query('BEGIN; SELECT * FROM t')
      const { error } = await apply(['ALTER TABLE t ADD b int'])
      expect(error?.message).toMatch(
        /^t is in use by night report since \d\d:\d\d\. Nothing was changed\.$/,
      )
      await worker.ask('beginTxn', {})
      // In a nested change the 5 s limit would survive the release of the savepoint, so `applyDdl`
      // puts back the value it read before. An unusual value shows that this very one returns.
      await worker.query(`SET LOCAL lock_timeout = '1min'`)
      expect(await apply(['CREATE TABLE u ()'])).toEqual({ executed: 1 })
      expect((await worker.query('SHOW lock_timeout')).rows).toEqual([['1min']])
      await worker.ask('rollbackTxn', {})
    } finally {
      await reader.end()
    }
  })

  test('the open transaction of the user stays open, and holds the change', async () => {
    await worker.ask('beginTxn', {})
    expect(await apply(['CREATE TABLE u ()'])).toEqual({ executed: 1 })
    // `u` is there from the change before, so the second statement fails. Rolling back to the
    // savepoint takes `v` away and leaves the earlier `u` in the transaction.
    expect(await apply(['CREATE TABLE v ()', 'CREATE TABLE u ()'])).toMatchObject({ executed: 0 })
    // This is refused before anything is sent, so it does not matter whether an index `i` exists.
    // The 1 is the length of the first list, and so points at the DROP.
    const refused = await apply(['CREATE TABLE w ()'], ['DROP INDEX CONCURRENTLY i'])
    expect(refused).toMatchObject({ executed: 0, error: { index: 1 } })
    expect(refused.error!.message).toMatch(/^CONCURRENTLY cannot run .* A transaction is open/)
    // This reads over another connection, which cannot see `u` before the commit.
    expect(await relations()).toBe('t')
    await worker.ask('commitTxn', {})
    expect(await relations()).toBe('t,u')

    await worker.ask('beginTxn', {})
    await expect(worker.query('SELECT 1 / 0')).rejects.toThrow('division by zero')
    expect((await apply(['CREATE TABLE v ()'])).error?.message).toMatch(/has failed \(aborted\)/)
  })
})
