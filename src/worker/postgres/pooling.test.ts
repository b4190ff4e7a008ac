/*
 * Runs the worker through a real pooler, once pooling by session and once by transaction, and
 * checks that both sides stay apart: other programs of the pool are neither cancelled nor given
 * changed settings. Each mode has a database of its own and connects anew before every test.
 * Helpers play the other programs with plain clients on the same pool, and read from its sessions
 * what was left there. The last test takes all sessions but one away from the pool.
 */
import { existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import {
  countSleepers,
  createPostgresDatabase,
  holdStatements,
  runOnPostgres,
  servers,
} from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
afterAll(() => worker.stop())

describe.each(['session', 'transaction'] as const)('behind a pooler by %s', (mode) => {
  let database: string
  // Renewed by each connect, because a Safe Run has to name the connection it was started for.
  let connectionGen: number
  const settings = servers.pgbouncer[mode]
  const config = (more = {}) => postgresConfig('postgres18', database, { ...settings, ...more })
  const connect = async (more = {}, statementTimeoutMs?: number) => {
    const reply = await worker.ask('connect', { config: config(more), statementTimeoutMs })
    connectionGen = reply.connectionGen!
    return reply
  }
  /** What another program of the same pool does at the same time. */
  const elsewhere = async (sql: string) => {
    const client = new pg.Client({ ...settings, database })
    await client.connect()
    try {
      return (await client.query<Record<string, unknown>>(sql)).rows
    } finally {
      await client.end()
    }
  }
  /** Of all sessions that the pool has, what differs from a fresh one. */
  const leftBehind = async () => {
    // The open transaction with its sleep holds a server session for 0.3 seconds, so that six
    // clients at once are spread over the sessions of the pool. Quick reads one after the other
    // could all meet the same session and miss the rest.
    const sql = `BEGIN; SELECT pg_sleep(0.3); SELECT name, setting FROM pg_settings WHERE source = 'session'
      AND name NOT IN ('application_name', 'client_encoding'); COMMIT`
    const answers = await Promise.all(
      Array.from({ length: 6 }, async () => {
        const client = new pg.Client({ ...settings, database })
        await client.connect()
        // Several statements in one query give an array of results. Index 2 is the read of the
        // settings, after BEGIN and the sleep.
        const results = (await client.query(sql)) as unknown as pg.QueryResult[]
        await client.end()
        return results[2]!.rows as unknown[]
      }),
    )
    return answers.flat()
  }

  beforeAll(async () => {
    database = await createPostgresDatabase('postgres18')
    await runOnPostgres('postgres18', database, 'CREATE TABLE goods AS SELECT 1 AS id')
  })
  beforeEach(() => connect())

  test('says so when it connects', async () => {
    expect((await connect()).pooling).toBe(mode)
    expect(await worker.ask('connect', { config: postgresConfig('postgres18', database) }))
      .not //
      .toHaveProperty('pooling')
  })

  const SLEEP = 'SELECT pg_sleep(600)'
  // Each row has a name, what to start and how to cancel it. The connection settings are read
  // inside functions because the database doesn't exist yet when the table is built.
  test.each<[string, () => Promise<unknown>, () => Promise<{ delivered?: boolean }>]>([
    ['a statement', () => worker.query(SLEEP), () => worker.ask('cancel', {})],
    [
      'a side read',
      () => worker.ask('sidebandQuery', { sql: SLEEP }),
      () => worker.ask('cancelAux', {}),
    ],
    [
      'a Safe Run',
      () =>
        worker.ask('safeRunStart', {
          sql: 'UPDATE goods SET id = 2 WHERE pg_sleep(600) IS NOT NULL',
          connectionGen,
        }),
      () => worker.ask('cancel', {}),
    ],
    [
      'a comparison',
      () => worker.ask('compareQuery', { config: config(), sql: SLEEP, maxRows: 1, runId: 'one' }),
      () => worker.ask('compareCancel', { runId: 'one' }),
    ],
  ])('a cancel of %s stops that and nothing else', async (_, start, cancel) => {
    const held = await holdStatements('postgres18', database)
    // Two statements of other programs run in the same pool meanwhile. A cancel that reached the
    // wrong server process would end one of them instead.
    const others = Promise.all([1, 2].map(() => elsewhere(`SELECT ${held.wait}, 7 AS answer`)))
    await expect.poll(held.count).toBe(2)
    const running = start()
    // The expectation is attached before anything is awaited, so that the rejection is handled
    // whenever it comes.
    const stopped = expect(running).rejects.toThrow(/user request|Cancelled/)
    // Only a statement that has arrived at the server can be cancelled there, hence the wait for
    // its sleep.
    await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
    expect(await cancel()).toMatchObject({ delivered: true })
    await stopped
    expect(await held.count()).toBe(2)
    await held.release()
    expect((await others).flat().map(({ answer }) => answer)).toEqual([7, 7])
  })

  test.each([false, true])('leaves nothing behind (read-only: %s)', async (readOnly) => {
    const filePath = join(tmpdir(), `${database}.csv`)
    // With a time limit and, in one of the runs, write protection, there are settings that could
    // stay behind on a session.
    await connect({ readOnly }, 30_000)
    const sql = 'SELECT * FROM goods'
    await worker.query(sql)
    await worker.ask('explain', { sql, analyze: true })
    await worker.ask('aiQuery', { sql })
    await worker.ask('sidebandQuery', {
      sql,
      timeoutMs: 9_000,
      lockTimeoutMs: 500,
      readsTables: true,
    })
    await worker.ask('exportQuery', { sql, filePath, format: 'csv' })
    expect(existsSync(filePath)).toBe(true)
    await worker.ask('compareQuery', { config: config(), sql, maxRows: 9, runId: 'two' })
    await worker.ask('introspect', {})
    await worker.ask('setStatementTimeout', { timeoutMs: 20_000 })
    await worker.query('BEGIN')
    if (readOnly) await expect(worker.query('DELETE FROM goods')).rejects.toThrow('read-only')
    await worker.query('ROLLBACK')
    // Looked at twice: while the worker is still connected, and after it has gone.
    expect(await leftBehind()).toEqual([])
    await worker.ask('disconnect', {})
    expect(await leftBehind()).toEqual([])
  })

  test('the time limit of the user holds, also for what needs to run by itself', async () => {
    for (const readOnly of [false, true]) {
      await connect({ readOnly }, 300)
      await expect(worker.query(SLEEP)).rejects.toThrow('due to statement timeout')
    }
    await connect({}, 9_000)
    // VACUUM cannot run inside a transaction, so a limit that is set for one transaction doesn't
    // reach it.
    await worker.query('VACUUM goods')
  })

  test('a schema from the URL keeps nobody from connecting', async () => {
    const path = "SELECT set_config('search_path', 'pg_catalog', false);"
    await connect({ bootstrapSql: `${path}\nSET search_path TO pg_catalog` })
    const { rows } = await worker.query('SHOW search_path')
    // By transaction the search path of the bootstrap SQL is passed over without an error, and the
    // default of the server stays.
    expect(rows).toEqual([[mode === 'session' ? 'pg_catalog' : '"$user", public']])
  })

  test('what needs a session of its own is refused where there is none', async () => {
    // Each of these would leave something on the session. By session all must work, by transaction
    // all must be refused with the same explanation.
    const asks = [
      () => worker.query(`SET search_path = ''`),
      () => worker.query('SET ROLE "postgres"', { internal: true }),
      () => worker.query('LISTEN news'),
      () => worker.query(`SELECT set_config('search_path', '', false)`),
      () => worker.query('CREATE TEMP TABLE goods (id int)'),
      () => worker.query('SELECT pg_advisory_lock(7)'),
      () => worker.query('PREPARE one AS SELECT 1'),
      () => worker.query('DISCARD ALL'),
      () => worker.ask('pgListen', { channel: 'news' }),
      () => connect({ bootstrapSql: 'SET geqo = off' }),
    ]
    for (const ask of asks) {
      if (mode === 'session') await ask()
      else await expect(ask()).rejects.toThrow('another server session for each transaction')
    }
    await connect()
    // Within a transaction the local forms end with it, so they pass in both modes.
    await worker.query('BEGIN')
    await worker.query(`SET LOCAL search_path = ''`)
    await worker.query(`SELECT set_config('search_path', '', true)`)
    await worker.query('CREATE TEMP TABLE goods (id int) ON COMMIT DROP')
    await worker.query('COMMIT')
  })
})

test('a pooler that has one session left is used with one', async () => {
  const database = await createPostgresDatabase('postgres18')
  const settings = servers.pgbouncer.session
  const others = Array.from({ length: 5 }, () => new pg.Client({ ...settings, database }))
  for (const other of others) {
    await other.connect()
    // A pooler by session hands out a server session with the first query, not with the connect,
    // and the client keeps it until it ends. The five thus really hold theirs.
    await other.query('SELECT 1')
  }
  try {
    const config = postgresConfig('postgres18', database, settings)
    await worker.ask('connect', { config })
    await expect(worker.query('SELECT 1')).resolves.toMatchObject({ rows: [[1]] })
    // The side read has to get along with the session that the user's statements run on.
    const { result } = await worker.ask('sidebandQuery', { sql: 'SELECT 2' })
    expect(result).toMatchObject({ rowCount: 1 })
  } finally {
    await Promise.all(others.map((other) => other.end()))
  }
})
