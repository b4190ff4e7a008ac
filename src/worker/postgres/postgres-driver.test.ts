/*
 * Drives the worker through its messages against real PostgreSQL servers and checks what comes
 * back, what the tables hold afterwards and what state the session is left in. One worker and one
 * database serve most tests; before each, the worker connects anew and the three items are
 * restored. Statements of the user go through the worker, while a second way to the server
 * prepares data and looks at it from outside. Some tests use databases, roles or connections of
 * their own, and clean up where a later test would notice.
 */
import { existsSync, rmSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { startLongRowRelay } from '../../../tests/support/long-row-relay'
import {
  countSleepers,
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../tests/support/worker'
import { openRows } from '../../shared/results/open-rows'
import type { SchemaInfo } from '../../shared/schema/schema-info'
import { WAITS_FOR_SIDE_READ } from '../statement-refusals'

let worker: TestWorker
let database: string
let connectionGen: number

const connect = async (settings = {}) => {
  const config = postgresConfig('postgres18', database, settings)
  const reply = await worker.ask('connect', { config })
  // Saved edits and DDL must name the connection they were prepared on, so every connect renews
  // this number.
  connectionGen = reply.connectionGen!
}
/**
 * Goes past the worker on a session of its own, and so sees only what has been committed.
 */
const onServer = (sql: string, params?: unknown[]) =>
  runOnPostgres('postgres18', database, sql, params)
const rowsOf = async (sql: string) => (await worker.query(sql)).rows

beforeAll(async () => {
  worker = await startWorker()
  database = await createPostgresDatabase('postgres18')
  // The foreign key is checked at commit and not with the statement. The test on a late failure
  // depends on that.
  await onServer(`
    CREATE TABLE items (id int PRIMARY KEY, name text, parent int
      REFERENCES items DEFERRABLE INITIALLY DEFERRED);
    CREATE TYPE mood AS ENUM ('sad', 'happy');
    CREATE TYPE pair AS (a int, b json);
    CREATE DOMAIN email AS varchar(80);
  `)
})
beforeEach(async () => {
  // Has to come before the TRUNCATE: a test may end with an open transaction that has locks on
  // items, as the first one on explain does, and TRUNCATE would wait for them.
  await connect()
  await onServer(`TRUNCATE items; INSERT INTO items VALUES (1, 'one'), (2, 'two'), (3, 'three')`)
})
afterAll(() => worker.stop())

describe('reading', () => {
  test('cells keep what a number cannot hold', async () => {
    const { rows, columns } = await worker.query(`
      SELECT 1::int4, 9007199254740993::int8, 1.10::numeric, '-0'::float8, 'NaN'::float8, true,
        '\\x00ff'::bytea, '{1,2}'::int[], '2024-01-02'::date, NULL,
        '{"id": 12345678901234567890}'::jsonb, '{"n": 1.5}'::jsonb`)
    // 9007199254740993 is 2^53 + 1, which a JavaScript number rounds to 9007199254740992, so int8
    // comes as text. As numbers, 1.10 would lose its zero and -0 its sign. The first document
    // holds a number too long for that as well and stays text, while the second is passed on as a
    // value.
    expect(rows).toEqual([
      [
        ...[1, '9007199254740993', '1.10', '-0', NaN, true, '\\x00ff', '{1,2}', '2024-01-02', null],
        ...['{"id": 12345678901234567890}', { n: 1.5 }],
      ],
    ])
    expect(columns.map(({ dataTypeName }) => dataTypeName).slice(0, 8)).toEqual([
      'int4',
      'int8',
      'numeric',
      'float8',
      'float8',
      'bool',
      'bytea',
      'int4[]',
    ])
  })

  test('parameters arrive as the values they are', async () => {
    const params = ['it\'s "x"', 5, false, null, [1, null, 3], { a: [1] }]
    const { rows } = await worker.query(
      'SELECT $1::text, $2::int, $3::bool, $4::text, $5::int[], $6::jsonb',
      { params },
    )
    // An array is sent as an array but comes back in the notation of the server, with NULL spelled
    // out. The object returns as a value because jsonb is read as a document.
    expect(rows).toEqual([['it\'s "x"', 5, false, null, '{1,NULL,3}', { a: [1] }]])
  })

  test('types of the database get the names and the comparability they have there', async () => {
    const { columns } = await worker.query(
      `SELECT 'sad'::mood, ARRAY['sad'::mood], (1, '{}')::pair, 'x'::email`,
    )
    // The pair contains a json column, and json has no equality operator, so the whole pair cannot
    // be compared. A domain is reported by the type below it: email appears as varchar.
    expect(columns.map(({ dataTypeName, noEquality }) => [dataTypeName, noEquality])).toEqual([
      ['mood', undefined],
      ['mood[]', undefined],
      ['pair', true],
      ['varchar', undefined],
    ])
  })

  test('an alias does not hide which column it stands for', async () => {
    const sql = 'SELECT id, n, n || n AS name FROM (SELECT id, name AS n FROM items) AS i'
    const side = openRows((await worker.ask('sidebandQuery', { sql })).result)
    for (const { columns } of [side, await worker.query(sql)]) {
      // Only a name that differs from its source is reported: id is called id anyway, n stands for
      // name, and the third column is an expression which merely bears the name of a column.
      expect(columns.map(({ sourceName }) => sourceName)).toEqual([undefined, 'name', undefined])
    }
  })

  // Each row gives the length of the series, the options and the expected result. Exactly 10,000
  // rows are complete, while 10,001 are cut to 10,000 and have no command. A wish for 20,000 is
  // lowered to 10,000. With 10 bytes allowed not even the first row is kept, and the empty result
  // is marked as cut.
  test.each([
    ['exactly the usual cap', 10_000, {}, { rowCount: 10_000, truncated: false }],
    ['one row more', 10_001, {}, { rowCount: 10_000, truncated: true, command: undefined }],
    ['a cap of its own', 500, { maxRows: 100 }, { rowCount: 100, truncated: true }],
    ['more than may be asked for', 10_001, { maxRows: 20_000 }, { rowCount: 10_000 }],
    ['a first row above the byte cap', 5, { maxBytes: 10 }, { rowCount: 0, truncated: true }],
  ])('stops at the caps: %s', async (_, count, options, expected) => {
    const result = await worker.query(`SELECT * FROM generate_series(1, ${count})`, options)
    expect(result).toMatchObject(expected)
    expect(result.rows).toHaveLength(expected.rowCount)
  })

  test('a row that no text can hold ends a result and fails an export, but not the session', async () => {
    const relay = await startLongRowRelay(servers.postgres18)
    onTestFinished(relay.stop)
    await connect(relay.address)
    const sql = `VALUES ('first'), ('too long'), ('last')`
    // A query may show the row before the oversized one, because it can say that it was cut.
    expect(await worker.query(sql)).toMatchObject({ rows: [['first']], truncated: true })
    const filePath = join(tmpdir(), `${database}.csv`)
    await expect(worker.ask('exportQuery', { sql, format: 'csv', filePath })).rejects.toThrow(
      'A row of this result is larger than 512 MB',
    )
    // A file has no such mark, so the export fails and leaves no half-written file behind.
    expect(existsSync(filePath)).toBe(false)
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
  })

  test('an export of all rows does no work of a function a second time', async () => {
    // send() is volatile, since nothing else is declared, and twice() is declared STABLE. That
    // difference decides which of the two may be exported.
    await onServer(`CREATE TABLE invoices (id int);
      CREATE FUNCTION send(id int) RETURNS int
        LANGUAGE sql AS 'INSERT INTO invoices VALUES (id) RETURNING id';
      CREATE FUNCTION twice(n int) RETURNS int STABLE LANGUAGE sql AS 'SELECT n * 2'`)
    const filePath = join(tmpdir(), `${database}.csv`)
    const exportQuery = (sql: string) => worker.ask('exportQuery', { sql, format: 'csv', filePath })
    await expect(exportQuery('SELECT send(1)')).rejects.toThrow('calls a function that may write')
    // The table is still empty, so the refusal came before the function ran even once.
    expect(await rowsOf('SELECT id FROM invoices')).toEqual([])
    expect(await exportQuery('SELECT twice(n) FROM generate_series(1, 5) n')).toMatchObject({
      rowCount: 5,
    })
    rmSync(filePath)
  })

  test('a document stays its own text where a value would say something else', async () => {
    // Parsing would alter each of these: "12" and null could be taken for a plain text and for SQL
    // NULL, 1e400 becomes Infinity, 1.10 becomes 1.1, the first of two equal keys is lost, the key
    // 2 moves before b, and -0 is written as 0.
    const texts = ['"12"', 'null', '1e400', '{"a": 1.10}', '{"a":1,"a":2}', '{"b":1,"2":2}', '-0']
    const cells = [...texts, '12', '{ "a b": [true, null] }'].map((text) => `'${text}'::json`)
    // The two documents added at the end lose nothing that matters when parsed and arrive as
    // values. A real NULL stays null, apart from the document 'null', which is a text.
    expect(await rowsOf(`SELECT ${cells.join()}, NULL::json`)).toEqual([
      [...texts, 12, { 'a b': [true, null] }, null],
    ])
  })

  test('a document that is nested too deeply to be passed on stays a text', async () => {
    // The server writes nested empty arrays without blanks, so the expected cell equals the input
    // exactly.
    const deep = '['.repeat(5_000) + ']'.repeat(5_000)
    expect(await rowsOf(`SELECT '${deep}'::jsonb`)).toEqual([[deep]])
  })

  test('a statement without rows tells what it changed', async () => {
    expect(await worker.query(`UPDATE items SET name = 'x'`)).toMatchObject({
      columns: [],
      rowCount: 3,
      command: 'UPDATE',
    })
    expect(await worker.query('-- nothing')).toMatchObject({ columns: [], rowCount: 0 })
    // A select list may be empty in PostgreSQL. The 300 rows then have no cells but still count.
    expect((await worker.query('SELECT FROM generate_series(1, 300)')).rowCount).toBe(300)
  })

  test('a statement that fails only when it is committed is a failed statement', async () => {
    // No item has the id 99999, but the deferred key notices that only at commit, when the 19,997
    // new rows have long been inserted and the first of them may have been returned.
    const sql =
      'INSERT INTO items SELECT n, NULL, 99999 FROM generate_series(4, 20000) n RETURNING id'
    await expect(worker.query(sql)).rejects.toThrow('violates foreign key constraint')
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([['3']])
  })

  test('COPY from the client is refused by the server and leaves the session usable', async () => {
    await expect(worker.query('COPY items FROM STDIN')).rejects.toThrow('no data to copy from')
    // Were the session still waiting for copy data, this read would not get an answer.
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
  })

  test('notices come at once and with the result, at most 1,000 of them', async () => {
    const raise = (times: number) =>
      `DO $$ BEGIN FOR i IN 1..${times} LOOP RAISE NOTICE 'n%', i; END LOOP; END $$`
    const { notices } = await worker.query(raise(1_002))
    // Of the 1,002 notices 1,000 are kept, and one more line tells of the 2 that were dropped.
    expect(notices).toHaveLength(1_001)
    expect(notices![0]).toMatchObject({ message: 'n1', severity: 'NOTICE', code: '00000' })
    expect(notices!.at(-1)!.message).toBe(
      '2 more notices were not shown (limit 1000 per statement).',
    )
    // The closing line is made only when the notices are taken for the result. It never passes the
    // listener, so there is no event for it.
    expect(worker.events.filter(({ kind }) => kind === 'pgNotice')).toHaveLength(1_000)
  })

  test('a failure tells what was remarked before it, and in which line of a function it lies', async () => {
    await worker.query(
      `CREATE FUNCTION failing() RETURNS void LANGUAGE plpgsql AS $$
       BEGIN
         RAISE NOTICE 'why';
         EXECUTE 'DO $a$ BEGIN RAISE ''no %'', 1 / 0 + length(''a value\nof PL/1\n''); END $a$';
       END $$`,
    )
    const sql = 'SELECT failing()'
    // A plain query and an analysed explain must report the same message and the same notice.
    for (const failing of [worker.query(sql), worker.ask('explain', { sql, analyze: true })]) {
      await expect(failing).rejects.toMatchObject({
        reply: {
          message:
            'division by zero\nCONTEXT: PL/pgSQL function inline_code_block line 1 at RAISE\n' +
            'PL/pgSQL function failing() line 4 at EXECUTE',
          notices: [{ message: 'why' }],
        },
      })
    }
  })

  test('a side session that waits for the user to commit holds up nothing', async () => {
    await worker.query('BEGIN')
    // The lock on items stops the side read, and the one on pg_operator stops reads of the catalog
    // that need operators. Both stay until the rollback.
    await worker.query('LOCK TABLE pg_catalog.pg_operator, items IN ACCESS EXCLUSIVE MODE')
    const blocked = worker.ask('sidebandQuery', { sql: 'SELECT * FROM items' })
    // Must return although the side session is blocked and cannot take the new limit yet.
    await worker.ask('setStatementTimeout', { timeoutMs: 0 })
    const { columns } = await worker.query(`SELECT 'sad'::mood`)
    // Looking up the name of the type would mean waiting for the lock, so the column carries the
    // number of the type instead.
    expect(columns[0]!.dataTypeName).toMatch(/^oid:\d+$/)
    await worker.ask('rollbackTxn', {})
    await blocked
  })

  test('a side read gives up on a locked table, and those behind it go on', async () => {
    await worker.query('BEGIN')
    // Without a mode LOCK TABLE takes the strongest lock, which conflicts even with the weak one
    // that pg_relation_size needs.
    await worker.query('LOCK TABLE items')
    const sql = `SELECT pg_relation_size('items'::regclass)`
    const limits = { timeoutMs: 20_000, readsTables: true }
    // The wait for the lock has a limit of its own, which ends the read before its 20 seconds are
    // over.
    await expect(worker.ask('sidebandQuery', { sql, ...limits })).rejects.toThrow('lock timeout')
    await worker.ask('rollbackTxn', {})
    // The same read passes once the lock is gone, so the failure hasn't harmed the side session.
    await worker.ask('sidebandQuery', { sql, ...limits })
  })
})

describe('a login with limits', () => {
  const login = async (options: string) => {
    // Roles belong to the whole server and not to one database, so the name has to be unique
    // across test runs.
    const user = `limited_${crypto.randomUUID().slice(0, 8)}`
    await onServer(`CREATE ROLE ${user} LOGIN PASSWORD 'pw' ${options}`)
    await onServer(`GRANT ALL ON ALL TABLES IN SCHEMA public TO ${user}`)
    return { user, password: 'pw' }
  }

  test('the limit of an administrator holds until the user has one, and again after it', async () => {
    const settings = await login('')
    // A setting of a role applies to sessions that are opened afterwards, so it has to be made
    // before the connect.
    await onServer(`ALTER ROLE ${settings.user} SET statement_timeout = '5s'`)
    const limit = () => rowsOf('SHOW statement_timeout')
    await connect(settings)
    expect(await limit()).toEqual([['5s']])
    const filePath = join(tmpdir(), `${database}.csv`)
    // The exported statement looks at its own limit: exports and DDL must run without one, even
    // where the role has 5 seconds.
    const unlimited = `current_setting('statement_timeout') = '0'`
    await worker.ask('exportQuery', { sql: `SELECT ${unlimited}`, format: 'csv', filePath })
    expect(readFileSync(filePath, 'utf8')).toContain('true')
    const sql = `DO $$ BEGIN ASSERT ${unlimited}; END $$`
    // The assertion runs once inside a transaction and once outside, and both count as executed
    // only if it holds.
    const request = { transactional: [sql], concurrent: [sql], connectionGen }
    expect((await worker.ask('applyDdl', { request })).result).toEqual({ executed: 2 })
    expect(await limit()).toEqual([['5s']])
    await worker.ask('setStatementTimeout', { timeoutMs: 30_000 })
    expect(await limit()).toEqual([['30s']])
    await worker.ask('setStatementTimeout', { timeoutMs: 0 })
    // Zero takes back the limit of the user, and that of the role applies again. It doesn't mean
    // unlimited here.
    expect(await limit()).toEqual([['5s']])
    await expect(worker.query('SELECT pg_sleep(600)')).rejects.toThrow('statement timeout')
  })

  // With two sessions side reads have one to themselves. With one they take turns with the
  // statements of the user, which changes what has to wait and what a cancel hits.
  test.each([2, 1])('%i sessions are enough', async (sessions) => {
    const tellsWait = expect.objectContaining({ kind: 'pgNotice', notice: WAITS_FOR_SIDE_READ })
    await connect(await login(`CONNECTION LIMIT ${sessions}`))
    const filePath = join(tmpdir(), `${database}.json`)
    // 3 items times 5,000 gives 15,000 rows, more than a query may show. The enum also needs its
    // name looked up, which must not require a further session.
    const moods = `SELECT 'sad'::mood, id FROM items, generate_series(1, 5000)`
    await worker.ask('exportQuery', { sql: moods, format: 'json', filePath })
    expect(JSON.parse(readFileSync(filePath, 'utf8'))).toHaveLength(15_000)
    const sideRead = (sql: string) =>
      worker.ask('sidebandQuery', { sql, timeoutMs: 9_000, readsTables: true })
    // All four are sent at once and have to share what sessions there are. The update changes the
    // ids but not the number of items, so the count is 3 in any order.
    const [own, { result }] = await Promise.all([
      worker.query(`SELECT 'sad'::mood`),
      sideRead('SELECT count(*) FROM items'),
      worker.query('UPDATE items SET id = id + 10'),
      worker.ask('introspect', {}),
    ])
    expect(own.columns[0]!.dataTypeName).toBe('mood')
    expect(openRows(result).rows).toEqual([['3']])

    // The expectation is attached at once, since the rejection arrives while the test is waiting
    // for something else.
    const slow = expect(sideRead('SELECT pg_sleep(600)')).rejects.toThrow('user request')
    await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
    const behind = worker.query('DELETE FROM items')
    // An answer to the ping shows that the worker has taken in the DELETE sent before it.
    await worker.ask('ping', { message: 'it waits by now' })
    if (sessions === 1) await expect.poll(() => worker.events).toContainEqual(tellsWait)
    // On a single session the ordinary cancel stops the side read and the DELETE waiting behind
    // it. With two, cancelAux stops only the side read and the DELETE goes through.
    await worker.ask(sessions === 1 ? 'cancel' : 'cancelAux', {})
    await slow
    if (sessions === 1) await expect(behind).rejects.toThrow('user request')
    else await behind

    await worker.query('BEGIN')
    await worker.query('INSERT INTO items VALUES (7)')
    const beside = sideRead('SELECT 1')
    // On the only session the read would become part of the open transaction, so it is refused. It
    // neither runs there nor waits for a commit.
    if (sessions === 1) await expect(beside).rejects.toThrow('Commit or roll back first')
    else await beside
    await worker.ask('commitTxn', {})
    // Read past the worker: the refused side read has not cost the user the inserted row.
    expect(await onServer('SELECT FROM items WHERE id = 7')).toHaveLength(1)
  })
})

test('an index that a failed statement has left behind is named', async () => {
  await worker.query('CREATE TABLE twins (a int)')
  // Two equal values make the unique index fail. Built concurrently, it is not rolled back but
  // stays in the catalog as invalid.
  await worker.query('INSERT INTO twins VALUES (1), (1)')
  const failure = worker.query('CREATE UNIQUE INDEX CONCURRENTLY ON twins (a)')
  const message = expect.stringContaining('twins_a_idx was left behind unfinished')
  await expect(failure).rejects.toMatchObject({ reply: { notices: [{ message }] } })
  // Rebuilding works on a second index with the suffix _ccnew, which is left behind in the same
  // way when the duplicates stop it.
  const again = worker.query('REINDEX INDEX CONCURRENTLY twins_a_idx')
  await expect(again).rejects.toMatchObject({
    reply: { notices: [{ message: expect.stringContaining('twins_a_idx_ccnew was left behind') }] },
  })
  await worker.query('DROP TABLE twins')
})

describe('cancelling', () => {
  const cancelled = 'canceling statement due to user request'
  // A cancel sent before the statement has arrived at the server would test something else, so the
  // tests wait until it sleeps there.
  const untilAsleep = () => expect.poll(() => countSleepers('postgres18', database)).toBe(1)

  test('stops the statement that runs, and answers when there is none', async () => {
    const slow = worker.query('SELECT pg_sleep(600)')
    // Queued behind the slow one. The cancel must end only the statement that runs, and this one
    // still gets its row.
    const waiting = worker.query('SELECT 1')
    await untilAsleep()
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(slow).rejects.toThrow(cancelled)
    expect((await waiting).rows).toEqual([[1]])
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: false })
  })

  test('stops a side read', async () => {
    const slow = worker.ask('sidebandQuery', { sql: 'SELECT pg_sleep(600)' })
    await untilAsleep()
    expect(await worker.ask('cancelAux', {})).toMatchObject({ delivered: true })
    await expect(slow).rejects.toThrow(cancelled)
  })

  test('stops a read between two of its batches', async () => {
    // At half a millisecond or more per row, even the 10,000 rows up to the cap take at least 5
    // seconds, so the read is still going when the cancel comes.
    const endless = worker.query('SELECT pg_sleep(0.0005) FROM generate_series(1, 100000)')
    await new Promise((resolve) => setTimeout(resolve, 300))
    // Repeated until a cancel is reported as delivered, because a single one may come at a moment
    // when the server has nothing to stop.
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(endless).rejects.toThrow(cancelled)
  })
})

