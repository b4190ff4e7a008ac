/*
 * Drives a worker process against a real SQLite file in a temporary folder and compares its
 * replies with what the file holds. Most tests share one worker; before each test it is
 * disconnected, the folder is emptied, a three-row items table is written and a new connection is
 * opened, so no test may count on what an earlier one left. Requests go through the worker, while
 * a second, direct connection to the file shows what is committed rather than what the user's
 * connection sees. The tests of long statements depend on order: start the statement, give it time
 * to begin, stop it, then check both the error and the state that survived.
 */
import Database from 'better-sqlite3'
import { execFileSync } from 'node:child_process'
import {
  copyFileSync,
  existsSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { readOnlyStatements } from '../../../tests/support/read-only-statements'
import {
  fileConfig,
  startWorker,
  type TestWorker,
  type WorkerRequestError,
} from '../../../tests/support/worker'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { openRows } from '../../shared/results/open-rows'

/**
 * Made while the module loads, not in beforeAll, because the bodies of describe blocks below
 * already build paths from it when the tests are collected.
 */
const folder = mkdtempSync(join(tmpdir(), 'ketrel-sqlite-'))
const path = join(folder, 'shop.db')
let worker: TestWorker
/**
 * The generation given by the latest connect. Edit batches send it back, and one that carries
 * another number is refused.
 */
let connectionGen: number

const configOf = (settings?: Partial<ConnectionConfig>) => fileConfig('sqlite', path, settings)
/**
 * Replaces whatever connection is open, and keeps connectionGen in step with it. A timeout of 0
 * means no limit.
 */
const connect = async (settings?: Partial<ConnectionConfig>, statementTimeoutMs = 0) => {
  const reply = await worker.ask('connect', { config: configOf(settings), statementTimeoutMs })
  connectionGen = reply.connectionGen!
  return reply
}
const rowsOf = async (sql: string) => (await worker.query(sql)).rows
const side = (sql: string) => {
  const answer = worker.ask('sidebandQuery', { sql }).then(({ result }) => openRows(result))
  // Marks a rejection as handled, since a test may await the answer much later. The promise
  // returned is the original one, so the caller still gets the error.
  answer.catch(() => {})
  return answer
}

/** What another program finds in the file. */
function inFile(sql: string, file = path): unknown[] {
  // Opened and closed on each call, even when the statement throws, so that no lock stays on the
  // file to disturb the worker.
  const database = new Database(file)
  try {
    return database.prepare(sql).raw().all()
  } finally {
    database.close()
  }
}

// Works for minutes without giving a row.
const endless = 'WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n WHERE x < 1e10)'
/**
 * The single row can come only after the whole recursion, so there is no point between two rows at
 * which the statement could be stopped.
 */
const count = `${endless} SELECT count(*) FROM n`
/**
 * The last row is added from x = last - 1, so numbers(3) gives 1, 2 and 3.
 */
const numbers = (last: number) =>
  `WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n WHERE x < ${last})`

beforeAll(async () => {
  worker = await startWorker()
})
beforeEach(async () => {
  // Also ends a statement that the previous test left running. The file has to be closed before it
  // is deleted, or the old session would go on holding a file without a name.
  await worker.ask('disconnect', {})
  // Takes the side files too. A journal or log left beside the new shop.db would be read as its
  // own.
  for (const file of readdirSync(folder)) rmSync(join(folder, file), { recursive: true })
  const database = new Database(path)
  database.exec(`
    CREATE TABLE items (id INTEGER PRIMARY KEY, name TEXT, price NUMERIC);
    INSERT INTO items VALUES (1, 'one', 1), (2, 'two', 2), (3, 'three', 3);
  `)
  database.close()
  await connect()
})
afterAll(async () => {
  // The worker goes first, so that nothing has files open in the folder when it is removed.
  await worker.stop()
  rmSync(folder, { recursive: true })
})

test('opens databases only, and creates none', async () => {
  const { serverVersion, engine } = await connect()
  expect({ serverVersion, engine }).toEqual({
    serverVersion: expect.stringMatching(/^3\.\d+/) as string,
    engine: 'sqlite',
  })
  // 1,200 bytes of plain text in a regular file: it passes the checks of existence and kind, so
  // the refusal comes from SQLite reading it.
  writeFileSync(join(folder, 'text.db'), 'no database '.repeat(100))
  for (const [database, refusal] of [
    ['', 'SQLite connection has no database file'],
    [join(folder, 'missing.db'), 'database file not found: '],
    [folder, 'not a file: '],
    [join(folder, 'text.db'), 'file is not a database'],
  ]) {
    await expect(connect({ database })).rejects.toThrow(refusal)
  }
  // SQLite creates a missing file by default when it opens one, so the refusal alone would not
  // prove that none was made.
  expect(existsSync(join(folder, 'missing.db'))).toBe(false)
})

describe('reading', () => {
  test('cells and parameters keep their values and their types', async () => {
    const { rows, columns } = await worker.query(
      `SELECT 9007199254740993 AS big, 42, x'00ff', 1.5, NULL, 'x', 1 + 1, price AS p FROM items LIMIT 1`,
    )
    // The first number is 2^53 + 1, which a JavaScript number cannot hold exactly, so it arrives
    // as text while 42 stays a number. Bytes arrive as \x and hexadecimal digits.
    expect(rows).toEqual([['9007199254740993', 42, '\\x00ff', 1.5, null, 'x', 2, 1]])
    // An expression is named after the type of its value, and NULL gives no name. A column goes by
    // its declared type, so price is numeric although its value is the integer 1.
    expect(columns.map(({ dataTypeName }) => dataTypeName)).toEqual(
      ['integer', 'integer', 'bytea', 'real', '', 'text', 'integer', 'numeric'], // prettier-ignore
    )
    // An alias does not hide which column it stands for.
    expect(columns.map(({ sourceName }) => sourceName).slice(6)).toEqual([undefined, 'price'])
    // The TEXT column turns numbers into text, which shows what was bound: true goes in as 1 and
    // the object as its JSON, while null stays null.
    const params = [5, 0.5, true, null, "it's", { a: [1] }]
    await worker.query('CREATE TABLE texts (a TEXT)')
    await worker.query('INSERT INTO texts VALUES ($1), ($2), ($3), ($4), ($5), ($6)', { params })
    expect(await rowsOf('SELECT a FROM texts')).toEqual(
      ['5', '0.5', '1', null, "it's", '{"a":[1]}'].map((text) => [text]),
    )
    await expect(worker.query('SELECT $1; SELECT 2', { params: [1] })).rejects.toThrow(
      'bind parameters need a single statement',
    )
  })

  test('stops at the caps, but never in the middle of a write', async () => {
    // The statement would give 25,000 rows; the reply ends at 10,000 and says that it was cut.
    expect(await worker.query(`${numbers(25_000)} SELECT x FROM n`)).toMatchObject({
      rowCount: 10_000,
      truncated: true,
    })
    // One row of nine million bytes is already past the size cap, so not even the first is kept.
    expect(await worker.query(`SELECT zeroblob(9000000) FROM items`)).toMatchObject({
      rowCount: 0,
      truncated: true,
    })
    // Writes the ids 11 to 12,010. The cap shortens only the returned rows: stopping there would
    // lose the rest of the insert, so the file must hold 3 + 12,000 rows.
    const insert = `${numbers(12_000)} INSERT INTO items SELECT x + 10, 'new', x FROM n RETURNING id`
    expect(await worker.query(insert)).toMatchObject({ rowCount: 10_000, truncated: true })
    expect(inFile('SELECT count(*) FROM items')).toEqual([[12_003]])
  })

  test('a script gives its last result, and stops at the first statement that fails', async () => {
    const script = `UPDATE items SET name = 'x'; SELECT 1; DELETE FROM items WHERE id = 3`
    expect(await worker.query(script)).toMatchObject({
      columns: [],
      rowCount: 1,
      command: 'DELETE',
    })
    // A script with a comment alone has no statement to run, which is an empty result and not an
    // error.
    expect(await worker.query('-- nothing')).toMatchObject({ columns: [], rowCount: 0 })
    // The column is named like the code of a broken pipe, which the error message then repeats.
    // That must not make an ordinary SQL error count as a lost connection.
    const failing = worker.query('DELETE FROM items WHERE id = 2; SELECT epipe; DELETE FROM items')
    await expect(failing).rejects.toMatchObject({
      message: 'no such column: epipe',
      reply: { info: { code: 'SQLITE_ERROR' } },
    })
    await expect(failing).rejects.not.toHaveProperty('reply.fatal')
    // Row 3 went with the first script and row 2 with the statement before the failure. Row 1 is
    // left because the last DELETE was not reached.
    expect(await rowsOf('SELECT id FROM items')).toEqual([[1]])
  })
})

describe('a long statement', () => {
  const cancelled = 'canceling statement due to user request'

  test('holds up no other request, and can be cancelled', async () => {
    const long = worker.query(count)
    // The main session is busy with the count, so this read goes to a second, read-only session on
    // the same file.
    expect(await side('SELECT count(*) FROM items')).toMatchObject({ rows: [[3]] })
    await worker.ask('introspect', {})
    await worker.ask('ping', { message: '' })
    // No side read is running, and the user's own statement must not be hit by a cancel that is
    // meant for side reads.
    expect(await worker.ask('cancelAux', {})).toMatchObject({ delivered: false })
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(long).rejects.toThrow(cancelled)
    const next = worker.query(count) // waits for the process that takes over
    await worker.ask('ping', { message: '' })
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(next).rejects.toThrow(cancelled)
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
    // With nothing running there is nothing to deliver the cancel to.
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: false })
  })

  test('is undone as a whole when it wrote', async () => {
    const update = worker.query(`${endless} INSERT INTO items SELECT x + 10, 'new', x FROM n`)
    await new Promise((resolve) => setTimeout(resolve, 500)) // until it has written something
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(update).rejects.toThrow(cancelled)
    expect(inFile('SELECT count(*) FROM items')).toEqual([[3]])
    // Shows that the connection is usable again after the cancel and can write, which a lock left
    // behind would prevent. It also empties the table for the next part.
    expect(await worker.query(`DELETE FROM items`)).toMatchObject({ rowCount: 3 })

    // The ids can start at 1 here because the table is empty by now.
    const last = worker.query(`${endless} INSERT INTO items SELECT x, 'new', x FROM n`)
    await new Promise((resolve) => setTimeout(resolve, 500))
    await worker.ask('disconnect', {})
    await expect(last).rejects.toThrow('the connection was closed')
    const copy = join(folder, 'copy.db')
    copyFileSync(path, copy) // without the journal, which could still undo half a change
    // Zero rows even without a journal to roll back from, so the disconnect must have finished
    // undoing the insert in the file itself.
    expect(inFile('SELECT count(*) FROM items', copy)).toEqual([[0]])
  })

  test('is not stopped at the price of earlier changes', async () => {
    await worker.ask('beginTxn', {})
    const first = worker.query(count) // nothing is lost yet, and the transaction stays open
    await worker.ask('ping', { message: 'it has begun by now' })
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(first).rejects.toThrow(cancelled)
    await worker.query('DELETE FROM items WHERE id = 1')
    // The DELETE is still uncommitted, so another program sees all three rows.
    expect(inFile('SELECT count(*) FROM items')).toEqual([[3]])
    // Gives a row for every 2,000 steps, so it can be stopped between two rows. The process lives
    // on, and with it the transaction and its DELETE.
    const rows = worker.query(`${endless} SELECT x FROM n WHERE x % 2000 = 0`)
    await worker.ask('ping', { message: 'it has begun by now' })
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(rows).rejects.toThrow(cancelled)
    expect(await rowsOf('SELECT id FROM items')).toEqual([[2], [3]])
    // Without rows this statement could be ended only together with its process, which would take
    // the uncommitted DELETE along. The cancel therefore has to report failure.
    void worker.query(count)
    await worker.ask('ping', { message: 'it has begun by now' })
    await expect
      .poll(() => worker.ask('cancel', {}))
      .toMatchObject({ delivered: false, failed: true })
  })

  test('is not stopped at the price of what only this connection has', async () => {
    const other = join(folder, 'other.db')
    // Writes a full copy to another file, so other.items holds the same three rows.
    await worker.query(`VACUUM INTO '${other}'`)
    await worker.query(`ATTACH '${other}' AS other`)
    const first = worker.query(count)
    await worker.ask('ping', { message: 'it has begun by now' })
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(first).rejects.toThrow(cancelled)
    // An attached file can be attached again by the process that takes over, so it does not stand
    // in the way of the cancel.
    expect(await rowsOf('SELECT count(*) FROM other.items')).toEqual([[3]])
    // A temporary table lives in this connection alone and would be gone with its process, so from
    // here on the cancel is refused.
    await worker.query('CREATE TEMP TABLE found AS SELECT 1')
    void worker.query(count)
    await worker.ask('ping', { message: 'it has begun by now' })
    await expect
      .poll(() => worker.ask('cancel', {}))
      .toMatchObject({ delivered: false, failed: true })
  })

  // Runs a statement, cancels it and checks its error. The cancel is polled because one that
  // arrives before the statement has begun is not delivered.
  const cancel = async (sql: string, options?: { autoBegin: boolean }) => {
    const running = worker.query(sql, options)
    await side('SELECT 1') // in a process of its own, whose start leaves the statement time to begin
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(running).rejects.toThrow(cancelled)
  }

  test('leaves the settings and the savepoints as they were', async () => {
    await worker.query('PRAGMA foreign_keys = OFF; PRAGMA case_sensitive_like(1)')
    await worker.query('BEGIN IMMEDIATE; PRAGMA foreign_keys = ON; SAVEPOINT mark') // ignored here
    await cancel(count)
    await cancel(count) // the next process knows as much as the first
    // The first 0 is foreign_keys, still off. The second says that 'a' LIKE 'A' is false, so the
    // case-sensitive setting survived as well.
    expect(await rowsOf(`SELECT *, 'a' LIKE 'A' FROM pragma_foreign_keys`)).toEqual([[0, 0]])
    // RELEASE fails for a savepoint that does not exist, so it must have been set again. The
    // transaction stays active because BEGIN opened it, not the savepoint.
    expect(await worker.query('RELEASE mark')).toMatchObject({ txnState: 'active' })
    await worker.query('COMMIT')
    // The script asks for a transaction if it needs one, but it only reads, so the cancel must not
    // leave one open.
    await cancel(`SELECT 1; ${count}`, { autoBegin: true })
    expect(await worker.query('SELECT 1')).toMatchObject({ txnState: 'none' })
  })

  test('leaves the numbers of the last rows as they were', async () => {
    const read = 'SELECT last_insert_rowid(), changes(), total_changes()'
    // The three statements give changes() the values 1, 4 and 0, while the last inserted id stays
    // 41. A new process starts with zeros, so the numbers have to be carried over.
    for (const sql of [
      'INSERT INTO items (id, name) VALUES (41, NULL)',
      'UPDATE items SET name = NULL',
      'UPDATE items SET name = NULL WHERE false',
    ]) {
      await worker.query(sql)
      const before = await rowsOf(read)
      await cancel(count)
      // The second cancel checks that the process which took over can hand the numbers on too.
      await cancel(count)
      expect(await rowsOf(read)).toEqual(before)
    }
    // A write must see the carried value as well, not only a SELECT that reads it back.
    await worker.query('CREATE TABLE child AS SELECT last_insert_rowid() AS parent')
    expect(await rowsOf('SELECT * FROM child')).toEqual([[41]])
    // Whatever restores the numbers may leave no temporary table behind, since one would make
    // later statements impossible to cancel by ending the process.
    expect(await rowsOf('SELECT count(*) FROM sqlite_temp_schema')).toEqual([[0]])
  })

  test('ends between two statements where a kill would cost too much', async () => {
    await worker.query('BEGIN; DELETE FROM items WHERE id = 1')
    // The uncommitted DELETE rules out ending the process, and each count gives only one row. But
    // each is short, so the script can stop before the next of its 5,000 statements.
    await cancel(`${numbers(100_000)} SELECT count(*) FROM n;`.repeat(5_000))
    expect(await rowsOf('SELECT id FROM items')).toEqual([[2], [3]])
  })

  test.each(['cancel', 'disconnect'] as const)(
    'is saved, and says so, when a %s comes too late',
    async (stop) => {
      // In this mode a commit goes to the log first and is copied into the main file afterwards,
      // which gives the test a moment when the change is saved but the statement still runs.
      await worker.query('PRAGMA journal_mode = WAL')
      const insert = worker.query(
        `${numbers(60)} INSERT INTO items SELECT x + 10, zeroblob(1000000), x FROM n`,
      )
      // The file itself grows only after the commit, from the log.
      await expect.poll(() => statSync(path).size, { interval: 1 }).toBeGreaterThan(1e6)
      // The insert is committed by now, so neither request may turn its success into an error. All
      // 60 rows have to be reported.
      await worker.ask(stop, {})
      expect(await insert).toMatchObject({ rowCount: 60 })
    },
  )

  test('that may not be killed holds up nothing once its connection is closed', async () => {
    // With the journal in memory, a process killed halfway through a write leaves nothing to roll
    // back from, and the file may be damaged. So this statement has to be left alone.
    await worker.query('PRAGMA journal_mode = MEMORY')
    const running = worker.query(`BEGIN; DELETE FROM items; ${count}`)
    await side('SELECT 1')
    // Connecting closes the old connection first, and must not wait for the count to finish.
    await connect()
    // Either message is right: it depends on whether the close or the end of the process is
    // noticed first.
    await expect(running).rejects.toThrow(/connection was closed|SQLite process ended/)
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
  })

  test('lets side reads see what is committed, and does not fail for them', async () => {
    // Only rows up to the WHERE limit are written, but the recursion goes on to three million, so
    // the statement stays busy long enough for a side read to begin.
    const slowly = `${numbers(3_000_000)} INSERT INTO items SELECT x + 10, zeroblob(1000000), x FROM n`
    const insert = worker.query(`${slowly} WHERE x <= 30`)
    // Holds a read lock without end. In the default journal mode that blocks the commit, so the
    // insert can succeed only if the worker stops this read.
    const endlessRead = side(`${endless} SELECT count(*) FROM items, n`)
    expect(await insert).toMatchObject({ rowCount: 30 })
    // On a busy machine it may have begun too late to be in the way.
    const stopRead = () => Promise.race([endlessRead.catch(String), worker.ask('cancelAux', {})])
    await expect.poll(stopRead).toMatch(/database is locked|user request/)

    void worker.query(
      `${endless} INSERT INTO items SELECT x + 99, zeroblob(1000000), x FROM n WHERE x <= 30`,
    )
    // The 30 rows committed above make 33 with the first three. The unfinished insert adds none,
    // however far it has come when a read begins.
    for (let times = 0; times < 20; times++) {
      expect(await side('SELECT count(*) FROM items')).toMatchObject({ rows: [[33]] })
    }
  })

  test('ends at its timeout', async () => {
    // Holds for this test only, because the connect before each test sets the timeout back to 0.
    await worker.ask('setStatementTimeout', { timeoutMs: 200 })
    // One statement gives no row and the other gives them steadily, so the timeout has to work
    // both within a step and between rows.
    for (const sql of [count, `${endless} SELECT x FROM n WHERE x % 2000 = 0`]) {
      await expect(worker.query(sql)).rejects.toThrow(
        'canceling statement due to statement timeout',
      )
    }
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
  })
})

