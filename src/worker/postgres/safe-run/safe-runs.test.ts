// A change is tried, looked at and decided, on real servers and seen by a second client.

import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  type PostgresServer,
} from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import { PostgresConnection } from '../connection'
import { SafeRuns } from './safe-runs'

const BLOCKED = 'A Safe Run is waiting for your decision.'

/**
 * One worker serves both server suites, so a test that leaves a run or a transaction open on its
 * connection would disturb those after it.
 */
let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())

describe.each<PostgresServer>(['postgres15', 'postgres18'])('on %s', (server) => {
  let database: string
  // Taken anew from every connect(), because start() sends it along and a run asked for with an
  // older generation is refused.
  let connectionGen: number

  // Calling this again replaces the worker's connection. Tests use that to lose a waiting run on
  // purpose, and to get a usable connection back afterwards.
  const connect = async (settings = {}) => {
    const config = postgresConfig(server, database, settings)
    connectionGen = (await worker.ask('connect', { config })).connectionGen!
  }
  // The options are spread last, so a test can replace connectionGen itself as well as add
  // timeoutSec or explain.
  const start = async (sql: string, options = {}) =>
    (await worker.ask('safeRunStart', { sql, connectionGen, ...options })).report
  const finish = async (runId: string, action: 'commit' | 'commitPartial' | 'rollback') =>
    (await worker.ask('safeRunFinish', { runId, action })).outcome
  const undo = async (runId: string) => (await worker.ask('safeRunUndoLast', { runId })).result
  /** What everybody else sees. */
  const names = async () => {
    // This goes past the worker on a connection of its own, so uncommitted work of a Safe Run
    // cannot show up here. Deleted rows drop out of the joined string: 'x,x,c' is three rows,
    // 'mine' is one.
    const rows = await runOnPostgres(server, database, 'SELECT name FROM items ORDER BY id')
    return rows.map(({ name }) => name).join()
  }

  // This runs once per server, and beforeEach refills items alone. Tests that change wide, loose
  // or parted have to roll back, or later ones find other rows.
  beforeAll(async () => {
    database = await createPostgresDatabase(server)
    // The foreign key on parent is deferred, so a bad parent is noticed at COMMIT and not by the
    // UPDATE. The chat trigger has no FOR EACH ROW, so one INSERT statement raises eight notices
    // however many rows it brings. Of the indexes on wide, one has two columns, one is partial,
    // and the one on maybe allows nulls; the key expected below is "C d", whose included column
    // note is not part of it.
    await runOnPostgres(
      server,
      database,
      `CREATE TABLE items (id int PRIMARY KEY, name text NOT NULL, parent int
         REFERENCES items DEFERRABLE INITIALLY DEFERRED);
       CREATE TABLE wide (note text, a int NOT NULL, b int NOT NULL, "C d" int NOT NULL, maybe int UNIQUE);
       CREATE UNIQUE INDEX ON wide (b, a);
       CREATE UNIQUE INDEX ON wide ("C d") INCLUDE (note);
       CREATE UNIQUE INDEX ON wide (a) WHERE a > 5;
       INSERT INTO wide VALUES ('x', 1, 2, 3);
       CREATE TABLE loose (n int);
       INSERT INTO loose SELECT generate_series(1, 600);
       CREATE TABLE parted (n int) PARTITION BY RANGE (n);
       CREATE TABLE parted_1 PARTITION OF parted FOR VALUES FROM (0) TO (10);
       INSERT INTO parted VALUES (1);
       CREATE VIEW seen AS SELECT * FROM items;
       CREATE FUNCTION chat() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
         FOR i IN 1..8 LOOP RAISE NOTICE '%', repeat('n', 400); END LOOP; RETURN NEW; END $$;
       CREATE TRIGGER chat BEFORE INSERT ON items EXECUTE FUNCTION chat();`,
    )
    await connect()
  })
  beforeEach(async () => {
    // TRUNCATE needs an exclusive lock on items. A run that a test left undecided would still hold
    // its own lock there, and this would wait for it.
    await runOnPostgres(
      server,
      database,
      `TRUNCATE items; INSERT INTO items VALUES (1, 'a'), (2, 'b'), (3, 'c')`,
    )
  })

  test('a change shows its rows, and nobody else sees it before the commit', async () => {
    // The semicolon at the end does not make this a script: the report has the mode and rows of a
    // single statement.
    const report = await start(`UPDATE items SET name = 'x' WHERE id > 1;`, { explain: true })
    expect(report).toMatchObject({
      kind: 'update',
      mode: 'diff',
      affected: 2,
      affectedExact: true,
      note: null,
      keyKind: 'pk',
      keyColumns: ['id'],
      beforeCtids: null,
      nested: false,
      txnState: 'active',
      before: [
        [2, 'b', null],
        [3, 'c', null],
      ],
      after: [
        [2, 'x', null],
        [3, 'x', null],
      ],
      beforeTotal: 2,
      afterTotal: 2,
      timeoutSec: 300,
    })
    expect(report.estimateRows).toBeGreaterThan(0)
    // Without a timeoutSec the run gets 300 seconds, counted from when the statement has finished.
    // The check leaves 5 seconds for the way back.
    expect(report.expiresAt - Date.now()).toBeGreaterThan(295_000)
    expect(await names()).toBe('a,b,c')
    // Four different ways to the primary session, all asked while the run waits. They must be
    // refused at once rather than queued, since a queued commitTxn would later act on a
    // transaction nobody meant.
    const others = [
      worker.query('SELECT 1'),
      worker.ask('commitTxn', {}),
      worker.ask('applyDdl', { request: { connectionGen, transactional: ['SELECT 1'] } }),
      start('DELETE FROM items'),
    ]
    await Promise.all(others.map((other) => expect(other).rejects.toThrow(BLOCKED)))
    // A single statement has no failed step, so there is nothing to commit in part. The refusal
    // comes before the run's state changes, which is why the plain commit below still works.
    await expect(finish(report.runId, 'commitPartial')).rejects.toMatchObject({
      reply: { info: { code: 'SAFE_RUN_STILL_OPEN' } }, // by which the page lets the user decide again
    })
    await expect(undo(report.runId)).rejects.toThrow(/^Safe Run still open: Undo is for/)

    expect(await finish(report.runId, 'commit')).toEqual({
      runId: report.runId,
      outcome: 'committed',
      reason: 'user',
      txnState: 'none',
    })
    expect(await names()).toBe('a,x,x')
    // The user ended this run, so no late answer is kept for it. That differs from a timeout or a
    // disconnect, where a late decision is told the outcome.
    await expect(finish(report.runId, 'commit')).rejects.toThrow('No Safe Run is pending')
  })

  const noBefore = 'Rows before the change are not shown: '
  // The row count is expected from both servers; the note depends on whether MERGE can return
  // rows.
  const mergeNote =
    server === 'postgres15'
      ? 'MERGE ... RETURNING needs PostgreSQL 17; only the row count is shown.'
      : null
  // Only the fields named in a case are compared. In the join, id = n meets 1, 2 and 3 of the 600
  // numbers, hence 3 affected. In the WITH case the DELETE removes three rows, but the count is
  // that of the outer SELECT, which lets ids 2 and 3 through.
  test.each<[string, object]>([
    [
      `INSERT INTO items VALUES (9, 'new')`,
      { kind: 'insert', mode: 'after-only', keyKind: 'none', keyColumns: ['id'], note: null },
    ],
    ['DELETE FROM ONLY items AS i WHERE i.id = 1', { after: [[1, 'a', null]], mode: 'diff' }],
    [
      `UPDATE items SET name = 'x' FROM loose WHERE id = n`,
      { note: `${noBefore}UPDATE … FROM joins other tables.`, affected: 3, before: null },
    ],
    [
      `UPDATE seen SET name = 'x'`,
      { note: `${noBefore}the target is not a plain table.`, affected: 3 },
    ],
    [
      `UPDATE items SET name = 'x' RETURNING id`,
      {
        note: 'The statement has its own RETURNING; its columns are shown.',
        after: [[1], [2], [3]],
        beforeTotal: 3,
      },
    ],
    ['UPDATE wide SET a = 7', { keyKind: 'unique', keyColumns: ['C d'], beforeCtids: null }],
    ['UPDATE parted SET n = 2', { keyKind: 'none', mode: 'diff', before: [[1]], after: [[2]] }],
    [
      'WITH gone AS (DELETE FROM items RETURNING id) SELECT id FROM gone WHERE id > 1',
      { kind: 'cte', affected: 2, before: null },
    ],
    [
      `MERGE INTO items USING loose ON id = n WHEN MATCHED THEN UPDATE SET name = 'x'`,
      { kind: 'merge', affected: 3, note: mergeNote },
    ],
  ])('%s', async (sql, expected) => {
    const report = await start(sql)
    expect(report).toMatchObject(expected)
    // The rollback also puts back wide and parted, which beforeEach does not refill.
    expect((await finish(report.runId, 'rollback')).outcome).toBe('rolledBack')
    expect(await names()).toBe('a,b,c')
  })

  test('a row that an INSERT overwrites comes with what it was, where the server tells it', async () => {
    // The statement ends in a line comment with no line break after it, so anything appended on
    // the same line would become part of the comment.
    const upsert = `INSERT INTO items (id, name) VALUES (3, 'x'), (4, 'd')
      ON CONFLICT (id) DO UPDATE SET name = excluded.name -- as it comes`
    const report = await start(upsert)
    // Where the old row is available, before runs parallel to after: id 3 was overwritten and has
    // its old values, id 4 is new and gets an empty row. Elsewhere before is null as a whole.
    const [now, was] = [[3, 'x', null], [3, 'c', null]] // prettier-ignore
    const before = server === 'postgres18' ? [was, []] : null
    expect(report).toMatchObject({ affected: 2, before, after: [now, [4, 'd', null]] })
    await finish(report.runId, 'rollback')
  })

  test('rows without a key are known by their place, and only the first ones are kept', async () => {
    const report = await start('UPDATE loose SET n = n + 1')
    // The totals count all 600 rows although 500 are kept, so a reader can tell that the lists
    // were cut.
    expect(report).toMatchObject({ keyKind: 'ctid', affected: 600, beforeTotal: 600 })
    // The row's place travels in beforeCtids and afterCtids and must not turn up as a column
    // beside n.
    expect(report.beforeColumns.concat(report.afterColumns).map(({ name }) => name)).toEqual([
      ...['n', 'n'],
    ])
    expect([report.before, report.after, report.beforeCtids, report.afterCtids]).toEqual(
      Array(4).fill(expect.toSatisfy((rows: unknown[]) => rows.length === 500)),
    )
    // Block 0, first row. This holds as long as the other tests roll back their updates of loose,
    // because a committed update would move the rows.
    expect(report.beforeCtids![0]).toBe('(0,1)')
    await finish(report.runId, 'rollback')
  })

  // A null message marks the script whose first statement succeeds: it starts, reports its failure
  // and waits, so the test has to roll it back. In the other cases start() itself rejects and must
  // clean up alone.
  test.each([
    ['SELECT 1', 'Safe Run takes a single INSERT, UPDATE, DELETE or MERGE statement.'],
    ['WITH a AS (SELECT 1) SELECT * FROM a', 'this one only reads.'],
    ['DELETE FROM items; SELECT 1', 'Statement 2 is a SELECT statement.'],
    ['DELETE FROM nowhere', 'relation "nowhere" does not exist'],
    ['DELETE FROM items; DELETE FROM nowhere', null],
    ['DELETE FROM nowhere; DELETE FROM items', 'Statement 1 failed and was rolled back: relation'],
  ])('what fails leaves no open transaction: %s', async (sql, message) => {
    if (message === null) await finish((await start(sql)).runId, 'rollback')
    else await expect(start(sql)).rejects.toThrow(message)
    // That this query is answered at all shows that the session was given back; a held one would
    // refuse it.
    expect(await worker.query('SELECT 1')).toMatchObject({ txnState: 'none' })
    expect(await names()).toBe('a,b,c')
  })

  test('a script stops at its first failure, and what ran before can be kept or undone', async () => {
    const rename = (id: number) => `UPDATE items SET name = 'x' WHERE id = ${id}`
    // The fourth statement breaks the NOT NULL on name, so the fifth never runs. The first three
    // change one row each, which makes affected 3.
    const script = [rename(1), rename(2), rename(3), 'UPDATE items SET name = NULL', rename(1)]
    let report = await start(script.join(';\n'))
    const { runId, expiresAt } = report
    expect(report).toMatchObject({ failedAt: 4, affected: 3, kind: 'update', mode: 'after-only' })
    expect(report.steps!.map(({ index, status }) => `${index} ${status}`)).toEqual([
      ...['1 done', '2 done', '3 done', '4 failed', '5 notRun'],
    ])
    expect(report.steps![3]!.error).toContain('violates not-null constraint')
    await expect(finish(runId, 'commit')).rejects.toThrow(
      'Safe Run still open: The script stopped at statement 4. Nothing was committed.',
    )
    // Undo takes back the third rename, so affected falls from 3 to 2. The remaining steps keep
    // their original numbers, failedAt stays 4, and expiresAt is unchanged, because an undo grants
    // no extra time.
    report = (await undo(runId)).report!
    expect(report).toMatchObject({ affected: 2, expiresAt, failedAt: 4 })
    expect(report.steps!.map(({ index }) => index)).toEqual([1, 2, 4, 5])
    expect(await names()).toBe('a,b,c')
    // What is left are the renames of rows 1 and 2, so the others see 'x,x,c'.
    expect(await finish(runId, 'commitPartial')).toMatchObject({ outcome: 'committed' })
    expect(await names()).toBe('x,x,c')

    report = await start(`${rename(3)}; ${rename(3)}`)
    // Two statements are pending, so the first undo leaves one and the run goes on. The second
    // would leave none, so it ends the run through finish() as a rollback by the user.
    expect((await undo(report.runId)).outcome).toBeNull()
    expect(await undo(report.runId)).toEqual({
      report: null,
      outcome: { runId: report.runId, outcome: 'rolledBack', reason: 'user', txnState: 'none' },
    })
  })

  test('a script keeps a bounded number of rows and notices', async () => {
    const script = Array(5).fill('UPDATE loose SET n = n')
    const report = await start([...script, `INSERT INTO items VALUES (9, 'new')`].join(';'))
    const kept = report.steps!.map(({ before, after }) => [before?.length, after.length])
    // Four updates keep 500 rows before and 500 after, 4,000 together. After that the script keeps
    // no more: the fifth has empty lists, marked as truncated, yet still counts its 600 rows. The
    // INSERT has no rows before at all.
    expect(kept).toEqual([...Array<number[]>(4).fill([500, 500]), [0, 0], [undefined, 0]])
    expect(report.steps![4]).toMatchObject({
      beforeTruncated: true,
      afterTruncated: true,
      affected: 600,
    })
    // The trigger raised eight notices of 400 characters. The step keeps five, cut to 300
    // characters and an ellipsis.
    expect(report.steps![5]!.notices).toEqual(Array(5).fill(`${'n'.repeat(300)}…`))
    await finish(report.runId, 'rollback')
    // The trigger fires before the duplicate key is found, so the notices exist when the statement
    // fails. A failed start hands them over with the error, all eight at full length.
    await expect(start(`INSERT INTO items VALUES (1, 'again')`)).rejects.toMatchObject({
      reply: { notices: Array(8).fill(expect.objectContaining({ message: 'n'.repeat(400) })) },
    })
  })

  test('within a transaction of the user it is a part of that', async () => {
    await worker.ask('beginTxn', {})
    await worker.query(`UPDATE items SET name = 'mine' WHERE id = 1`)
    // This deletes the renamed row too. Rolling back must bring it back as 'mine' and leave the
    // user's transaction open.
    const dropped = await start('DELETE FROM items')
    expect(dropped.nested).toBe(true)
    expect(await finish(dropped.runId, 'rollback')).toMatchObject({ txnState: 'active' })
    const kept = await start('DELETE FROM items WHERE id = 2; DELETE FROM items WHERE id = 3')
    // Committing a nested run merely keeps its changes in the user's transaction, so the others
    // still see 'a,b,c' until commitTxn.
    expect(await finish(kept.runId, 'commit')).toMatchObject({ txnState: 'active' })
    expect(await names()).toBe('a,b,c')
    await worker.ask('commitTxn', {})
    expect(await names()).toBe('mine')

    await worker.query('BEGIN')
    await expect(worker.query('SELECT 1 / 0')).rejects.toThrow('division by zero')
    // The refusal comes from the session's error state before anything is sent, so the user reads
    // what to do rather than the server's complaint.
    await expect(start('DELETE FROM items')).rejects.toThrow(
      'The current transaction has failed (aborted). Roll it back before running a Safe Run.',
    )
    await worker.ask('rollbackTxn', {})
  })

  test('a cancel while it starts saves nothing', async () => {
    // Twenty seconds keep the statement running until the cancel arrives. In the script the DELETE
    // before it has already succeeded and must be undone as well.
    const slow = 'UPDATE items SET name = pg_sleep(20)::text WHERE id = 1'
    for (const [sql, message] of [
      [slow, 'canceling statement due to user request'],
      [`DELETE FROM items WHERE id = 3; ${slow}`, 'Cancelled before it finished.'],
    ] as const) {
      // The expectation is attached before the cancel, so the rejection never goes unhandled while
      // the test waits for other things.
      const refused = expect(start(sql)).rejects.toThrow(message)
      // A cancel sent before the server reached the sleep could miss the statement, so this waits
      // until the sleep is visible from outside.
      await expect.poll(() => runOnPostgres(server, database, SLEEPING)).toHaveLength(1)
      await worker.ask('cancel', {})
      await refused
      expect(await worker.query('SELECT 1')).toMatchObject({ txnState: 'none' })
    }
    expect(await names()).toBe('a,b,c')
  })

  test('a run that nobody decides ends as rolled back and says so', async () => {
    const forgotten = await start('DELETE FROM items', { timeoutSec: 5 })
    // While the run waits, the query is refused and the catch turns that into undefined, so the
    // poll goes on until the timeout has rolled back and released the session.
    await expect
      .poll(() => worker.query('SELECT 1').catch(() => undefined))
      .toMatchObject({ txnState: 'none' })
    // Asked to commit, it answers with what really happened. The end of a run that the user did
    // not decide is remembered until the next start.
    expect(await finish(forgotten.runId, 'commit')).toMatchObject({
      outcome: 'rolledBack',
      reason: 'timeout',
    })

    const lost = await start('DELETE FROM items')
    // Connecting anew ends the connection that holds the waiting run, so the server drops its
    // transaction.
    await connect()
    expect(await finish(lost.runId, 'commit')).toMatchObject({
      outcome: 'rolledBack',
      reason: 'disconnect',
    })
    await expect(start('DELETE FROM items', { connectionGen: 0 })).rejects.toThrow(
      'opened anew after this Safe Run',
    )
    expect(await names()).toBe('a,b,c')
    await connect({ readOnly: true })
    await expect(start('DELETE FROM items')).rejects.toThrow(
      'Read-only connection: Safe Run is not allowed.',
    )
    // Later tests write through the worker again and would fail on the read-only connection.
    await connect()
  })

  test('a decision in the very moment when the time is over hears that it is over', async () => {
    // SafeRuns runs in the test's own process here, so that the faked setTimeout is the one it
    // calls.
    const connection = new PostgresConnection()
    try {
      await connection.connect(postgresConfig(server, database))
      const safeRuns = new SafeRuns(connection)
      // Faked after connecting, and limited to the timers, so Date stays real when the remaining
      // time is worked out.
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
      const request = { sql: 'DELETE FROM items', connectionGen: connection.generation }
      const { timeoutSec } = await safeRuns.start('late', request)
      // This fires the timer and returns while its rollback is still on the way. finish() has to
      // wait for that rollback; then it finds no held run and answers with the timeout instead of
      // rolling back a second time.
      vi.advanceTimersByTime(timeoutSec * 1_000)
      expect(await safeRuns.finish('late', 'rollback')).toMatchObject({
        outcome: 'rolledBack',
        reason: 'timeout',
        txnState: 'none',
      })
    } finally {
      vi.useRealTimers()
      await connection.disconnect()
    }
  })

  test('on a silent line the server ends it, but not the transaction that it became a part of', async () => {
    const connection = new PostgresConnection()
    try {
      await connection.connect(postgresConfig(server, database))
      const safeRuns = new SafeRuns(connection)
      const request = { sql: 'DELETE FROM items', connectionGen: connection.generation }
      // Statements run directly on this session, past the hold of the waiting run, so the test can
      // read the setting inside its transaction.
      const primary = await connection.checkOut()
      const limit = async () =>
        (await primary.run('SHOW idle_in_transaction_session_timeout')).rows[0]![0]
      await safeRuns.start('alone', { ...request, timeoutSec: 60 })
      // 60 seconds for the user and 30 more before the server steps in, so our own timer normally
      // comes first.
      expect(await limit()).toBe('90s')
      await safeRuns.finish('alone', 'rollback')
      expect(await limit()).toBe('0')

      await primary.run('BEGIN')
      await safeRuns.start('within', { ...request, timeoutSec: 60 })
      expect(await limit()).toBe('90s')
      // The user's transaction goes on after this, and a kept change would keep its setting too.
      // The earlier limit is therefore set again before the change is kept, or the server would
      // end the user's transaction after 90 idle seconds.
      await safeRuns.finish('within', 'commit')
      expect(await limit()).toBe('0')
      await primary.run('ROLLBACK')
    } finally {
      await connection.disconnect()
    }
  })

  test('a commit that nobody answered is neither a commit nor a rollback', async () => {
    // The trigger is deferred, so the INSERT returns at once and the 20 seconds of sleep fall into
    // the COMMIT.
    await runOnPostgres(
      server,
      database,
      `CREATE TABLE slow (n int);
       CREATE FUNCTION wait() RETURNS trigger LANGUAGE plpgsql AS
         $$ BEGIN PERFORM pg_sleep(20); RETURN NULL; END $$;
       CREATE CONSTRAINT TRIGGER wait AFTER INSERT ON slow DEFERRABLE INITIALLY DEFERRED
         FOR EACH ROW EXECUTE FUNCTION wait();`,
    )
    const { runId } = await start('INSERT INTO slow VALUES (1)')
    const lost = expect(finish(runId, 'commit')).rejects.toThrow('connection lost')
    // Replaces the first SELECT, so the query that finds the sleeping session also terminates it.
    // The poll succeeds once the COMMIT has reached the sleep, and the connection then dies with
    // no answer given.
    const kill = SLEEPING.replace('SELECT', 'SELECT pg_terminate_backend(pid)')
    await expect.poll(() => runOnPostgres(server, database, kill)).toHaveLength(1)
    await lost
    await connect()
    // Elsewhere a lost connection leaves 'rolledBack' as the late answer. With a COMMIT on its way
    // that could be untrue, so no outcome is recorded.
    await expect(finish(runId, 'commit')).rejects.toThrow('No Safe Run is pending')
  })

  test('a commit that the server refuses is a failure, also when the server calls it a rollback', async () => {
    // No item 99 exists, but the deferred foreign key lets the UPDATE and its report succeed.
    const orphan = await start('UPDATE items SET parent = 99')
    await expect(finish(orphan.runId, 'commit')).rejects.toThrow('violates foreign key constraint')

    const connection = new PostgresConnection()
    try {
      await connection.connect(postgresConfig(server, database))
      const safeRuns = new SafeRuns(connection)
      const request = { sql: 'DELETE FROM items', connectionGen: connection.generation }
      await safeRuns.start('aborted', request)
      const primary = await connection.checkOut()
      // An error behind the run's back aborts its transaction. PostgreSQL answers a COMMIT there
      // with ROLLBACK and raises no error, so finish() has to notice it by other means and reject.
      await expect(primary.run('SELECT 1 / 0')).rejects.toThrow('division by zero')
      await expect(safeRuns.finish('aborted', 'commit')).rejects.toThrow('committed nothing')
      expect(connection.txnState).toBe('none')
    } finally {
      await connection.disconnect()
    }
    expect(await names()).toBe('a,b,c')
  })
})

/**
 * The empty select list returns rows without columns, which is enough for counting them. The
 * filter on the database keeps out sleepers in other databases of the same server.
 */
const SLEEPING = `SELECT FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()`