describe('transactions', () => {
  test('their state is what the server says', async () => {
    expect(await worker.ask('beginTxn', {})).toMatchObject({ state: 'active' })
    await expect(worker.query('SELECT 1 / 0')).rejects.toThrow('division by zero')
    // The server answers a COMMIT of a failed transaction with a rollback and no error. Here it is
    // refused, so that nobody takes the changes for saved.
    await expect(worker.ask('commitTxn', {})).rejects.toThrow('The current transaction has failed')
    expect(await worker.ask('rollbackTxn', {})).toMatchObject({ state: 'none' })
    expect(await worker.query('SELECT 1', { autoBegin: true })).toMatchObject({
      txnState: 'active',
    })
    // Must end the transaction that autoBegin opened above, and not begin another one.
    expect(await worker.query('COMMIT', { autoBegin: true })).toMatchObject({ txnState: 'none' })
    // VACUUM fails inside a transaction, so this passes only if autoBegin opens none for it.
    await worker.query('VACUUM items', { autoBegin: true })
  })

  test('failed reads of the application leave the changes of the user alone', async () => {
    await worker.query(`BEGIN`)
    await worker.query(`DELETE FROM items WHERE id = 1`)
    // An error normally spoils the open transaction as a whole. Reads marked as internal, and a
    // plain explain, must leave it usable.
    await expect(worker.query('SELECT nope', { internal: true })).rejects.toThrow('nope')
    await expect(worker.ask('explain', { sql: 'SELECT nope', analyze: false })).rejects.toThrow(
      'nope',
    )
    expect(await worker.ask('commitTxn', {})).toMatchObject({ state: 'none' })
    // 3 items less the deleted one: the change made before the two failures was committed.
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([['2']])
  })

  test('a statement timeout set within one holds on both sessions after it', async () => {
    await worker.query('BEGIN')
    await worker.ask('setStatementTimeout', { timeoutMs: 5_000 }) // the quick ones must fit into it
    // The side session takes the new limit at once, even though the user's transaction is still
    // open.
    await expect(worker.ask('sidebandQuery', { sql: 'SELECT pg_sleep(600)' })).rejects.toThrow(
      'canceling statement due to statement timeout',
    )
    // A change may take its time, and so may the transaction that was open before.
    const limit = `SELECT current_setting('statement_timeout')`
    // A change on the side session runs without the limit, and the read after it must be under the
    // limit again.
    const change = await worker.ask('sidebandQuery', { sql: limit, isChange: true })
    expect(openRows(change.result).rows).toEqual([['0']])
    await expect(worker.ask('sidebandQuery', { sql: 'SELECT pg_sleep(600)' })).rejects.toThrow(
      'statement timeout',
    )
    // The transaction that was open when the limit was set goes on without one.
    expect(await rowsOf(limit)).toEqual([['0']])
    await worker.query('ROLLBACK')
    // With the end of that transaction the limit reaches the session of the user.
    await expect(worker.query('SELECT pg_sleep(600)')).rejects.toThrow('statement timeout')
    await connect() // without a timeout the last one stays
    expect(await rowsOf('SHOW statement_timeout')).toEqual([['5s']])
    // The limit outlives a connect that names none, so it would otherwise still apply in later
    // tests.
    await worker.ask('setStatementTimeout', { timeoutMs: 0 })
  })
})