test('no statement outlives the worker', async () => {
  const other = await startWorker()
  await other.ask('connect', { config: configOf() })
  void other.query(`${endless} INSERT INTO items SELECT x + 10, 'new', x FROM n`)
  await new Promise((resolve) => setTimeout(resolve, 300))
  // SIGKILL leaves the worker no chance to clean up, so the process that runs the statement has to
  // notice by itself that the worker is gone.
  other.process.kill('SIGKILL')
  // Polled because the write lock is held until that process has ended. Three deleted rows show
  // that its unfinished insert was undone.
  await expect
    .poll(() => worker.query('DELETE FROM items'))
    .toMatchObject({
      rowCount: 3,
    })
})

test('a process that dies is a lost connection, with the changes it held', async () => {
  await worker.ask('beginTxn', {})
  await worker.query('DELETE FROM items')
  // Lists the child processes of the worker, so that they are killed while the worker itself lives
  // on to report the loss.
  const processes = execFileSync('pgrep', ['-P', String(worker.process.pid)], { encoding: 'utf8' })
  for (const pid of processes.trim().split('\n')) process.kill(Number(pid), 'SIGKILL')
  await expect
    .poll(() => worker.query('SELECT 1').catch((error: WorkerRequestError) => error.reply))
    .toMatchObject({ fatal: 'connection-lost', txnLost: true })
  await connect()
  // The DELETE was never committed, so all three rows are back.
  expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
})

