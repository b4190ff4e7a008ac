/*
 * Sends statements that write in roundabout ways through a read-only connection, and compares what
 * the database holds before and after. Setup and comparison go straight to the server, past the
 * worker, so the guard has no part in them. The worker connects anew before each test, since some
 * tests switch settings or leave a transaction open. The last test puts a counting proxy between
 * worker and server to measure what the guard costs in round trips.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { connect, createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
afterAll(() => worker.stop())

const REFUSED =
  /Read-only connection: this statement changes|read-only transaction|must be set before/

describe.each(['postgres15', 'postgres18'] as const)('on %s', (server) => {
  let database: string
  const open = (settings = {}) =>
    worker.ask('connect', {
      config: postgresConfig(server, database, { readOnly: true, ...settings }),
    })
  const onServer = (sql: string) => runOnPostgres(server, database, sql)
  // The ids of the orders would miss much: the number of relations tells of a new table, and the
  // hashes tell of a large object that was changed or removed.
  const contents = () =>
    onServer(`SELECT (SELECT json_agg(id) FROM orders) AS orders, (SELECT count(*) FROM pg_class) AS relations,
      (SELECT json_agg(md5(lo_get(oid))) FROM pg_largeobject_metadata) AS objects`)
  const rowsOf = async (sql: string) => (await worker.query(sql)).rows

  beforeAll(async () => {
    database = await createPostgresDatabase(server)
    // After its COMMIT, commit_and_write would insert in a new transaction, for which it has just
    // switched the read-only default off. The function write hides a CREATE TABLE in a text that
    // it executes.
    await onServer(`
      CREATE TABLE orders (id int);
      INSERT INTO orders VALUES (1), (2);
      SELECT lo_from_bytea(77, 'kept');
      CREATE PROCEDURE commit_and_write() LANGUAGE plpgsql AS $$ BEGIN
        SET default_transaction_read_only = off;
        COMMIT;
        INSERT INTO orders VALUES (3);
      END $$;
      CREATE FUNCTION unlock() RETURNS text LANGUAGE sql AS
        $$ SELECT set_config('default_transaction_read_only', 'off', false) $$;
      CREATE FUNCTION write() RETURNS void LANGUAGE plpgsql AS
        $$ BEGIN EXECUTE 'EXPLAIN ANALYZE CREATE TABLE by_function AS SELECT 1'; END $$`)
  })
  beforeEach(() => open())

  test.each([
    'EXPLAIN ANALYZE CREATE TABLE more AS SELECT 1',
    'EXPLAIN ANALYZE SELECT 1 AS a INTO more',
    'EXPLAIN (ANALYZE) CREATE MATERIALIZED VIEW more AS SELECT 1 AS a',
    'SELECT write()',
    'SELECT lo_unlink(77)',
    "SELECT lowrite(lo_open(77, 131072), 'changed')",
  ])('%s changes nothing, whatever road it takes', async (sql) => {
    const filePath = join(tmpdir(), `${database}.csv`)
    const before = await contents()
    await expect(worker.query(sql)).rejects.toThrow(REFUSED)
    await expect(worker.ask('sidebandQuery', { sql })).rejects.toThrow(REFUSED)
    await expect(
      worker.ask('sidebandQuery', { sql, timeoutMs: 9_000, readsTables: true }),
    ).rejects.toThrow(REFUSED)
    await expect(worker.ask('exportQuery', { sql, filePath, format: 'csv' })).rejects.toThrow(
      REFUSED,
    )
    expect(existsSync(filePath)).toBe(false)
    await expect(worker.query(sql, { autoBegin: true })).rejects.toThrow(REFUSED)
    await worker.ask('rollbackTxn', {})
    await worker.query('BEGIN')
    await expect(worker.query(sql)).rejects.toThrow(REFUSED)
    // Either the guard has rolled back already or the transaction has failed, so even COMMIT keeps
    // nothing.
    await worker.query('COMMIT')

    // On a connection that may write, aiQuery has to refuse by itself.
    await open({ readOnly: false })
    await expect(worker.ask('aiQuery', { sql })).rejects.toThrow(REFUSED)
    expect(await contents()).toEqual(before)
  })

  test('no procedure and no setting opens the session to writes', async () => {
    const before = await contents()
    // The guard has opened a transaction around the CALL, and PostgreSQL lets no procedure commit
    // inside a transaction block opened from outside.
    await expect(worker.query('CALL commit_and_write()')).rejects.toThrow('transaction termination')
    await worker.query('SELECT unlock()')
    // The call of unlock() changes the default for new transactions, but the one around this
    // DELETE is opened with READ ONLY spelled out.
    await expect(worker.query('DELETE FROM orders')).rejects.toThrow(REFUSED)
    await worker.query('SELECT unlock()')
    // Before this BEGIN, guardRun switches the default on again, so the user's transaction starts
    // read-only in spite of unlock().
    await worker.query('BEGIN')
    await expect(worker.query('DELETE FROM orders')).rejects.toThrow(REFUSED)
    expect(await contents()).toEqual(before)
  })

  test('whoever only reads is left alone', async () => {
    // Calling txid_current() gives the transaction an id without changing a row, so an id alone
    // must not count as a write.
    expect(await worker.query('SELECT txid_current() > 0')).toMatchObject({
      rows: [[true]],
      txnState: 'none',
    })
    await worker.query("SET application_name = 'mine'")
    await worker.query('DECLARE held CURSOR WITH HOLD FOR SELECT id FROM orders ORDER BY id')
    expect(await rowsOf('FETCH 1 FROM held')).toEqual([[1]])
    // Without WITH HOLD the statement runs outside a transaction of the guard, and the user gets
    // the server's own refusal. Wrapped, it would succeed and lose the cursor at COMMIT.
    await expect(worker.query('DECLARE c CURSOR FOR SELECT 1')).rejects.toThrow('transaction block')

    expect((await worker.query('BEGIN')).txnState).toBe('active')
    await worker.query('LOCK TABLE orders')
    await worker.query('DECLARE c CURSOR FOR SELECT id FROM orders ORDER BY id')
    expect(await rowsOf('FETCH 2 FROM c')).toEqual([[1], [2]])
    await worker.query('SAVEPOINT s')
    await expect(worker.query('SELECT 1 / 0')).rejects.toThrow('division by zero')
    expect((await worker.query('ROLLBACK TO s')).txnState).toBe('active')
    expect((await worker.query('COMMIT')).txnState).toBe('none')
    expect(await rowsOf('SHOW application_name')).toEqual([['mine']])
  })

  test('a small statement takes one round trip more within a transaction, and else none', async () => {
    const { address, turns } = await startCounter(servers[server])
    const turnsOf = async (sql: string) => {
      await worker.query(sql)
      // Read after a first run, which makes the counter follow this connection and keeps one-time
      // work out of the count.
      const before = turns()
      await worker.query(sql)
      return turns() - before
    }
    const measure = async (readOnly: boolean) => {
      await open({ ...address, readOnly })
      const alone = await turnsOf('SELECT id FROM orders')
      await worker.query('BEGIN')
      return [alone, await turnsOf('SELECT id FROM orders')]
    }
    const usual = await measure(false)
    const guarded = await measure(true)
    // Alone, the statement carries the guard in its own message. In the user's transaction the
    // guard asks a separate question after the statement, hence the 1.
    expect(guarded.map((count, index) => count - usual[index]!)).toEqual([0, 1])
  })
})

/** Counts how often the client speaks after the server has answered, on the connection that last asked for the orders. */
async function startCounter(server: { host: string; port: number }) {
  let asking = { turns: 0 }
  const listener = createServer((near) => {
    const far = connect(server.port, server.host)
    const own = { turns: 0 }
    let hasAnswered = true
    near.on('data', (sent) => {
      if (sent.includes('FROM orders')) asking = own
      // What the client sends in several pieces before an answer comes counts as one turn.
      if (hasAnswered) own.turns++
      hasAnswered = false
    })
    far.on('data', () => (hasAnswered = true))
    // Node throws a socket error that has no listener, which would break the run when a connection
    // is cut.
    for (const socket of [near, far]) socket.on('error', () => {})
    near.pipe(far).pipe(near)
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void listener.close())
  const { port } = listener.address() as AddressInfo
  return { address: { host: '127.0.0.1', port }, turns: () => asking.turns }
}