describe('a read-only connection', () => {
  // Runs after the outer hook and replaces its connection with a protected one. The items are
  // restored past the worker, so the protection isn't in the way.
  beforeEach(() => connect({ readOnly: true }))

  test.each([
    ['DELETE FROM items', 'read-only transaction'],
    ['BEGIN READ WRITE', 'Read-only connection: starting a read-write transaction is not allowed'],
  ])('refuses %s on every road', async (sql, refusal) => {
    await expect(worker.query(sql)).rejects.toThrow(refusal)
    // Side reads use another session than the user's statements, and it has to be protected as
    // well.
    await expect(worker.ask('sidebandQuery', { sql })).rejects.toThrow(refusal)
  })

  test('rolls back a transaction that was opened to writes', async () => {
    // The function switches the write protection off from within, which the text of the calling
    // statement doesn't show.
    await onServer(`CREATE OR REPLACE FUNCTION open_up() RETURNS void LANGUAGE plpgsql AS
      $$ BEGIN PERFORM set_config('transaction_read_only', 'off', true); END $$`)
    await worker.query('SELECT 1')
    await expect(
      (async () => {
        await worker.query('BEGIN')
        await worker.query('SELECT open_up()')
        await worker.query('DELETE FROM items')
      })(),
    ).rejects.toThrow(/rolled back|read-write mode/)
    expect(await onServer('SELECT count(*)::int AS n FROM items')).toEqual([{ n: 3 }])
  })

  test('does not let its bootstrap SQL lift the protection', async () => {
    // The first statement is harmless and the second lifts the protection. The message must name
    // the second.
    const bootstrapSql = `SET search_path = public;\nSET default_transaction_read_only = off`
    await expect(connect({ readOnly: true, bootstrapSql })).rejects.toThrow(
      'Bootstrap SQL failed at "SET default_transaction_read_only = off": Read-only connection',
    )
  })
})