test.each(['delete', 'wal'])(
  'a file made anew is opened in place of the old one: %s',
  async (mode) => {
    // Deletes the database with its side files and puts another under the same path. A session
    // that had the old one open would go on using the deleted file.
    const replace = (name: string) => {
      for (const file of readdirSync(folder)) rmSync(join(folder, file))
      const database = new Database(path)
      database.pragma(`journal_mode = ${mode}`)
      database.exec(`CREATE TABLE items (id INTEGER PRIMARY KEY, name TEXT);
      INSERT INTO items VALUES (1, '${name}')`)
      // Returned open, since closing the last connection in WAL mode would move the log into the
      // file and remove it. This way the worker has to read the log as well.
      return database
    }
    await worker.query(`PRAGMA journal_mode = ${mode}`)
    const second = replace('second')
    const updates = [{ sql: `UPDATE items SET name = name || '!' WHERE id = 1` }]
    // No transaction is open, so nothing is lost by changing to the new file. The generation also
    // stays valid, because the user did not connect again.
    await worker.ask('commitEditBatch', { connectionGen, updates })
    expect(await rowsOf('SELECT name FROM items')).toEqual([['second!']])
    expect(second.prepare('SELECT name FROM items').pluck().all()).toEqual(['second!'])
    second.close()

    await worker.query('BEGIN; DELETE FROM items')
    const third = replace('third')
    // The DELETE belongs to the file that is gone. A COMMIT that succeeded would claim a change
    // which the new file does not have.
    await expect(worker.query('COMMIT')).rejects.toMatchObject({ loss: 'undone' })
    await connect()
    expect(await rowsOf('SELECT name FROM items')).toEqual([['third']])
    third.close()

    // A temporary table hides the file's table of the same name. If the worker quietly opened the
    // new file, the next DELETE would empty the real table instead.
    await worker.query('CREATE TEMP TABLE items (id)')
    const fourth = replace('fourth')
    await expect(worker.query('DELETE FROM items')).rejects.toMatchObject({ loss: 'undone' })
    await connect()
    expect(await rowsOf('SELECT name FROM items')).toEqual([['fourth']])
    fourth.close()
    rmSync(path)
    await expect(worker.query('DELETE FROM items')).rejects.toThrow('database file not found')
  },
)