describe('saving edits', () => {
  const commit = (...updates: { sql: string; kind?: 'insert'; label?: string }[]) =>
    worker.ask('commitEditBatch', { connectionGen, updates })
  // Matches one row for the ids 1 to 3 and none for others, which makes a conflict at will.
  const rename = (id: number) => ({ sql: `UPDATE items SET name = 'new' WHERE id = ${id}` })
  const insert = (id: number) => ({
    sql: `INSERT INTO items VALUES (${id})`,
    kind: 'insert' as const,
  })
  const renamed = () => rowsOf(`SELECT id FROM items WHERE name = 'new' ORDER BY id`)

  test('keeps all of them or, with conflicts, none', async () => {
    // Items 98 and 99 don't exist. Both conflicts are reported by their position counted from 0,
    // not just the first, and the two edits that did match are undone.
    const stale = await commit(rename(1), rename(98), rename(2), rename(99))
    expect(stale).toMatchObject({
      applied: 0,
      conflicts: [
        { index: 1, reason: 'no-match' },
        { index: 3, reason: 'no-match' },
      ],
    })
    // Item 2 exists already, so its insert is a duplicate. The insert of 4 after it is still tried
    // and is no conflict, but isn't kept either.
    expect(await commit(rename(1), insert(2), insert(4))).toMatchObject({
      conflicts: [{ index: 1, reason: 'duplicate' }],
    })
    expect(await renamed()).toEqual([])
    const saved = await commit(rename(1), insert(4))
    expect(saved).toMatchObject({ state: 'none', applied: 2 })
    expect(saved).not.toHaveProperty('conflicts')
    expect(await renamed()).toEqual([[1]])
  })

  // An edit stands for one row. The first statement matches all 3, and the second breaks the
  // primary key with a NULL. Both are errors of the whole batch and not conflicts, and the message
  // counts edits from 1.
  test.each([
    ['UPDATE items SET id = id + 10', 'Edit 2 of 2 (all) matched 3 rows — the key does not'],
    ['UPDATE items SET id = NULL WHERE id = 2', 'Edit 2 of 2 (all) failed: null value in column'],
  ])('%s undoes the whole batch', async (sql, message) => {
    const failure = commit(rename(1), { sql, label: 'all' })
    await expect(failure).rejects.toThrow(message)
    await expect(failure).rejects.toThrow(/Nothing was saved\.$/)
    expect(await renamed()).toEqual([])
  })

  test('stays within the open transaction of the user', async () => {
    await worker.query('BEGIN')
    await worker.query(`UPDATE items SET name = 'new' WHERE id = 3`)
    // The conflict with 99 undoes this batch alone. The transaction and the rename of item 3
    // before it remain, and the next batch adds item 2.
    await commit(rename(1), rename(99))
    expect(await commit(rename(2))).toMatchObject({ state: 'active', applied: 1 })
    expect(await renamed()).toEqual([[2], [3]])
    await worker.ask('rollbackTxn', {})
    expect(await renamed()).toEqual([])
  })

  test('is refused for another connection than the rows came from', async () => {
    const updates = [rename(1)]
    // One less than the current number stands for a connection that has been replaced since the
    // rows were read.
    const edit = worker.ask('commitEditBatch', { connectionGen: connectionGen - 1, updates })
    await expect(edit).rejects.toThrow('opened anew after this edit batch')
  })
})

describe('explain', () => {
  test('gives the plan, and keeps nothing that an analysed statement changed', async () => {
    // The semicolon at the end belongs to the test: it must not count as a second statement.
    const explain = async (analyze: boolean) =>
      openRows((await worker.ask('explain', { sql: 'DELETE FROM items;', analyze })).result)
    const { rows, columns } = await explain(false)
    expect(columns).toMatchObject([{ name: 'QUERY PLAN', dataTypeName: 'json' }])
    // The plan is one cell with the JSON as text, although small documents in other results are
    // passed on as values.
    expect(JSON.parse(rows[0]![0] as string)).toMatchObject([
      { Plan: { 'Node Type': 'ModifyTable' } },
    ])
    // Analysing really executes the DELETE, so it has to be undone. Outside a transaction none may
    // remain, and inside one that of the user must stay open.
    expect((await explain(true)).txnState).toBe('none')
    await worker.query('BEGIN')
    expect((await explain(true)).txnState).toBe('active')
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([['3']])
    // Only the first statement would be explained. The second would simply be executed.
    await expect(
      worker.ask('explain', { sql: 'SELECT 1; SELECT 2', analyze: true }),
    ).rejects.toThrow('Explain takes exactly one statement.')
  })

  test('plans a statement whose values are left open, and nothing along with it', async () => {
    // The placeholder has no value, and none may be demanded for it, as the plan is meant to hold
    // for any value.
    const plan = 'EXPLAIN (GENERIC_PLAN, COSTS OFF) SELECT name FROM items WHERE id = $1'
    expect(await rowsOf(`${plan};\n`)).toContainEqual([expect.stringContaining('(id = $1)')])
    expect(await rowsOf(plan)).toContainEqual([expect.stringContaining('(id = $1)')])
    // The DELETE behind the plan must not be carried along, and the count below shows that it
    // wasn't.
    await expect(worker.query(`${plan}; DELETE FROM items`)).rejects.toThrow()
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([['3']])
  })
})