describe('transactions', () => {
  test('their state is that of SQLite', async () => {
    // The second round finds a transaction already open, where a plain BEGIN would fail. The
    // request answers with the state instead.
    for (let times = 0; times < 2; times++) {
      expect(await worker.ask('beginTxn', {})).toMatchObject({ state: 'active' })
    }
    expect(await worker.query('ROLLBACK')).toMatchObject({ txnState: 'none' })
    // Committing with no transaction open is likewise answered with the state, not with an error.
    expect(await worker.ask('commitTxn', {})).toMatchObject({ state: 'none' })
  })

  test('a write that fails outside of one leaves what SQLite would', async () => {
    await worker.query(`CREATE TABLE lines (id INT UNIQUE,
      item INT REFERENCES items DEFERRABLE INITIALLY DEFERRED) STRICT`)
    // The last value is the number of rows left. The third case fails only at the commit, since
    // item 99 is missing and the key is deferred. OR FAIL keeps the rows before the failing one,
    // so its first row stays.
    for (const [insert, failure, left] of [
      ['INTO lines VALUES (1, 1), (1, 1)', 'UNIQUE', 0],
      ['OR ROLLBACK INTO lines VALUES (1, 1), (1, 1)', 'UNIQUE', 0],
      ['INTO lines VALUES (1, 1), (2, 99)', 'FOREIGN KEY', 0],
      [`INTO lines VALUES (1, 1), ('two', 1)`, 'cannot store TEXT', 0],
      ['OR FAIL INTO lines VALUES (1, 1), (1, 1)', 'UNIQUE', 1],
    ] as const) {
      await expect(worker.query(`INSERT ${insert}`)).rejects.toThrow(failure)
      expect(await worker.query('SELECT count(*) FROM lines'), insert).toMatchObject({
        rows: [[left]],
        txnState: 'none',
      })
    }
  })

  test('one is opened for a statement that needs it, and only then', async () => {
    const run = (sql: string) => worker.query(sql, { autoBegin: true })
    // SQLite ignores this setting inside a transaction and refuses VACUUM there, so both have to
    // run without one even though autoBegin is set.
    expect(await run('PRAGMA foreign_keys = OFF')).toMatchObject({ txnState: 'none' })
    expect(await run('VACUUM')).toMatchObject({ txnState: 'none' })
    await expect(run('SELECT nope')).rejects.toThrow('no such column')
    // Zero proves that the setting took effect, so no transaction was open around it.
    expect(await rowsOf('PRAGMA foreign_keys')).toEqual([[0]])
    expect(await worker.query('SELECT 1')).toMatchObject({ txnState: 'none' })
    expect(await run('DELETE FROM items')).toMatchObject({ txnState: 'active' })
    // The DELETE waits in the transaction opened for it, so the file still has its three rows.
    expect(inFile('SELECT count(*) FROM items')).toEqual([[3]])
  })
})

describe('read-only', () => {
  const target = join(folder, 'written')
  const statements = readOnlyStatements('sqlite', target)
  const prepare = () =>
    worker.query('CREATE TABLE orders (id integer); INSERT INTO orders VALUES (1), (2)')
  // Three things a statement could have changed: another file beside the database, the rows of a
  // table, and a number in the file's header.
  const untouched = () => [
    existsSync(target),
    inFile('SELECT id FROM orders'),
    inFile('PRAGMA user_version'),
  ]
  const asBefore = [false, [[1], [2]], [[0]]]

  test('a connection runs every read and nothing else', async () => {
    await prepare()
    await connect({ readOnly: true })
    for (const { sql, verdict } of statements) {
      const run = worker.query(sql)
      if (verdict === 'reads') await run
      else await expect(run, sql).rejects.toThrow(/read-?only/i)
      // Tried after each statement, because one that had lifted the restriction would otherwise go
      // unnoticed.
      await expect(worker.query('INSERT INTO orders VALUES (3)'), sql).rejects.toThrow(/readonly/)
    }
    expect(untouched()).toEqual(asBefore)
  })

  test('side reads change neither the data nor the connection that they share', async () => {
    await prepare()
    // With the main session idle, side reads run on this very connection. Its open transaction is
    // what they could commit, roll back or add to.
    await worker.query('BEGIN; DELETE FROM items')
    const settings = () => rowsOf('SELECT * FROM pragma_query_only, pragma_foreign_keys')
    for (const { sql, verdict } of [
      ...statements,
      { sql: 'PRAGMA main.user_version', verdict: 'reads' },
      { sql: 'PRAGMA table_info(orders)', verdict: 'reads' },
      ...['COMMIT', 'ROLLBACK', 'END', 'SAVEPOINT a', 'EXPLAIN PRAGMA foreign_keys = 0'].map(
        (sql) => ({ sql, verdict: 'writes' }),
      ),
    ]) {
      // Both ways of reading get the same statement and have to reach the same verdict.
      const reads = [side(sql), worker.ask('aiQuery', { sql })]
      for (const read of reads) {
        if (verdict === 'reads') await read
        else await expect(read, sql).rejects.toThrow(/^rejected: /)
      }
    }
    // query_only is off again, so the user can still write on the shared connection, and
    // foreign_keys was not switched off.
    expect(await settings()).toEqual([[0, 1]])
    expect(await worker.ask('rollbackTxn', {})).toMatchObject({ state: 'none' })
    expect(untouched()).toEqual(asBefore)
    // Three rows, because the DELETE was still pending when it was rolled back. Had the COMMIT
    // among the side reads run, there would be two.
    expect(inFile('SELECT count(*) FROM items')).toEqual([[3]])
    await expect(side('PRAGMA journal_mode = WAL')).rejects.toThrow(
      'rejected: PRAGMA journal_mode = … changes the connection',
    )
    await expect(worker.ask('aiQuery', { sql: 'SELECT 1; SELECT 2' })).rejects.toThrow(
      'rejected: AI queries must be a single SQL statement',
    )
  })
})