describe('reads of the assistant and of comparisons', () => {
  test('cannot write, and may be larger than what is shown', async () => {
    const sql = 'SELECT * FROM generate_series(1, 20000)'
    // 15,000 rows is above the cap of 10,000 for the user's queries and below the 20,000 that
    // exist, so the result is larger than usual and still cut.
    const { result } = await worker.ask('aiQuery', { sql, maxRows: 15_000 })
    expect(result).toMatchObject({ rowCount: 15_000, truncated: true })
    // This refusal comes from the server. The one below comes before anything is sent, because of
    // the two statements.
    await expect(worker.ask('aiQuery', { sql: 'DELETE FROM items' })).rejects.toThrow(
      'cannot execute DELETE in a read-only transaction',
    )
    await expect(worker.ask('aiQuery', { sql: 'SELECT 1; SELECT 2' })).rejects.toThrow(
      'rejected: AI queries must be a single SQL statement',
    )
  })

  test('an isolated run leaves the open session alone, and can be cancelled at any time', async () => {
    // Another server than the open connection uses, so its version number tells where a statement
    // ran.
    const config = postgresConfig('postgres15', 'postgres')
    const run = (sql: string) =>
      worker.ask('compareQuery', { config, sql, maxRows: 10, runId: 'run' })
    await worker.query('BEGIN')
    const tested = await worker.ask('testConnect', { config })
    expect(tested).toMatchObject({
      serverVersion: expect.stringMatching(/^PostgreSQL 15/) as string,
    })
    expect(openRows((await run('SHOW server_version_num')).result).rows[0]![0]).toMatch(/^15/)
    await expect(run('CREATE TABLE t ()')).rejects.toThrow('read-only transaction')

    const connecting = run('SELECT pg_sleep(600)')
    // Sent without waiting for the sleep, so it may arrive while the run is still connecting. It
    // must not get lost then.
    await worker.ask('compareCancel', { runId: 'run' })
    await expect(connecting).rejects.toThrow('canceling statement due to user request')

    // The name of the test database serves as a mark in the text of the query, since other
    // sessions may sleep on this server too. The search contains the mark as well, but is itself
    // not asleep.
    const running = run(`SELECT '${database}', pg_sleep(600)`)
    const onServer = `SELECT FROM pg_stat_activity
      WHERE wait_event = 'PgSleep' AND query LIKE '%${database}%'`
    await expect.poll(() => runOnPostgres('postgres15', 'postgres', onServer)).toHaveLength(1)
    expect(await worker.ask('compareCancel', { runId: 'run' })).toMatchObject({ delivered: true })
    await expect(running).rejects.toThrow('canceling statement due to user request')
    expect(await worker.ask('compareCancel', { runId: 'run' })).toMatchObject({ delivered: false })

    await expect(
      worker.ask('compareQuery', {
        config: { ...config, engine: 'redis' },
        sql: 'SELECT 1',
        maxRows: 1,
        runId: '',
      }),
    ).rejects.toThrow('Compare needs a SQL connection, not redis.')
    // The transaction begun at the start is still open after all runs, cancels and failures.
    expect(await worker.query('SELECT 1')).toMatchObject({ txnState: 'active' })
  })
})