test('edits are saved together, within the transaction of the user', async () => {
  const commit = (...updates: { sql: string; params?: unknown[]; kind?: 'insert' }[]) =>
    worker.ask('commitEditBatch', { connectionGen, updates })
  const rename = (id: number) => ({
    sql: 'UPDATE items SET name = $1 WHERE id = $2',
    params: ['new', id],
  })
  // No row has the id 99, so the first edit is undone with it. The index counts from 0, so 1 means
  // the second edit.
  expect(await commit(rename(1), rename(99))).toMatchObject({
    applied: 0,
    conflicts: [{ index: 1, reason: 'no-match' }],
  })
  const insert = { sql: 'INSERT INTO items (id) VALUES (2)', kind: 'insert' as const }
  expect(await commit(rename(1), insert)).toMatchObject({ conflicts: [{ reason: 'duplicate' }] })
  // The message counts from 1, unlike the index of a conflict.
  await expect(commit(rename(1), { sql: 'UPDATE items SET nope = 1' })).rejects.toThrow(
    'Edit 2 of 2 failed: no such column: nope. Nothing was saved.',
  )
  expect(inFile(`SELECT count(*) FROM items WHERE name = 'new'`)).toEqual([[0]])

  await worker.ask('beginTxn', {})
  // Inside the user's transaction the edits are applied but not committed: the file does not show
  // them, and the rollback below takes them back.
  expect(await commit(rename(1))).toMatchObject({ state: 'active', applied: 1 })
  expect(inFile(`SELECT count(*) FROM items WHERE name = 'new'`)).toEqual([[0]])
  await worker.ask('rollbackTxn', {})
  expect(await commit(rename(1), rename(2))).toMatchObject({ state: 'none', applied: 2 })
  expect(inFile(`SELECT id FROM items WHERE name = 'new'`)).toEqual([[1], [2]])
  // Plays a batch that was prepared before the present connection was opened.
  connectionGen--
  await expect(commit(rename(1))).rejects.toThrow('opened anew after this edit batch')
})

test('explains a statement without running it', async () => {
  const explain = async (sql: string) =>
    openRows((await worker.ask('explain', { sql, analyze: true })).result)
  // The closing semicolon does not count as a second statement.
  const { rows, columns } = await explain('DELETE FROM items WHERE id = 1;')
  expect(columns).toMatchObject([{ name: 'QUERY PLAN', dataTypeName: 'json' }])
  expect(JSON.parse(rows[0]![0] as string)).toMatchObject([
    { Plan: { Plans: [{ 'Relation Name': 'items' }] } },
  ])
  await expect(explain('SELECT 1; SELECT 2')).rejects.toThrow(
    'Explain takes exactly one statement.',
  )
  // The DELETE was planned and not run, even though analyze was asked for.
  expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
})

test('exports every row, and can be cancelled', async () => {
  const filePath = join(folder, 'out.csv')
  const request = { format: 'csv' as const, filePath, jobId: 'job' }
  // Three times as many rows as a query returns at most, so an export must not be bound by that
  // cap.
  const rows = `${numbers(30_000)} SELECT x, x'ff' AS b FROM n`
  expect(await worker.ask('exportQuery', { ...request, sql: rows })).toMatchObject({
    rowCount: 30_000,
  })
  expect(readFileSync(filePath, 'utf8')).toMatch(/30000,\\xff\s*$/)
  // SQLite keeps bytes among texts, and a text that only looks like them.
  const mixed = `SELECT '\\x00' AS a UNION ALL SELECT x'00ff'`
  // SQL keeps the two apart, as a quoted text and an X'' literal. CSV and JSON write both with \x
  // in front, so there the text and the bytes look alike.
  for (const [format, written] of [
    ['sql', /\('\\x00'\);[^]*\(X'00ff'\);/],
    ['csv', /\\x00\s+\\x00ff/],
    ['json', /"\\\\x00"[^]*"\\\\x00ff"/],
  ] as const) {
    await worker.ask('exportQuery', { ...request, format, sql: mixed })
    expect(readFileSync(filePath, 'utf8')).toMatch(written)
  }
  for (const [sql, refusal] of [
    ['SELECT 1; SELECT 2', 'Export takes exactly one statement.'],
    ['DELETE FROM items', 'Export needs a statement that returns rows.'],
  ] as const) {
    await expect(worker.ask('exportQuery', { ...request, sql })).rejects.toThrow(refusal)
  }
  // The first gives rows all the time and the second none, so the cancel has to work both between
  // rows and within a step.
  for (const sql of [`${endless} SELECT x FROM n`, count]) {
    const endlessExport = worker.ask('exportQuery', { ...request, sql })
    await new Promise((resolve) => setTimeout(resolve, 300)) // it may have begun by now, or not
    await worker.ask('exportCancel', { jobId: 'job' })
    await expect(endlessExport).rejects.toThrow('export cancelled')
  }
  expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
  // The cancelled exports leave no half-written file beside the finished one.
  expect(readdirSync(folder).sort()).toEqual(['out.csv', 'shop.db'])
})

describe('a copy of the file', () => {
  const copy = join(folder, 'copy.db')
  const inCopy = () => {
    const database = new Database(copy, { readonly: true })
    const found = database.prepare('SELECT count(*) FROM items').pluck().get()
    database.close()
    return found
  }

  test.each(['delete', 'wal'])('holds what is committed (journal mode %s)', async (mode) => {
    await worker.query(`PRAGMA journal_mode = ${mode}`)
    // An older file with a log of its own stands under the chosen name. SQLite would apply that
    // log to the new copy, so it has to go.
    writeFileSync(copy, 'what stood there')
    writeFileSync(`${copy}-wal`, 'what belonged to it')
    await worker.query('BEGIN; DELETE FROM items WHERE id = 1')
    expect(await worker.ask('sqliteBackup', { filePath: copy })).toEqual({
      kind: 'sqliteBackupDone',
      id: expect.any(String) as string,
      filePath: copy,
      bytes: readFileSync(copy).length,
    })
    // The DELETE is not committed yet, so the copy has all three rows. After the COMMIT below it
    // has two.
    expect(inCopy()).toBe(3)
    await worker.query('COMMIT')
    await worker.ask('sqliteBackup', { filePath: copy })
    expect(inCopy()).toBe(2)
    expect(readdirSync(folder).filter((name) => name.includes('partial'))).toEqual([])
  })

  test('never replaces the database itself, by whatever name', async () => {
    symlinkSync(path, join(folder, 'link.db'))
    linkSync(path, join(folder, 'twin.db'))
    // The same file by its plain name, by a detour through the parent folder, by a symbolic link
    // and by a hard link. Comparing paths as text would miss the last three.
    for (const name of ['shop.db', '../' + basename(folder) + '/shop.db', 'link.db', 'twin.db']) {
      // Put together by hand because join would resolve the ".." and hide the detour.
      const filePath = `${folder}/${name}`
      await expect(worker.ask('sqliteBackup', { filePath })).rejects.toThrow(
        'Choose a different file than the database itself.',
      )
    }
    const filePath = join(folder, 'missing', 'copy.db')
    await expect(worker.ask('sqliteBackup', { filePath })).rejects.toThrow('does not exist')
  })
})