describe.each<PostgresServer>(['postgres15', 'postgres18'])('the structure on %s', (server) => {
  test('does not wait for a table that is being changed, but names it', async () => {
    const name = await createPostgresDatabase(server)
    await runOnPostgres(
      server,
      name,
      `CREATE TABLE free (id int PRIMARY KEY DEFAULT 1); CREATE TABLE busy (id int PRIMARY KEY DEFAULT 2)`,
    )
    const config = postgresConfig(server, name)
    await worker.ask('connect', { config })
    await worker.query('BEGIN')
    // Not committed yet, so the table stays locked against all reads that need its definition.
    await worker.query('ALTER TABLE busy ADD COLUMN more int')
    const read = async () => (await worker.ask('introspect', {})).info as SchemaInfo
    const info = await read()
    expect(info.lockedTables).toEqual([{ schema: 'public', name: 'busy' }])
    // The new column isn't visible to others yet. What can be read without the lock is listed,
    // while the default of busy is null here although it is 2, and its index is missing.
    expect(info.columns.map(({ table, defaultExpr }) => [table, defaultExpr])).toEqual([
      ['busy', null],
      ['free', '1'],
    ])
    expect(info.indexes?.map(({ table }) => table)).toEqual(['free'])
    // A comparison would take the missing parts for differences, so it fails and names the table.
    await expect(worker.ask('compareSchema', { config })).rejects.toThrow('public.busy is being')
    await worker.query('COMMIT')
    const again = await read()
    expect(again.lockedTables).toBeUndefined()
    // Both id columns and the added one.
    expect(again.columns).toHaveLength(3)
  })

  test('lists what belongs to the user', async () => {
    const name = await createPostgresDatabase(server)
    // Each object has a trap: a dropped column, an enum value added in between, a key whose order
    // differs from that of the columns, a partition, and an identity with a sequence of its own.
    await runOnPostgres(
      server,
      name,
      `CREATE EXTENSION IF NOT EXISTS plpgsql;
       CREATE SCHEMA shop;
       CREATE TYPE shop.size AS ENUM ('small', 'large', 'huge');
       ALTER TYPE shop.size ADD VALUE 'medium' BEFORE 'large';
       CREATE TYPE shop.place AS (x int, y int);
       CREATE TABLE shop.orders (
         id int GENERATED ALWAYS AS IDENTITY, region text DEFAULT 'eu', gone int,
         PRIMARY KEY (region, id));
       ALTER TABLE shop.orders DROP COLUMN gone;
       ALTER TABLE shop.orders ADD size shop.size NOT NULL DEFAULT 'small';
       CREATE TABLE shop.lines (region text, order_id int,
         CONSTRAINT of_order FOREIGN KEY (region, order_id) REFERENCES shop.orders ON DELETE CASCADE);
       CREATE TABLE log (at date) PARTITION BY RANGE (at);
       CREATE TABLE log_2024 PARTITION OF log FOR VALUES FROM ('2024-01-01') TO ('2025-01-01');
       CREATE VIEW recent AS SELECT * FROM log;
       CREATE SEQUENCE numbers;
       CREATE FUNCTION twice(n int) RETURNS int LANGUAGE sql AS 'SELECT n * 2';
       CREATE PROCEDURE tidy() LANGUAGE sql AS '';`,
    )
    await worker.ask('connect', { config: postgresConfig(server, name) })
    const { info } = await worker.ask('introspect', {})
    if (!('schemas' in info)) throw new Error('this is no schema')

    expect(info.schemas).toEqual([{ name: 'public' }, { name: 'shop' }])
    // Sorted by schema and then by name, so the three of public come before the two of shop.
    expect(info.tables.map(({ name, kind }) => `${name}: ${kind}`)).toEqual([
      ...['log: partitioned', 'log_2024: table', 'recent: view', 'lines: table', 'orders: table'],
    ])
    // A table that was never analysed has no estimate, which is null and not 0.
    expect(info.tables[1]).toMatchObject({
      partitionOf: { schema: 'public', name: 'log' },
      rowCountEstimate: null,
    })
    expect(info.routines).toMatchObject([
      { name: 'tidy', kind: 'procedure', args: '', returns: null },
      { name: 'twice', kind: 'function', args: 'n integer', returns: 'integer' },
    ])
    // The identity column of orders has brought a sequence of its own, which is listed beside the
    // one created by hand.
    expect(info.sequences).toEqual([
      { schema: 'public', name: 'numbers' },
      { schema: 'shop', name: 'orders_id_seq' },
    ])
    // The values come in their sort order, not in the order they were added: medium was added last
    // and stands second. The row types that belong to tables are left out.
    expect(info.types).toEqual([
      { schema: 'shop', name: 'place', kind: 'composite' },
      { schema: 'shop', name: 'size', kind: 'enum', values: ['small', 'medium', 'large', 'huge'] },
    ])
    expect(info.extensions).toMatchObject([{ name: 'plpgsql', schema: 'pg_catalog' }])
    const orders = info.columns.filter(({ table }) => table === 'orders')
    // The key is (region, id), so region has position 1 although it is the second column. Ordinals
    // keep the gap of the dropped column: id is 1, region 2, and size 4. Being in the key makes
    // region not nullable.
    expect(orders).toMatchObject([
      { name: 'id', dataType: 'integer', keyPosition: 2, hasDefault: true, identity: 'always' },
      { name: 'region', keyPosition: 1, isNullable: false, defaultExpr: `'eu'::text` },
      { name: 'size', dataType: 'shop.size', ordinal: 4, isPrimaryKey: false, identity: null },
    ])
    // The constraint names no target columns and so refers to the primary key in its order: region
    // to region, order_id to id.
    expect(info.foreignKeys).toMatchObject([
      { column: 'region', refColumn: 'region', constraint: 'of_order', onDelete: 'CASCADE' },
      { column: 'order_id', refColumn: 'id', constraint: 'of_order', onUpdate: 'NO ACTION' },
    ])
    expect(info.indexes).toMatchObject([
      { table: 'orders', name: 'orders_pkey', unique: true, primary: true },
    ])

    // With objects switched off the tables come back empty, and the columns only for the schemas
    // asked for.
    const part = await worker.ask('introspect', {
      opts: { objects: false, columnSchemas: ['shop'] },
    })
    if (!('schemas' in part.info)) throw new Error('this is no schema')
    expect(part.info.tables).toEqual([])
    expect(new Set(part.info.columns.map(({ schema }) => schema))).toEqual(new Set(['shop']))
  })
})