test('the structure is that which SQLite sees', async () => {
  // Full of special cases: a column that takes the name ROWID, keys in another order than their
  // columns, references in other letter case, and a view whose table is gone, which must not make
  // the whole request fail.
  await worker.query(`
    CREATE TABLE plain ("ROWID" text, size REAL DEFAULT 1.5, twice AS (size * 2), loose);
    CREATE TABLE pairs (a INT, b VARCHAR(9) NOT NULL, PRIMARY KEY (b, a)) WITHOUT ROWID;
    CREATE TABLE links (id INT PRIMARY KEY, item REFERENCES ITEMS ON DELETE CASCADE, x, y,
      UNIQUE (x, y), FOREIGN KEY (x, y) REFERENCES Pairs (B, a));
    CREATE VIRTUAL TABLE notes USING fts5(body);
    CREATE TABLE gone (a); CREATE VIEW broken AS SELECT a FROM gone; DROP TABLE gone;
    CREATE VIEW cheap AS SELECT id FROM items WHERE price < 2;
    CREATE INDEX by_name ON items (lower(name));
    CREATE TRIGGER tidy AFTER DELETE ON Items BEGIN DELETE FROM links; END;`)
  const introspect = async (opts?: { columnSchemas: string[] }) => {
    const { info } = await worker.ask('introspect', { opts })
    // The reply can be of more than one kind, and this check narrows its type for the lines below.
    if (!('schemas' in info)) throw new Error('this is no schema')
    return info
  }
  const info = await introspect()
  // Only plain gets a hidden row name, as it has no primary key. It is _rowid_ because a column of
  // its own already takes the name ROWID.
  expect(info.tables.map(({ name, kind, implicitRowid }) => [name, kind, implicitRowid])).toEqual([
    ['broken', 'view', undefined],
    ['cheap', 'view', undefined],
    ['items', 'table', undefined],
    ['links', 'table', undefined],
    ['notes', 'table', undefined],
    ['pairs', 'table', undefined],
    ['plain', 'table', '_rowid_'],
  ])
  const columns = (table: string) => info.columns.filter((column) => column.table === table)
  // INTEGER PRIMARY KEY stands for the row id itself: SQLite fills it in when it is left out, and
  // it is not NULL.
  expect(columns('items')[0]).toMatchObject({
    name: 'id',
    isPrimaryKey: true,
    isNullable: false,
    hasDefault: true,
    identity: 'by default',
  })
  // The columns come as declared, a before b, but the key is (b, a), so a is second in it and b
  // first.
  expect(columns('pairs')).toMatchObject([{ keyPosition: 2 }, { keyPosition: 1 }])
  // INT is not INTEGER, so this key is an ordinary column with a unique index. SQLite lets it be
  // NULL and gives it no number.
  expect(columns('links')[0]).toMatchObject({
    isPrimaryKey: true,
    isNullable: true,
    identity: null,
  })
  expect(columns('plain').slice(1)).toMatchObject([
    { dataType: 'REAL', defaultExpr: '1.5', ordinal: 2 },
    { name: 'twice', hasDefault: true, isGenerated: true },
    { dataType: 'any', hasDefault: false },
  ])
  // An FTS5 table also has hidden columns, which are left out.
  expect(columns('notes').map(({ name }) => name)).toEqual(['body'])
  // A key over two columns gives one entry for each. The reference to ITEMS names no column, so it
  // means the primary key, and names come in the spelling of the table they refer to.
  expect(
    info.foreignKeys.map((key) => [key.column, key.refTable, key.refColumn, key.onDelete]),
  ).toEqual([
    ['x', 'pairs', 'b', 'NO ACTION'],
    ['y', 'pairs', 'a', 'NO ACTION'],
    ['item', 'items', 'id', 'CASCADE'],
  ])
  // SQLite keeps no text for the indexes it makes itself for UNIQUE and PRIMARY KEY, so their
  // definition has to be put together from the columns.
  expect(info.indexes).toMatchObject([
    {
      name: 'by_name',
      definition: expect.stringContaining('lower(name)') as string,
      unique: false,
    },
    { table: 'links', unique: true, primary: true },
    {
      definition: 'CREATE UNIQUE INDEX "sqlite_autoindex_links_2" ON "links" ("x", "y")',
      primary: false,
    },
    { table: 'pairs', primary: true },
  ])
  expect(info.triggers).toMatchObject([{ table: 'items', name: 'tidy' }])
  // The filter limits columns and foreign keys only. Tables and indexes come in full, whatever
  // schemas are named.
  expect(await introspect({ columnSchemas: ['other'] })).toMatchObject({
    columns: [],
    foreignKeys: [],
    tables: info.tables,
    indexes: info.indexes,
  })
})