test('side reads see no more than the role that the user has taken', async () => {
  // The server cuts names at 63 bytes, and the cut one would no longer match the text used here.
  const role = `reader_${database}`.slice(0, 60)
  // The policy shows the role only item 1, while the owner of the table isn't bound by it. A count
  // of 1 or 3 therefore tells as whom a read ran.
  await onServer(`CREATE ROLE ${role}; GRANT SELECT ON items TO ${role};
    ALTER TABLE items ENABLE ROW LEVEL SECURITY;
    CREATE POLICY first ON items TO ${role} USING (id = 1)`)
  onTestFinished(() =>
    onServer(`DROP OWNED BY ${role}; DROP ROLE ${role};
    ALTER TABLE items DISABLE ROW LEVEL SECURITY`).then(() => {}),
  )
  const sql = 'SELECT count(*)::int FROM items'
  const counts = async () => {
    const replies = [
      await worker.ask('aiQuery', { sql }), // of the assistant and of Compare
      await worker.ask('sidebandQuery', { sql, timeoutMs: 5000, readsTables: true }), // of the database search
    ]
    return replies.map(({ result }) => openRows(result).rows[0]![0])
  }
  expect(await counts()).toEqual([3, 3])
  // Changes the role on the session of the user only. The side reads run on others and have to
  // follow it.
  await worker.ask('query', { sql: `SET ROLE "${role}"`, internal: true })
  expect(await counts()).toEqual([1, 1])
  await worker.ask('query', { sql: 'RESET ROLE', internal: true })
  // Giving the role back must reach the side reads too, and not leave them with the narrower view.
  expect(await counts()).toEqual([3, 3])
})
