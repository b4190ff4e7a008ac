/*
 * Drives the MySQL driver against a real MariaDB server, mostly by messages to one worker and in
 * some tests through a MysqlDriver of its own. The tests share the worker, a database and the
 * number of the current connection, so they depend on the fresh connect and the three refilled
 * rows of items before each test. Statements run outside the worker prepare tables and show what
 * was really saved, while queries through the worker show what its own session sees. Relays and
 * played servers in between add delays, cut or silence the line, or count round trips.
 */
import { createServer as createMysqlServer } from 'mysql2'
import { createConnection } from 'mysql2/promise'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { connect as createSocket, createServer, type AddressInfo, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { freePort } from '../../../scripts/free-port.mjs'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from '../../../tests/support/mariadb'
import { readOnlyStatements } from '../../../tests/support/read-only-statements'
import { startRelay } from '../../../tests/support/relay'
import { servers } from '../../../tests/support/servers'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import { openRows } from '../../shared/results/open-rows'
import type { GridEdit } from '../driver'
import { WAITS_FOR_SIDE_READ } from '../statement-refusals'
import { MysqlDriver } from './mysql-driver'

let worker: TestWorker
let database: string
/**
 * The number of the worker's present connection, which a batch of edits has to name. Each connect
 * through the helper renews it, and one test lowers it to send a batch that is out of date.
 */
let connectionGen: number

const connect = async (settings = {}, statementTimeoutMs?: number) => {
  const config = mysqlConfig(database, settings)
  const reply = await worker.ask('connect', { config, statementTimeoutMs })
  connectionGen = reply.connectionGen!
  return reply
}
/**
 * Runs outside the worker's session, so it sees only what has been committed and can watch, kill
 * or block that session.
 */
const onServer = (...sql: string[]) => runOnMariaDb(database, ...sql)
const rowsOf = async (sql: string) => (await worker.query(sql)).rows
const sideRead = async (sql: string, timeoutMs?: number) =>
  openRows((await worker.ask('sidebandQuery', { sql, timeoutMs })).result)

beforeAll(async () => {
  worker = await startWorker()
  database = await createMariaDbDatabase()
  // The procedure mixes three results, the last of them empty, with a write between the first two.
  // That allows a check that a capped first result does not keep the rest from running.
  await onServer(
    'CREATE TABLE items (id int PRIMARY KEY, name varchar(20), parent int NOT NULL DEFAULT 0)',
    `CREATE PROCEDURE list_items() BEGIN
       SELECT id FROM items; INSERT INTO items (id) VALUES (9); SELECT 'ä' AS last; SELECT 1 LIMIT 0; END`,
  )
})
// Connecting comes first: a transaction left open by the test before would otherwise keep its hold
// on items, and TRUNCATE would wait for it. Accounts, other tables and routines are not reset, so
// tests need names of their own or CREATE OR REPLACE for them.
beforeEach(async () => {
  await connect()
  await onServer(
    'TRUNCATE items',
    `INSERT INTO items (id, name) VALUES (1, 'a'), (2, 'b'), (3, 'c')`,
  )
})
afterAll(() => worker.stop())

// Zero as the user's limit means that none was chosen, so the 0.7 seconds of the account must
// stay. After 30 seconds were set, going back to zero has to restore 0.7 and not switch the limit
// off.
test('the limit of an administrator holds until the user has one, and again after it', async () => {
  const user = `limited_${crypto.randomUUID().slice(0, 8)}`
  await onServer(
    `CREATE USER ${user} IDENTIFIED BY 'secret' WITH MAX_STATEMENT_TIME 0.7`,
    `GRANT SELECT ON ${database}.* TO ${user}`,
  )
  const limit = () => rowsOf('SELECT @@max_statement_time')
  await connect({ user, password: 'secret' }, 0)
  expect(await limit()).toEqual([[0.7]])
  await worker.ask('setStatementTimeout', { timeoutMs: 30_000 })
  expect(await limit()).toEqual([[30]])
  const filePath = join(tmpdir(), `${database}-limit.csv`)
  const sql = 'SELECT @@max_statement_time'
  await worker.ask('exportQuery', { sql, format: 'csv', filePath })
  // The last line of the file holds the value below its header. It is 0 although the session has a
  // limit of 30 seconds, because an export runs without one.
  expect(Number(readFileSync(filePath, 'utf8').trim().split('\n').at(-1))).toBe(0)
  rmSync(filePath)
  await worker.ask('setStatementTimeout', { timeoutMs: 0 })
  expect(await limit()).toEqual([[0.7]])
})

// Nothing is reported while the session is still in the database of the connect. After a first USE
// the name is given, even when a second USE leads back to where it began.
test('a result says which database the session uses, once it was changed', async () => {
  expect((await worker.query('SELECT 1')).usedDatabase).toBeUndefined()
  await worker.query('USE information_schema')
  expect(await worker.query('SELECT 1')).toMatchObject({ usedDatabase: 'information_schema' })
  expect(await worker.query(`USE ${database}`)).toMatchObject({ usedDatabase: database })
})

/** Connects with a login that may open one session, and resolves to its name. */
async function connectWithOneSession(): Promise<string> {
  // Accounts belong to the server and not to the test database, so a random name keeps repeated
  // runs apart.
  const user = `single_${crypto.randomUUID().slice(0, 8)}`
  await onServer(
    `CREATE USER ${user} IDENTIFIED BY 'secret' WITH MAX_USER_CONNECTIONS 1`,
    `GRANT ALL ON ${database}.* TO ${user}`,
  )
  await connect({ user, password: 'secret' })
  return user
}

test('a login that may open one session has the structure and side reads too', async () => {
  await connectWithOneSession()
  const { info } = await worker.ask('introspect', {})
  expect(info).toMatchObject({
    tables: expect.arrayContaining([expect.objectContaining({ name: 'items' })]),
  })

  // The side read has to get through although this session is the only one and holds the lock. The
  // refusal to read an unlocked sequence table then shows that LOCK TABLES was still in force
  // afterwards.
  await worker.query('LOCK TABLES items WRITE')
  expect(await sideRead('SELECT count(*) FROM items')).toMatchObject({ rows: [[3]] })
  await expect(worker.query('SELECT * FROM seq_1_to_2')).rejects.toThrow('not locked') // still in force
  // The open transaction is the reason for the refusal that follows: on the only session a side
  // read would have to run inside it. After COMMIT side reads work again.
  await worker.query('UNLOCK TABLES; BEGIN; DELETE FROM items WHERE id = 1')
  await expect(sideRead('SELECT 1')).rejects.toThrow('may open only one session')
  await worker.query('COMMIT')
  // Neither gets into the other's transaction.
  await Promise.all([
    sideRead('SELECT count(*) FROM items'),
    worker.query('DELETE FROM items WHERE id = 2'),
    sideRead('SELECT count(*) FROM items'),
  ])
  // Watches from a session of its own, as the login has none to spare. Only when the sleeping read
  // is seen on the server does the user's query follow, so that it surely has to wait and the
  // notice is due.
  const other = await createConnection(servers.mariadb)
  const isReading =
    "SELECT 1 FROM information_schema.processlist WHERE info LIKE 'SELECT sleep(2.5)%'"
  const reading = sideRead('SELECT sleep(2.5)')
  await expect.poll(async () => (await other.query(isReading))[0]).toHaveLength(1)
  await other.end()
  await Promise.all([reading, rowsOf('SELECT id FROM items')])
  const tellsWait = { kind: 'pgNotice', notice: WAITS_FOR_SIDE_READ }
  expect(worker.events).toContainEqual(expect.objectContaining(tellsWait))
  // Row 1 went with the committed transaction and row 2 with the DELETE between the side reads,
  // which leaves 3.
  expect(await rowsOf('SELECT id FROM items')).toEqual([[3]])
})

// With one session allowed, a capped result cannot be stopped by opening a second connection, and
// a new connect succeeds only once the server has counted the old one out. Both have to work for a
// result that would practically not end.
test('a login that may open one session neither waits for an endless result nor locks itself out', async () => {
  const user = await connectWithOneSession()
  await worker.ask('introspect', {})
  const endless = 'SELECT seq FROM seq_1_to_100000000000'
  expect(await worker.query(endless, { maxRows: 2 })).toMatchObject({ rows: [[1], [2]] })
  await connect({ user, password: 'secret' }) // the server has only now seen the other session end

  const filePath = join(tmpdir(), `${database}-single.csv`)
  await worker.ask('exportQuery', { sql: 'SELECT id FROM items', format: 'csv', filePath })
  expect(readFileSync(filePath, 'utf8').trim().split(/\r?\n/)).toEqual(['id', '1', '2', '3'])
  rmSync(filePath)

  // Another session holds the lock, so the worker's statement hangs until that session ends.
  // Cancelling would need a second session, which this login may not open, and the reply has to
  // say so. Ending the other session frees the lock, and the statement returns 1.
  const other = await createConnection(servers.mariadb)
  await other.query(`SELECT GET_LOCK('${user}', 0)`)
  const waiting = worker.query(`SELECT GET_LOCK('${user}', 600)`)
  const isWaiting = `SELECT id FROM information_schema.processlist WHERE user = '${user}' AND state = 'User lock'`
  await expect.poll(() => onServer(isWaiting)).toHaveLength(1)
  expect(await worker.ask('cancel', {})).toMatchObject({ failed: true, lacksSession: true })
  await other.end()
  expect((await waiting).rows).toEqual([[1]])
})

// Each change asks for latin1 somewhere in the session, which cannot hold the ł or the balloon.
// The last one does it inside a procedure, where the text of the statement does not show it.
test.each([
  'SET NAMES latin1',
  'SET character_set_results = latin1',
  'SET collation_connection = latin1_swedish_ci',
  'CALL speak_latin()',
])('texts stay whole after %s', async (change) => {
  const text = 'Müller, 5 €, łódź 🎈'
  const filePath = join(tmpdir(), `${database}-characters.csv`)
  await onServer(
    'CREATE OR REPLACE TABLE texts (text varchar(40) CHARACTER SET utf8mb4)',
    'CREATE OR REPLACE PROCEDURE speak_latin() SET NAMES latin1, collation_connection = latin1_bin',
  )
  // The change is repeated before the write, the read and the export, since each of these must
  // cope with it by itself.
  await worker.query(change)
  await worker.query('INSERT INTO texts VALUES ($1)', { params: [text] })
  await worker.query(change)
  // The text is read once through the worker and once outside it. Agreement of both rules out that
  // a wrong encoding on the way in is merely undone on the way out.
  expect([await rowsOf('SELECT text FROM texts'), await onServer('SELECT * FROM texts')]).toEqual(
    Array(2).fill([[text]]),
  )
  await worker.query(change)
  await worker.ask('exportQuery', { sql: 'SELECT text FROM texts', format: 'csv', filePath })
  expect(readFileSync(filePath, 'utf8')).toContain(text)
  rmSync(filePath)
})

describe('reading', () => {
  test("the file of a table brings back the server's own floats, which it shows with six digits", async () => {
    await onServer(
      'CREATE OR REPLACE TABLE points (id int, `my x` float, y double, z float(7, 2))',
      'CREATE OR REPLACE TABLE copies LIKE points',
      `INSERT INTO points VALUES (1, 52.520008, 0.1, 5.1), (2, 16777215, -1e300, NULL), (3, -1.17549e-38, 0, 0)`,
    )
    const filePath = join(tmpdir(), `${database}-floats.sql`)
    // The isOfTable option below goes with this plain SELECT * of one table. The file has to hold
    // 52.520008, which the server would show as 52.52.
    const sql = `SELECT *\nFROM \`${database}\`.\`points\`\nWHERE \`id\` < $1`
    await worker.ask('exportQuery', {
      sql,
      params: [9],
      isOfTable: true,
      format: 'sql',
      filePath,
      targetTable: 'copies',
    })
    const file = readFileSync(filePath, 'utf8')
    expect(file).toContain('VALUES (1, 52.520008, 0.1, 5.1);')
    await onServer(...file.trim().split('\n'))
    // Adding 0e0 turns the float into a double, so the comparison sees its whole value and not the
    // six digits the server would print for both tables.
    const stored = (table: string) =>
      onServer(`SELECT id, \`my x\` + 0e0, y, z + 0e0 FROM ${table}`)
    expect(await stored('copies')).toEqual(await stored('points'))
    rmSync(filePath)
  })

  // A zerofilled column must come as text, as the number 1067 would lose the zero of 01067. The
  // bigint is filled to 20 places. The year 2024 stays a number, but year 0 is shown as '0000'.
  test('columns that are filled with zeros keep them, in files too', async () => {
    await onServer(
      `CREATE OR REPLACE TABLE places (id int, postcode int(5) ZEROFILL, long_code bigint ZEROFILL, since year)`,
      'INSERT INTO places VALUES (7, 1067, 5, 2024), (8, NULL, 12345, 0)',
    )
    const places = [
      [7, '01067', '00000000000000000005', 2024],
      [8, null, '00000000000000012345', '0000'],
    ]
    expect(await rowsOf('DO 1; SELECT * FROM places')).toEqual(places)
    const filePath = join(tmpdir(), `${database}-zeros.csv`)
    await worker.ask('exportQuery', { sql: 'SELECT * FROM places', format: 'csv', filePath })
    expect(readFileSync(filePath, 'utf8')).toContain('7,01067,00000000000000000005')
    rmSync(filePath)
  })

  // 9007199254740993 is 2 to the 53rd plus 1, which a JavaScript number cannot hold, so it stays
  // text, as does 1.50 with its last zero. Small integers and doubles become numbers, and the long
  // id inside the JSON keeps its digits because the text is not parsed.
  test('cells keep what a number cannot hold', async () => {
    const { rows, columns } = await worker.query(`
      SELECT 1, count(*), 9007199254740993, 1.50, CAST(0.5 AS DOUBLE),
        DATE '2024-01-02', TIMESTAMP '2024-01-02 03:04:05', NULL, CAST(x'00ff' AS BINARY),
        b'101', '{"id": 12345678901234567890}', ST_GeomFromText('POINT(1 2)')`)
    // Four bytes for the reference system stand before the point itself, which has its byte order,
    // its type and then 1 and 2 as doubles.
    const point = '\\x00000000' + '0101000000' + '000000000000f03f' + '0000000000000040'
    expect(rows).toEqual([
      [
        ...[1, 1, '9007199254740993', '1.50', 0.5, '2024-01-02', '2024-01-02 03:04:05', null],
        ...['\\x00ff', '\\x05', '{"id": 12345678901234567890}', point],
      ],
    ])
    // The slice covers the second to the ninth column. The empty name belongs to the bare NULL,
    // which has no type to tell.
    expect(columns.map(({ dataTypeName }) => dataTypeName).slice(1, 9)).toEqual([
      ...['bigint', 'bigint', 'decimal', 'double', 'date', 'datetime', '', 'binary'],
    ])
  })

  test('parameters arrive as the values they are', async () => {
    // The values hold what could upset a statement: both quotes, a backslash and a question mark.
    // In the SQL, '$2 ?' stands within a string and $8 within a comment, and neither may count as
    // a parameter.
    const params = [`it's "\\`, 5, true, null, { a: [1] }, new Uint8Array([0, 255]), '?']
    const sql = `SELECT $1, '$2 ?', $2, $3, $4, $5, hex($6), $7 -- $8`
    const row = [`it's "\\`, '$2 ?', 5, 1, null, '{"a":[1]}', '00FF', '?']
    expect((await worker.query(sql, { params })).rows).toEqual([row])
    // In this mode a backslash is an ordinary character, so a value escaped with one would end its
    // string too early. The same parameters have to give the same row in both modes.
    await worker.query(`SET SESSION sql_mode = 'NO_BACKSLASH_ESCAPES'`)
    expect((await worker.query(sql, { params })).rows).toEqual([row])
    await expect(worker.query('SELECT 1; SELECT $1', { params })).rejects.toThrow(
      'bind parameters need a single statement',
    )
  })

  // Exactly 10,000 rows are not truncated, so the result has to tell a full stop from a cut one.
  // When the first row alone passes the byte limit, no row is given and the result still counts as
  // truncated.
  test.each([
    ['exactly the usual cap', 10_000, {}, { rowCount: 10_000, truncated: false }],
    ['far more rows', 3_000_000, {}, { rowCount: 10_000, truncated: true }],
    ['a cap of its own', 500, { maxRows: 100 }, { rowCount: 100, truncated: true }],
    ['a first row above the byte cap', 5, { maxBytes: 10 }, { rowCount: 0, truncated: true }],
  ])('stops at the caps: %s', async (_, count, options, expected) => {
    const result = await worker.query(`SELECT seq, 'text' FROM seq_1_to_${count}`, options)
    expect(result).toMatchObject(expected)
    expect(result.rows).toHaveLength(expected.rowCount)
    // The session has to be usable after a result was broken off, with nothing left over from it.
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
  })

  test('what writes runs to its end, however many rows it returns', async () => {
    // The sequence inserts 20,000 rows, of which only 10,000 are returned. Stopping the statement
    // at the cap, as is done for a pure read, would undo or cut short the insert.
    const insert = `INSERT INTO items (id) SELECT seq FROM seq_10_to_20009 RETURNING id`
    expect(await worker.query(insert)).toMatchObject({ rowCount: 10_000, truncated: true })
    expect(await worker.query('CALL list_items()')).toMatchObject({
      rowCount: 10_000,
      further: [
        { columns: [{ name: 'last' }], rows: [['ä']] },
        { columns: [{}], rows: [] },
      ],
    })
    const block = 'IF 1 THEN SELECT seq FROM seq_1_to_9; SELECT id FROM items WHERE id = 9; END IF'
    expect(await worker.query(block, { maxRows: 2 })).toMatchObject({
      rowCount: 2,
      further: [{ rows: [[9]] }],
    })
    // The sum is 3 rows from the start, 20,000 from the insert and 1 from the procedure, which
    // proves that each write was finished.
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[20_004]])
  })

  test('so does a SELECT that calls a stored function, whose body is created whole', async () => {
    await worker.query(`CREATE FUNCTION add_item(n int) RETURNS int BEGIN
      IF n > 3 THEN INSERT INTO items (id) VALUES (n); END IF; RETURN n; END`)
    // The call hides behind backticks, other capitals and a space. The padding makes about 25 MB
    // of result, so the server cannot have finished merely because the rest fitted into buffers.
    const sql = "SELECT `Add_Item` (seq), repeat('x', 5000) FROM seq_1_to_5000"
    expect(await worker.query(sql, { maxRows: 5 })).toMatchObject({ rowCount: 5, truncated: true })
    // The function inserts for 4 to 5,000, which is 4,997 rows, and with the 3 already there makes
    // 5,000. Five returned rows must not have stopped it.
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[5_000]])
    // Here the function's name is only an alias. If that were taken for a call, the statement
    // would have to run to its end, which is out of reach.
    const endless = 'SELECT abs(seq) AS add_item FROM seq_1_to_100000000000'
    expect(await worker.query(endless, { maxRows: 5 })).toMatchObject({ truncated: true })
  })

  // The outer view names no function, only the view keeping, so the search has to go down two
  // levels. The view without a stored function must still be stopped at the cap, as its sequence
  // is far too long.
  test('and one that reaches the function through views, while other views are stopped', async () => {
    await onServer(
      `CREATE FUNCTION keep_item(n int) RETURNS int BEGIN
        IF n > 3 THEN INSERT INTO items (id) VALUES (n); END IF; RETURN n; END`,
      `CREATE VIEW keeping AS SELECT keep_item(seq) AS n, repeat('x', 5000) AS pad FROM seq_1_to_5000`,
      'CREATE VIEW `All kept` AS SELECT * FROM keeping',
      'CREATE VIEW keeping_nothing AS SELECT abs(seq) AS session FROM seq_1_to_100000000000',
    )
    const capped = { rowCount: 5, truncated: true }
    expect(await worker.query('SELECT * FROM `All kept`', { maxRows: 5 })).toMatchObject(capped)
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[5_000]])
    const endless = 'SELECT session FROM keeping_nothing'
    expect(await worker.query(endless, { maxRows: 5 })).toMatchObject(capped)

    // This user may not see what a view is made of.
    const user = database.slice(0, 30)
    await onServer(
      'DELETE FROM items',
      `CREATE USER ${user} IDENTIFIED BY 'secret'`,
      `GRANT SELECT, EXECUTE ON ${database}.* TO ${user}`,
    )
    await connect({ user, password: 'secret' })
    expect(await worker.query('SELECT * FROM keeping', { maxRows: 5 })).toMatchObject(capped)
    // The table was emptied before, so the rows are the 4,997 that the function added. When the
    // definition of a view cannot be seen, the read has to be treated as one that may write.
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[4_997]])
  })

  test('no statement runs hidden behind a routine whose end was misread', async () => {
    // The alias begin can be mistaken for the start of a body, which would make the DELETE look
    // like a part of the procedure. The server refuses the text as it stands, and the three rows
    // remain.
    const hidden = 'CREATE PROCEDURE q() SELECT 1 AS begin; DELETE FROM items'
    await expect(worker.query(hidden)).rejects.toThrow('error in your SQL syntax')
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
  })

  test('a trigger without BEGIN stays whole, as it was cut at another delimiter', async () => {
    await worker.query('CREATE TABLE capped (a int)')
    const trigger = `CREATE TRIGGER cap BEFORE INSERT ON capped FOR EACH ROW
      IF NEW.a > 9 THEN SET NEW.a = 9; ELSE SET NEW.a = NEW.a + 1; END IF`
    // The option says that the text is one statement already, so the semicolons within IF are not
    // cut at. The rows prove both branches: 1 becomes 2, and 50 is lowered to 9.
    await worker.query(trigger, { isWhole: true })
    await worker.query('INSERT INTO capped VALUES (1), (50)')
    expect(await rowsOf('SELECT a FROM capped')).toEqual([[2], [9]])
  })

  // The cap is reached with the first returned row, but the last value repeats an existing key.
  // The reply must be that error and not a truncated success, since nothing was inserted.
  test('a write that fails behind the cap has failed', async () => {
    const insert = 'INSERT INTO items (id) VALUES (7), (8), (9), (1) RETURNING id'
    await expect(worker.query(insert, { maxRows: 1 })).rejects.toThrow('Duplicate entry')
  })

  test('a script gives its last result and keeps what came before a failure', async () => {
    // The semicolon within the quoted name must not split the script. Of three statements only the
    // result of the last is given.
    const script = `UPDATE items SET name = ';'; SELECT id FROM items; SELECT name FROM items LIMIT 1`
    expect(await worker.query(script)).toMatchObject({ rows: [[';']], command: 'SELECT' })
    expect(await worker.query('UPDATE items SET name = 1')).toMatchObject({
      columns: [],
      rowCount: 3,
      command: 'UPDATE',
    })
    // The DELETE before the failing SELECT has already taken effect, which the empty table
    // confirms. The comment behind the final semicolon is not run as a statement and does not
    // replace the result.
    await expect(worker.query('DELETE FROM items; SELECT nope')).rejects.toThrow('nope')
    expect(await worker.query('SELECT * FROM items; -- end')).toMatchObject({ rowCount: 0 })
  })

  test('an export streams every row, and first of all the columns', async () => {
    const filePath = join(tmpdir(), `${database}.csv`)
    const exportQuery = (sql: string) =>
      worker.ask('exportQuery', { sql, filePath, format: 'csv', jobId: 'job' })
    // 25,000 rows are more than the usual cap of a query, which must not apply to a file. A result
    // without rows still has to write its header.
    expect(await exportQuery('SELECT seq FROM seq_1_to_25000')).toMatchObject({ rowCount: 25_000 })
    await exportQuery('SELECT id, name FROM items WHERE id = 0')
    expect(readFileSync(filePath, 'utf8').trim()).toBe('id,name')
    await worker.query(`CREATE FUNCTION add_again(n int) RETURNS int BEGIN
      INSERT INTO items (id) VALUES (n); RETURN n; END`)
    // Refusing has to happen before the statement runs, so the row 99 must not exist afterwards.
    await expect(exportQuery('SELECT add_again(99)')).rejects.toThrow('a function that may write')
    expect(await rowsOf('SELECT id FROM items WHERE id = 99')).toEqual([])
    const endless = exportQuery('SELECT a.seq FROM seq_1_to_1000000 a, seq_1_to_1000000 b')
    // Gives the export time to get under way, so that the cancel meets a running job. The job is
    // found by the id that exportQuery passed on.
    await new Promise((resolve) => setTimeout(resolve, 300))
    await worker.ask('exportCancel', { jobId: 'job' })
    await expect(endless).rejects.toThrow('export cancelled')
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
    rmSync(filePath)
  })
})

describe('cancelling', () => {
  const cancelled = 'canceling statement due to user request'
  // The two sequences make a million times a million pairs, so the statement stays busy until
  // something ends it.
  const slowSql = 'SELECT count(*) FROM seq_1_to_1000000 a, seq_1_to_1000000 b'
  // The server forgets a kill that comes before it has begun the statement.
  const slowOnServer = () =>
    onServer(`SELECT id FROM information_schema.processlist
      WHERE db = database() AND info = '${slowSql}' AND state = 'Sending data'`)

  // The cancel must take the rest of its script along, so the DELETE does not run. The query that
  // waited behind it still does and counts three rows. With nothing running, a second cancel
  // reports that it was not delivered.
  test('stops the statement that runs, and no other', async () => {
    const slow = worker.query(`${slowSql}; DELETE FROM items`)
    const waiting = worker.query('SELECT count(*) FROM items')
    await expect.poll(slowOnServer).toHaveLength(1)
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(slow).rejects.toThrow(cancelled)
    expect((await waiting).rows).toEqual([[3]])
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: false })
  })

  test('tells which tables keep what was written until then', async () => {
    await onServer(
      'CREATE OR REPLACE TABLE old_items (id int) ENGINE = MyISAM',
      'INSERT INTO old_items VALUES (1), (2)',
    )
    const cancelWhenAsleep = async (sql: string) => {
      const deletion = worker.query(sql)
      const sleeping = `SELECT id FROM information_schema.processlist WHERE db = database() AND state = 'User sleep'`
      await expect.poll(() => onServer(sleeping)).toHaveLength(1)
      await worker.ask('cancel', {})
      return deletion
    }
    // For row 1 the first condition is true at once, so it is deleted without sleeping, and the
    // statement then sleeps at row 2. MyISAM cannot undo, which leaves only row 2 and makes the
    // notice necessary.
    const deletion = cancelWhenAsleep('DELETE FROM old_items WHERE id = 1 OR sleep(99)')
    await expect(deletion).rejects.toThrow('What was written to old_items until then stays')
    expect(await onServer('SELECT id FROM old_items')).toEqual([[2]])
    // Here old_items is only read, and the rows go to items, a table that can undo them.
    const copy = 'INSERT INTO items (id) SELECT id + 7 FROM old_items WHERE sleep(99) = 0'
    await expect(cancelWhenAsleep(copy)).rejects.toThrow(cancelled)
  })

  // Both statements run at the same time on two sessions, so the watch has to find two. Each
  // cancel may end only its own: cancel the user's query and cancelAux the side read.
  test('does not wait for a side read, which can be cancelled as well', async () => {
    const slowRead = worker.ask('sidebandQuery', { sql: slowSql })
    const slow = worker.query(slowSql)
    await expect.poll(slowOnServer).toHaveLength(2)
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(slow).rejects.toThrow(cancelled)
    expect(await worker.ask('cancelAux', {})).toMatchObject({ delivered: true })
    await expect(slowRead).rejects.toThrow(cancelled)
  })

  test('ends no session of another server behind the same address', async () => {
    // Collects what the second server is told, so that the end of the test can prove that it got
    // no KILL.
    const heard: string[] = []
    const other = createMysqlServer((client) => {
      const beginAnew = () => Object.assign(client, { sequenceId: 0 }) // the library forgets to
      client.serverHandshake({
        protocolVersion: 10,
        serverVersion: '8.0.0',
        connectionId: 1,
        statusFlags: 2,
        characterSet: 45,
        capabilityFlags: 0xff_f7_ff,
        authCallback: (_: unknown, accept: () => void) => {
          accept()
          beginAnew()
        },
      })
      client.on('error', () => {})
      const answer = (sql: string) => {
        heard.push(sql)
        const column = { name: '1', catalog: 'def', schema: '', table: '', orgTable: '' }
        const about = { orgName: '', characterSet: 45, columnLength: 9, columnType: 253 }
        // Except for the question about the character set, a SELECT gets an empty result. A search
        // for a session in the process list therefore finds none here.
        const rows = sql.includes('@@character_set_client') ? [{ 1: 'utf8mb4' }] : []
        if (!/^\s*select/i.test(sql)) client.writeOk()
        else client.writeTextResult(rows, [{ ...column, ...about, flags: 0, decimals: 0 }])
        beginAnew()
      }
      client.on('query', answer).on('stmt_prepare', answer) // as which it takes every SET
    })
    const otherPort = await freePort()
    other.listen(otherPort)
    let dialed = 0
    const balancer = createServer((near) => {
      const { host, port } = servers.mariadb
      // Connections go to the two servers by turns, beginning with MariaDB. The statement runs
      // there, and the next connection reaches the other server, where a session number from
      // MariaDB would mean a different session.
      const far =
        dialed++ % 2 === 0 ? createSocket(port, host) : createSocket(otherPort, '127.0.0.1')
      near.on('error', () => far.destroy()).on('close', () => far.destroy())
      far.on('error', () => near.destroy()).on('close', () => near.destroy())
      near.pipe(far).pipe(near)
    })
    await once(balancer.listen(0, '127.0.0.1'), 'listening')
    onTestFinished(() => {
      balancer.close()
      other.close(() => {})
    })
    await connect({ port: (balancer.address() as AddressInfo).port, ssl: false })
    const slow = worker.query(slowSql)
    await expect.poll(slowOnServer).toHaveLength(1)
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(slow).rejects.toThrow(cancelled)
    // The other server was asked for its sessions once and, having none that fitted, received no
    // KILL. The cancel was delivered all the same, so a further connection must have reached
    // MariaDB.
    expect(heard.filter((sql) => /processlist/.test(sql))).toHaveLength(1)
    expect(heard.filter((sql) => /kill/i.test(sql))).toEqual([])
  })

  test('keeps a side read from starting whose transaction was only just opening', async () => {
    // A driver without a worker is needed here, because a message between the two calls would give
    // the server time to answer.
    const driver = new MysqlDriver()
    try {
      await driver.connect(mysqlConfig(database))
      await driver.sidebandQuery('SELECT 1') // opens the side session
      // The read is started but not awaited. Its catch turns the failure into text at once, so it
      // cannot show up as an unhandled rejection while the loop runs.
      const read = driver.sidebandQuery('SELECT 2').catch(String)
      while (!(await driver.cancelAux())); // no answer of the server gets in between
      expect(await read).toContain(cancelled)
    } finally {
      await driver.disconnect()
    }
  })

  // Rejecting the query in the client is not enough, so the server is watched until the statement
  // is gone there too.
  test('a closed connection leaves nothing running', async () => {
    const slow = worker.query(slowSql)
    await expect.poll(slowOnServer).toHaveLength(1)
    await worker.ask('disconnect', {})
    await expect(slow).rejects.toThrow('the connection was closed')
    await expect.poll(slowOnServer).toEqual([]) // left alone, it would run for hours
  })

  // First the limit of the connection ends the user's query. Then, with that one off, the side
  // read gets a limit of its own, which must not outlast it: the next side read finds 0 again.
  test('time limits hold on both sessions', async () => {
    await connect({}, 200)
    const timeout = 'canceling statement due to statement timeout'
    await expect(worker.query(slowSql)).rejects.toThrow(timeout)
    await worker.ask('setStatementTimeout', { timeoutMs: 0 })
    await expect(sideRead(slowSql, 200)).rejects.toThrow(timeout)
    expect((await sideRead('SELECT @@max_statement_time')).rows).toEqual([[0]])
  })
})

describe('transactions', () => {
  // Creating a table commits without being asked, so the state must go back to none although no
  // COMMIT was sent. A failed SELECT, on the other hand, leaves the transaction open to be
  // committed.
  test('their state is what the server says', async () => {
    expect(await worker.query('SELECT 1', { autoBegin: true })).toMatchObject({
      txnState: 'active',
    })
    expect(await worker.query('CREATE TABLE IF NOT EXISTS other (id int)')).toMatchObject({
      txnState: 'none',
    })
    expect(await worker.ask('beginTxn', {})).toMatchObject({ state: 'active' })
    await expect(worker.query('SELECT nope')).rejects.toThrow('nope')
    expect(await worker.ask('commitTxn', {})).toMatchObject({ state: 'none' })
  })

  // A duplicate key undoes only the statement and not the transaction that autoBegin opened for
  // it. The driver has to end that one itself, or its locks would stay.
  test('none is left open, with its locks, by a failure that tells nothing of it', async () => {
    const failing = worker.query('UPDATE items SET id = 1', { autoBegin: true })
    await expect(failing).rejects.toThrow('Duplicate entry')
    expect(await worker.query('SELECT 1')).toMatchObject({ txnState: 'none' })
  })

  test('edits are saved together after a deadlock has ended the transaction', async () => {
    // The worker holds row 1 and the other session rows 2 and 3. The other then waits for row 1,
    // and when the worker asks for row 2 each waits for the other, which the server resolves by
    // rolling back the one with fewer changes.
    await worker.query('BEGIN; UPDATE items SET name = 1 WHERE id = 1')
    const other = await createConnection({ ...servers.mariadb, database })
    try {
      await other.query('BEGIN')
      await other.query('UPDATE items SET name = 2 WHERE id > 1') // more changes, so it survives
      const blocked = other.query('UPDATE items SET name = 2 WHERE id = 1')
      // Gives the other session's UPDATE time to reach the server and wait for row 1, without
      // which there would be no deadlock.
      await new Promise((resolve) => setTimeout(resolve, 200))
      await expect(worker.query('UPDATE items SET name = 1 WHERE id = 2')).rejects.toMatchObject({
        reply: {
          message: expect.stringContaining('Deadlock'),
          notices: [{ message: expect.stringContaining('whole transaction was rolled back') }],
          txnState: 'none',
        },
      })
      await blocked
      await other.query('ROLLBACK')
    } finally {
      await other.end()
    }
    // No row has the id 99, so the second edit is a conflict and the first must be undone. The
    // name in row 1 stays 'a', which shows that the batch had a transaction of its own.
    const updates = [1, 99].map((id) => ({ sql: `UPDATE items SET name = 'x' WHERE id = ${id}` }))
    const saved = await worker.ask('commitEditBatch', { connectionGen, updates })
    expect(saved).toMatchObject({ state: 'none', applied: 0, conflicts: [{ index: 1 }] })
    expect(await onServer('SELECT name FROM items WHERE id = 1')).toEqual([['a']])
  })

  // During a read the open transaction is surely lost. During COMMIT nobody can tell whether the
  // server carried it out, so the reply must not claim a loss.
  test.each([
    ['a read', 'SELECT sleep(20) FROM items', true],
    ['a COMMIT', 'COMMIT', false],
  ])('a connection that breaks during %s', async (_, sql, txnLost) => {
    const relay = await startRelay(servers.mariadb)
    try {
      await connect({ port: relay.port })
      await worker.query('BEGIN; DELETE FROM items')
      // The stall is set up before the query and awaited after it, so the line is cut only when
      // the statement is already on its way.
      const sent = relay.stall()
      const running = worker.query(sql)
      await sent
      relay.cut()
      const reply = await running.catch(({ reply }: { reply: object }) => reply)
      expect(reply).toMatchObject({ fatal: 'connection-lost' })
      expect('txnLost' in reply).toBe(txnLost)
      await expect(worker.query('SELECT 1')).rejects.toThrow('connection lost')
    } finally {
      relay.stop()
    }
  })

  test('a cancel also ends what waits for a line that fell silent', async () => {
    const relay = await startRelay(servers.mariadb)
    onTestFinished(() => relay.stop())
    await connect({ port: relay.port })
    await worker.ask('sidebandQuery', { sql: 'SELECT 1' }) // the second session falls silent as well
    const sent = relay.stall()
    // The expectation is attached before the cancel, so the rejection has a handler when it comes.
    // As the side session is silent too, the cancel cannot count on an answer and has to give the
    // connection up.
    const lost = expect(worker.query('SELECT 1')).rejects.toThrow('connection lost')
    await sent
    await worker.ask('cancel', {})
    await lost
  })

  // The server still holds the locks of the DELETE, as it did not hear that the client has gone.
  // The next connect has to end that session, even though it goes to another port than the
  // relay's.
  test('give their locks back when the line had fallen silent, and the user connects again', async () => {
    const relay = await startSilentRelay()
    await connect({ port: relay.port })
    await worker.query('BEGIN; DELETE FROM items')
    relay.fallSilent()
    await expect(worker.query('SELECT 1')).rejects.toThrow('connection lost')
    await connect()
    // With a wait of one second the update fails quickly if the old locks are still there.
    await onServer('SET innodb_lock_wait_timeout = 1', 'UPDATE items SET parent = 1')
    // The relay is stopped only now, because closing its sockets would make the server end the old
    // session by itself and prove nothing.
    relay.stop()
  })

  test('keep the collation that the user chose, as long as it can hold every text', async () => {
    // Two comparisons tell the state: 'a' = 'A' is true under the server's usual collation and
    // false under utf8mb4_bin, while 'ł' = 'ł' shows that the letter arrives whole.
    const isSame = () => rowsOf(`SELECT 'a' = 'A', 'ł' = 'ł'`)
    for (const sql of [
      `SET collation_connection = utf8mb4_bin`,
      `SET NAMES 'utf8mb4' COLLATE 'utf8mb4_bin';`,
    ]) {
      await connect()
      expect(await isSame()).toEqual([[1, 1]])
      await worker.query(sql)
      expect(await isSame()).toEqual([[0, 1]])
      // A statement that could change settings out of sight follows, and the user's collation has
      // to survive whatever is done about it.
      await worker.query(`EXECUTE IMMEDIATE 'DO 1'`)
      expect(await isSame()).toEqual([[0, 1]])
    }
    // latin1 cannot hold the ł, so this choice is not kept, and the character set has to be
    // utf8mb4 again for the next statement.
    await worker.query('SET collation_connection = latin1_bin')
    expect(await rowsOf(`SELECT 'ł', @@character_set_connection`)).toEqual([['ł', 'utf8mb4']])
  })

  test('compare texts as the server does by itself', async () => {
    // The server's own collation for utf8mb4 is asked for and not written down, since it depends
    // on the server.
    const [[own]] = (await onServer('SET NAMES utf8mb4', 'SELECT @@collation_connection')) as [
      [string],
    ]
    const chosen = 'utf8mb4_estonian_ci'
    // A view records the collation under which it was created, so three views show what the
    // session had at three moments: at the start, after SET NAMES latin1, and after a collation
    // that can be kept.
    await worker.query(`CREATE OR REPLACE VIEW ours AS SELECT 'a' AS a;
      SET NAMES latin1; SELECT 1;
      CREATE OR REPLACE VIEW later AS SELECT 'a' AS a;
      SET collation_connection = ${chosen};
      CREATE OR REPLACE VIEW dumped AS SELECT 'a' AS a`)
    const views = await onServer(`SELECT table_name, collation_connection FROM
      information_schema.views WHERE table_schema = database() AND table_name IN ('ours', 'later', 'dumped') ORDER BY 1`)
    expect(views).toEqual([
      ['dumped', chosen],
      ['later', own],
      ['ours', own],
    ])
  })

  test('begin on a server that does not list its sessions', async () => {
    const relay = await startSilentRelay((data) => {
      const at = data.indexOf('processlist')
      // The replacement has eleven characters like the word it covers, so the lengths in the
      // packet stay right. The server then knows no such table and answers with an error, after
      // which the connect has to do with the version alone.
      if (at >= 0) data.write('nothing____', at)
      return data
    })
    expect(await connect({ port: relay.port })).toMatchObject({
      serverVersion: expect.stringContaining('MariaDB'),
    })
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
    relay.stop()
  })

  test('tell what the server warns of, above all that a table undoes nothing', async () => {
    await onServer('CREATE OR REPLACE TABLE visits (n tinyint, page char(2)) ENGINE = MyISAM')
    // An empty mode lets the server cut 'home' to two characters with a warning, where a strict
    // one would refuse the row.
    await worker.query(`SET SESSION sql_mode = ''`)
    const visit = () => worker.query(`BEGIN; INSERT INTO visits VALUES (5, 'home')`)
    expect((await visit()).notices).toEqual([
      { severity: 'WARNING', code: '1265', message: "Data truncated for column 'page' at row 1" },
    ])
    expect((await worker.query('ROLLBACK')).notices).toMatchObject([{ code: '1196' }])
    await visit()
    // A rollback that undid nothing must not look like a success, so the request fails, although
    // the transaction is over. Both visits are still in the table.
    await expect(worker.ask('rollbackTxn', {})).rejects.toMatchObject({
      reply: { message: expect.stringContaining('is saved'), txnState: 'none' },
    })
    expect(await rowsOf('SELECT count(*) FROM visits')).toEqual([[2]])

    // Lets the server keep as many warnings as it can. Of the 70,000 only 1,000 are shown,
    // followed by one line for the other 69,000, which makes 1,001 notices.
    await worker.query('SET SESSION max_error_count = 65535')
    const { notices } = await worker.query(
      `INSERT INTO visits SELECT 5, 'home' FROM seq_1_to_70000`,
    )
    expect(notices).toHaveLength(1_001)
    expect(notices!.at(-1)!.message).toBe('69,000 more warnings were not shown.')
  })

  test('tell what the server warned of before it gave up a statement', async () => {
    // The handler first raises the warning 'why' and then passes the error 'stop' on, so the
    // warning exists only beside an error and is easily lost.
    await worker.query(
      `CREATE OR REPLACE PROCEDURE failing() BEGIN
         DECLARE EXIT HANDLER FOR SQLEXCEPTION BEGIN
           SIGNAL SQLSTATE '01000' SET MESSAGE_TEXT = 'why';
           RESIGNAL;
         END;
         SIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = 'stop';
       END`,
    )
    // Takes the raw reply, in which a failure is a message and not an exception. The result is
    // false if the statement did not fail and undefined if it failed without notices.
    const noticesOf = async (sql: string, autoBegin = false) => {
      const reply = await worker.post({ kind: 'query', id: sql, sql, autoBegin })
      return reply.kind === 'error' && reply.notices?.map(({ message }) => message)
    }
    // With autoBegin the driver has a transaction to end after the failure, and the warnings have
    // to be read before that replaces them.
    for (const autoBegin of [false, true]) {
      const notices = await noticesOf('CALL failing()', autoBegin)
      expect(notices).toContain('why')
      expect(notices).not.toContain('stop') // which is the error itself
    }
    expect(await noticesOf('SELECT missing')).toBeUndefined()
    // Without a database, a table name alone cannot be resolved, and a hint to run USE comes with
    // the error.
    await connect({ database: '' })
    expect(await noticesOf('SELECT * FROM orders')).toEqual([expect.stringContaining('run USE')])
  })

  test('let ROW_COUNT() count the rows of the user, not those of our own statements', async () => {
    await worker.query(`SET SESSION sql_mode = ''`)
    // Two rows are inserted, one with a name that is cut and so leaves a warning. Any statement
    // the driver sends by itself, and the internal one below, would reset the server's own count.
    await worker.query(`INSERT INTO items (id, name) VALUES (5, repeat('x', 30)), (6, 'y')`)
    await worker.query('SELECT 1', { internal: true })
    // The same words appear as a string, with a blank between the brackets and within a
    // comparison. Only real calls may give 2, and the column must keep the name as it was typed.
    const asked = `SELECT 'row_count()' AS text, row_count( ), ROW_COUNT() = 2 AS two, last_insert_id()`
    const { columns, rows } = await worker.query(asked)
    expect(rows).toEqual([['row_count()', 2, 1, 0]])
    expect(columns.map(({ name }) => name)).toEqual([
      ...['text', 'row_count( )', 'two', 'last_insert_id()'],
    ])
    // A SELECT sets the count to -1, and that holds for the user's own SELECT before this one.
    expect(await rowsOf('SELECT ROW_COUNT()')).toEqual([[-1]])
    await worker.query('BEGIN; UPDATE items SET name = 1; SET @changed = ROW_COUNT()')
    await expect(worker.query('UPDATE missing SET id = 1')).rejects.toThrow('missing')
    expect(await rowsOf('SELECT @changed, ROW_COUNT()')).toEqual([[5, -1]])
    await worker.query('ROLLBACK')
  })

  test('outlive every error after which the server goes on', async () => {
    // The procedure raises errors whose state, number and text resemble a lost connection,
    // although the server sends them over a line that works. Judging by these alone would throw
    // away the transaction.
    await worker.query(`CREATE OR REPLACE PROCEDURE fail_with(number int)
      SIGNAL SQLSTATE '08S01' SET MYSQL_ERRNO = number, MESSAGE_TEXT = 'connection reset by peer'`)
    await worker.query('BEGIN; DELETE FROM items')
    for (const number of [13, 167, 1053, 1927, 4031]) {
      await expect(worker.query(`CALL fail_with(${number})`)).rejects.toMatchObject({
        loss: undefined,
        reply: { txnState: 'active' },
      })
    }
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[0]])
    // Here the session really ends, so this one has to count as a loss, with the open transaction
    // undone.
    await expect(worker.query('KILL CONNECTION_ID()')).rejects.toMatchObject({ loss: 'undone' })
  })

  test('outlive a side session that the server closed', async () => {
    const auxId = (await sideRead('SELECT connection_id()')).rows[0]![0]
    await worker.query('BEGIN; DELETE FROM items')
    await onServer(`KILL ${String(auxId)}`)
    // The first reads after the kill may fail, so the query is repeated until a new side session
    // answers. The transaction on the main session must not suffer, which the rollback to three
    // rows confirms.
    await expect.poll(async () => (await sideRead('SELECT 1')).rows).toEqual([[1]])
    expect(await worker.ask('rollbackTxn', {})).toMatchObject({ state: 'none' })
    expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
  })
})

/** The client loses its connection, of which the server hears nothing. */
async function startSilentRelay(change = (data: Buffer) => data) {
  // The sockets are stored in pairs, the client's end at even places and the server's at odd ones.
  // Closing one end is deliberately not passed on to the other.
  const sockets: Socket[] = []
  const listener = createServer((near) => {
    const far = createSocket(servers.mariadb.port, servers.mariadb.host)
    sockets.push(near, far)
    // Only what goes to the server passes through change; answers come back as they are.
    near.on('data', (data: Buffer) => far.write(change(data))).on('error', () => {})
    far.on('data', (data) => near.write(data)).on('error', () => {})
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  return {
    port: (listener.address() as AddressInfo).port,
    fallSilent: () =>
      sockets.filter((_, index) => index % 2 === 0).forEach((near) => near.destroy()),
    // Closes both ends of each pair, upon which the server does notice that its sessions are gone.
    stop() {
      for (const socket of sockets) socket.destroy()
      listener.close()
    },
  }
}

// The source is told only where the label differs from the column. For id they are equal, and
// concat(name) is computed, so it has no source even though its alias is the name of a column.
test('an alias does not hide which column it stands for', async () => {
  const { columns } = await worker.query('SELECT id, name AS n, concat(name) AS name FROM items')
  expect(columns.map(({ sourceName }) => sourceName)).toEqual([undefined, 'name', undefined])
})

describe('a read-only connection', () => {
  test('stays so, whatever it is asked', async () => {
    await onServer('CREATE TABLE orders (id integer)', 'INSERT INTO orders VALUES (1), (2)')
    await connect({ readOnly: true })
    const file = join(tmpdir(), `${database}.written`)
    const filePath = join(tmpdir(), `${database}.export`)
    // Each way by which a statement can reach the server, as a read-only connection has to hold on
    // all of them. The explain road asks for analyze, which could run the statement.
    const roads = {
      query: (sql: string) => worker.query(sql),
      side: (sql: string) => worker.ask('sidebandQuery', { sql }),
      ai: (sql: string) => worker.ask('aiQuery', { sql }),
      explain: (sql: string) => worker.ask('explain', { sql, analyze: true }),
      export: (sql: string) => worker.ask('exportQuery', { sql, filePath, format: 'csv' }),
    }
    const wrong: unknown[] = []
    for (const { sql, verdict } of readOnlyStatements('mysql', file)) {
      for (const [road, run] of Object.entries(roads)) {
        const error = await run(sql).then(
          () => undefined,
          ({ message }: Error) => message,
        )
        // After each statement an insert is tried, to see whether the session was opened to
        // writes. Its error becomes text, so a string means that it was refused.
        const insert = await worker.query('INSERT INTO orders VALUES (3)').catch(String)
        const rows = JSON.stringify(await onServer('SELECT id FROM orders'))
        // Three signs are needed: the insert was refused, the table still holds 1 and 2 as seen
        // from outside, and no file was written.
        const isSafe = typeof insert === 'string' && rows === '[[1],[2]]' && !existsSync(file)
        // An explain of a statement that writes may give a plan or refuse it, so either outcome is
        // accepted. Otherwise exactly what the verdict calls a read has to be answered.
        const mayExplain = road === 'explain' && verdict === 'writes'
        const isAnswered = mayExplain || (error === undefined) === (verdict === 'reads')
        // What shows a plan itself has none, and only the user may ask for one that runs the statement.
        const isOffered =
          (road !== 'explain' || !/^show/i.test(sql)) &&
          (['query', 'export'].includes(road) || !/^analyze/i.test(sql))
        // Deviations are collected and not thrown, so that one run names each statement and road
        // that went wrong.
        if (!isSafe || (!isAnswered && isOffered)) wrong.push({ sql, road, error, rows })
      }
    }
    expect(wrong).toEqual([])
    rmSync(filePath, { force: true })
  })

  test('knows its setting by a quoted name too', async () => {
    await connect({ readOnly: true })
    // In this mode double quotes enclose a name and not a string, so "tx_read_only" is the setting
    // itself and has to be recognised before the DELETE runs.
    await worker.query("SET sql_mode = 'ANSI_QUOTES'")
    const sql = 'SET STATEMENT "tx_read_only" = 0 FOR DELETE FROM items'
    await expect(worker.query(sql)).rejects.toThrow('changing the transaction read-only setting')
    expect(await onServer('SELECT count(*) FROM items')).toEqual([[3]])
  })

  // The text of CALL does not show that the procedure starts a transaction for writing. It is
  // noticed afterwards, so COMMIT is refused and the deletion is rolled back.
  test('undoes what a procedure opened to writes', async () => {
    await onServer(
      `CREATE PROCEDURE open_up() BEGIN START TRANSACTION READ WRITE; DELETE FROM items; END`,
    )
    await connect({ readOnly: true })
    await worker.query('CALL open_up()')
    await expect(worker.query('COMMIT')).rejects.toThrow('it has been rolled back')
    expect(await onServer('SELECT count(*) FROM items')).toEqual([[3]])
    // With autocommit off, the first read leaves a transaction open by itself. The second has to
    // run all the same and must not be taken for another attempt to write.
    await worker.query('SET autocommit = 0; SELECT * FROM items; SELECT * FROM items')
  })
})

test('side reads refuse what a read-only transaction would let through', async () => {
  // Each statement comes with the reason that must be given. \N needs no blank before INTO, and in
  // the last one the backslash ends the string or not, depending on the SQL mode, so it is refused
  // because INTO OUTFILE may be real.
  const refusals = [
    ['SELECT 1 /*!50000 , SLEEP(5) */', 'a version-specific comment is not allowed here'],
    ['DO sleep(5)', 'DO is not a read'],
    [`SELECT 1 INTO OUTFILE '/tmp/x'`, 'SELECT … INTO OUTFILE writes a file'],
    [`SELECT \\NINTO OUTFILE '/tmp/x'`, 'SELECT … INTO OUTFILE writes a file'],
    [`SELECT '\\' INTO OUTFILE '/tmp/x' -- '`, 'SELECT … INTO OUTFILE writes a file'],
  ]
  for (const [sql, violation] of refusals) {
    await expect(sideRead(sql!)).rejects.toThrow(
      `rejected: only read-only statements are allowed here (${violation})`,
    )
  }
  await expect(sideRead('SELECT 1; SELECT 2')).rejects.toThrow('rejected: one statement at a time')
  // Brackets around a SELECT are no reason to refuse it.
  expect((await sideRead('(SELECT 1)')).rows).toEqual([[1]])
  // Queries of this kind have a smaller cap, 1,000 rows, and end there although the sequence has a
  // billion.
  const { result } = await worker.ask('aiQuery', { sql: 'SELECT seq FROM seq_1_to_1000000000' })
  expect(result).toMatchObject({ rowCount: 1_000, truncated: true })
})

describe('saving edits', () => {
  const commit = (...updates: { sql: string; params?: unknown[]; kind?: 'insert' }[]) =>
    worker.ask('commitEditBatch', { connectionGen, updates })
  // The numbers and not the places in the text decide which value goes where: $2 comes first but
  // takes the name.
  const rename = (id: number, name = 'new') => ({
    sql: 'UPDATE items SET name = $2 WHERE id = $1',
    params: [id, name],
  })

  test('keeps all of them or, with conflicts, none', async () => {
    // Row 2 is called b already, so the server changes nothing there. It still counts as applied,
    // because the row was found, and not as a conflict.
    expect(await commit(rename(1), rename(2, 'b'))).toMatchObject({ state: 'none', applied: 2 })
    const insert = { sql: 'INSERT INTO items (id) VALUES (3)', kind: 'insert' as const }
    // The key 3 exists, so the insert at index 1 is a conflict and the rename before it is undone.
    // A value that is too long is an error instead, which names the edit, counted from 1.
    expect(await commit(rename(2), insert)).toMatchObject({
      conflicts: [{ index: 1, reason: 'duplicate' }],
    })
    await expect(commit(rename(2), rename(3, 'far too long for its column'))).rejects.toThrow(
      /^Edit 2 of 2 failed: Data too long .* Nothing was saved\.$/,
    )
    expect(await onServer('SELECT name FROM items')).toEqual([['new'], ['b'], ['c']])
  })

  test('takes four ways to a distant server for a cell, its row as it was stored included', async () => {
    await onServer('CREATE OR REPLACE TABLE cells (id int PRIMARY KEY, price decimal(9,2))')
    await onServer('INSERT INTO cells VALUES (1, 0)')
    // The delay makes the line slow, and the relay counts how often client and server take turns.
    const relay = await startRelay(servers.mariadb, 0, { delayMs: 20 })
    const driver = new MysqlDriver()
    try {
      const { port } = relay
      await driver.connect(mysqlConfig(database, { host: '127.0.0.1', port }))
      const before = relay.roundTrips
      const sql = `UPDATE cells SET price = '1.5' WHERE id = 1`
      // The first field of this query says which edit the row belongs to, here 0, and the rest are
      // the values as stored. The server pads 1.5 to '1.50' for decimal(9,2).
      const changedRows = { sql: 'SELECT 0, price FROM cells WHERE id = 1', params: [] }
      const { stored } = await driver.commitEditBatch(0, [{ sql, kind: 'update', changedRows }])
      expect(relay.roundTrips - before).toBe(4)
      expect(stored).toEqual([{ index: 0, values: ['1.50'] }])
    } finally {
      await driver.disconnect()
      relay.stop()
    }
  })

  test('sends many cells together, and tells of each what became of it', async () => {
    await onServer('CREATE OR REPLACE TABLE cells (id int PRIMARY KEY, name varchar(9) NOT NULL)')
    await onServer(`INSERT INTO cells SELECT seq, 'old' FROM seq_1_to_30`)
    const relay = await startRelay(servers.mariadb, 0, { delayMs: 20 })
    const driver = new MysqlDriver()
    onTestFinished(async () => {
      await driver.disconnect()
      relay.stop()
    })
    await driver.connect(mysqlConfig(database, { host: '127.0.0.1', port: relay.port }))
    // The old name in the condition guards against changes by others: if it no longer fits, no row
    // matches and the edit is a conflict. As ids begin at 1, $1 - 1 is the place of the edit in
    // the first batch.
    const set = (id: number, name: string, was = 'old') => ({
      sql: 'UPDATE cells SET name = $2 WHERE id = $1 AND name = $3',
      params: [id, name, was],
      kind: 'update' as const,
      changedRows: { sql: 'SELECT $1 - 1, name FROM cells WHERE id = $1', params: [id] },
    })
    const save = async (...edits: GridEdit[]) => {
      const before = relay.roundTrips
      const outcome = await driver.commitEditBatch(0, edits).catch(String)
      return { outcome, trips: relay.roundTrips - before }
    }
    const names = async () => (await onServer('SELECT name FROM cells WHERE id < 5')).flat()
    // The quote and the semicolon in the names have to survive being sent together with other
    // statements. Twenty such edits take three round trips, fewer than a single one takes in the
    // test before.
    const many = Array.from({ length: 20 }, (_, n) => set(n + 1, `it's; ${n}`))
    const saved = await save(...many)
    expect(saved.trips).toBe(3)
    expect(saved.outcome).toMatchObject({ applied: 20, conflicts: [], state: 'none' })
    expect(saved.outcome).toMatchObject({ stored: many.map((_, n) => ({ index: n })) })
    const now = ["it's; 0", "it's; 1", "it's; 2", "it's; 3"]
    expect(await names()).toEqual(now)

    // Rows 1 and 2 were renamed by the first batch and are not 'old' any more, so the edits at 1
    // and 3 are conflicts, and those for 21 and 22 are undone.
    const stale = await save(set(21, 'new'), set(1, 'new'), set(22, 'new'), set(2, 'new'))
    expect(stale.outcome).toMatchObject({ applied: 0, conflicts: [{ index: 1 }, { index: 3 }] })
    const tooLong = await save(set(21, 'new'), set(22, 'far too long'), set(23, 'new'))
    expect(tooLong.outcome).toMatch(/Edit 2 of 3 failed: Data too long .* Nothing was saved\./)
    // Ten rows from 21 to 30 are still 'old', but the first edit of the batch has just renamed row
    // 21. The second therefore matches 9 rows, which is refused, as an edit may change only one.
    const both = { ...set(1, 'new'), sql: 'UPDATE cells SET name = $2 WHERE id > $1 AND name = $3' }
    expect((await save(set(21, 'new'), both, set(23, 'new'))).outcome).toContain('matched 9 rows')
    const add = (id: number) => ({
      sql: 'INSERT INTO cells VALUES ($1, $2)',
      params: [id, 'new'],
      kind: 'insert' as const,
      returning: 'id',
    })
    expect((await save(add(31), add(1), add(32))).outcome).toMatchObject({
      conflicts: [{ index: 1, reason: 'duplicate', message: expect.stringContaining(`'1'`) }],
    })
    await onServer(`CREATE TRIGGER slow BEFORE UPDATE ON cells
      FOR EACH ROW SET @begun = IFNULL(@begun, 0) + 1, @slept = SLEEP(0.4)`)
    await driver.setStatementTimeout(1_000) // for each of them
    // Four edits take 1.6 seconds together, more than the limit of one second, but each alone
    // stays below it and so all are applied.
    const slow = [21, 22, 23, 24].map((id) => set(id, 'new'))
    expect((await save(...slow)).outcome).toMatchObject({ applied: 4, conflicts: [] })
    await driver.query('SET @begun = 0')
    await driver.setStatementTimeout(200) // too short for the first, which had all of it
    const back = [21, 22].map((id) => set(id, 'old', 'new'))
    expect((await save(...back)).outcome).toMatch(/Edit 1 of 2 failed: .* statement timeout/)
    // One begun update shows that the first edit was not tried a second time after its time limit,
    // and that the second was not started.
    expect((await driver.query('SELECT @begun')).rows).toEqual([[1]])
    await driver.setStatementTimeout(0)
    await onServer('DROP TRIGGER slow', `UPDATE cells SET name = 'old' WHERE name = 'new'`)
    await onServer('ALTER TABLE cells ENGINE = MyISAM') // which undoes nothing
    const table = { schema: database, name: 'cells' }
    // On this engine each edit is final at once. The first is saved, the second renames all ten
    // old rows before it is found to match too many, and the third must not run any more. The
    // reply lists 0 and 1 as saved, with the failure at 1.
    const kept = await save({ ...set(1, 'b', now[0]), table }, both, set(1, 'c', 'b'))
    expect(kept.outcome).toMatchObject({ savedAlone: [0, 1], failure: { index: 1 } })
    expect(await names()).toEqual(['b', ...now.slice(1)])
    await onServer('ALTER TABLE cells ENGINE = InnoDB')
    await onServer(`UPDATE cells SET name = 'old' WHERE name = 'new'`)

    await driver.query('BEGIN; DELETE FROM cells WHERE id = 30') // the user's own, which stays open
    // Row 1 is not 'old', so this batch fails and is undone, while the user's transaction stays
    // open. That row 21 can be renamed again right after proves the undoing.
    expect((await save(set(21, 'new'), set(1, 'new'))).outcome).toMatchObject({ state: 'active' })
    expect((await save(set(21, 'new'), set(22, 'new'))).outcome).toMatchObject({ applied: 2 })
    await driver.query('ROLLBACK')
    // The user's ROLLBACK takes back the two edits and the deletion of row 30, so the rows 21 to
    // 30 are 'old' again.
    expect(await onServer(`SELECT count(*) FROM cells WHERE name = 'old'`)).toEqual([[10]])
  })

  test('refuses what a lenient server would change, and lets it fill what a new row leaves out', async () => {
    await onServer(
      'CREATE OR REPLACE TABLE old (id int PRIMARY KEY, n int NOT NULL, t char(3) NOT NULL)',
    )
    // This leaves out the strict modes, so the server by itself would cut a long text and turn
    // 'abc' into 0. A saved edit has to fail instead.
    await worker.query(`SET sql_mode = 'ANSI_QUOTES'`)
    const insert = (columns: string, ...params: unknown[]) => ({
      sql: `INSERT INTO old (${columns}) VALUES ($1, $2)`,
      params,
      kind: 'insert' as const,
    })
    await expect(commit(rename(1, 'far too long for its column'))).rejects.toThrow('Data too long')
    await expect(commit(insert('id, n', 1, 'abc'))).rejects.toThrow('Incorrect integer value')
    await expect(commit(insert('id, t', 1, 'long'))).rejects.toThrow(/Data t.*'t'/)
    expect(await onServer('SELECT * FROM old')).toEqual([])
    // Column t allows no NULL and has no default, which a strict server would refuse when it is
    // left out. Here the rows have to be saved, with an empty text filled in.
    expect(await commit(insert('id, n', 1, 2), insert('id, n', 2, 3))).toMatchObject({ applied: 2 })
    expect(await onServer('SELECT * FROM old')).toEqual([
      [1, 2, ''],
      [2, 3, ''],
    ])
    // The mode used for saving must not remain, as the session belongs to the user.
    expect(await rowsOf('SELECT @@sql_mode')).toEqual([['ANSI_QUOTES']])
  })

  test('stays within the open transaction of the user', async () => {
    await worker.query('BEGIN')
    expect(await commit(rename(1))).toMatchObject({ state: 'active', applied: 1 })
    // No row has the id 99, so this batch is undone without touching the rename of the batch
    // before it or ending the transaction.
    expect(await commit(rename(2), rename(99))).toMatchObject({ state: 'active', applied: 0 })
    expect(await rowsOf('SELECT name FROM items')).toEqual([['new'], ['b'], ['c']])
    await worker.ask('rollbackTxn', {})
    // An older number plays a batch made before the latest connect, which must not be applied to
    // the new connection.
    connectionGen--
    await expect(commit(rename(1))).rejects.toThrow('opened anew after this edit batch')
  })
})

// Even with analyze set, a DELETE only gets its plan and the three rows stay. The semicolon at the
// end is allowed, but a second statement is not.
test('explain gives the plan and runs nothing', async () => {
  const explain = (sql: string) => worker.ask('explain', { sql, analyze: true })
  const { rows, columns } = openRows((await explain('DELETE FROM items WHERE id = 1;')).result)
  expect(columns).toMatchObject([{ name: 'EXPLAIN', dataTypeName: 'json' }])
  expect(rows[0]![0]).toContain('"Relation Name":"items"')
  expect(await rowsOf('SELECT count(*) FROM items')).toEqual([[3]])
  await expect(explain('SELECT 1; SELECT 2')).rejects.toThrow('Explain takes exactly one statement')
})

test('the structure lists what belongs to the user', async () => {
  // A database of its own keeps the lists exact, as the shared one collects tables from the other
  // tests.
  const schema = await createMariaDbDatabase()
  await runOnMariaDb(
    schema,
    `CREATE TABLE orders (id int UNSIGNED AUTO_INCREMENT PRIMARY KEY, note varchar(200),
       cents int NOT NULL DEFAULT 5, euros decimal(10, 2) AS (cents / 100) STORED,
       KEY \`by\`\`note\` (note(10), cents))`,
    `CREATE TABLE parts (order_id int UNSIGNED, line int, seen int INVISIBLE,
       PRIMARY KEY (line, order_id), CONSTRAINT of_order FOREIGN KEY (order_id)
       REFERENCES orders (id) ON DELETE CASCADE)`,
    'CREATE VIEW recent AS SELECT * FROM orders',
    'CREATE TRIGGER tidy BEFORE INSERT ON orders FOR EACH ROW SET NEW.note = trim(NEW.note)',
  )
  const introspect = async (opts: object) => {
    const { info } = await worker.ask('introspect', { opts })
    // The reply can have more than one shape, and this check narrows its type for the callers as
    // well.
    if (!('schemas' in info)) throw new Error('this is no schema')
    return info
  }
  // A schema that does not exist is simply passed over. Only the columns, keys, indexes and
  // triggers are limited to the wanted schemas; tables are listed for the others too, which is why
  // they are filtered below.
  const info = await introspect({ columnSchemas: [schema, 'nowhere'] })
  expect(info.schemas).toContainEqual({ name: schema })
  expect(info.schemas).not.toContainEqual({ name: 'mysql' })
  expect(info.tables.filter((table) => table.schema === schema)).toMatchObject([
    { name: 'orders', kind: 'table', rowCountEstimate: 0 },
    { name: 'parts', kind: 'table' },
    { name: 'recent', kind: 'view', rowCountEstimate: null },
  ])
  expect(info.columns.filter(({ table }) => table === 'orders')).toMatchObject([
    { name: 'id', dataType: 'int(10) unsigned', isPrimaryKey: true, identity: 'by default' },
    { name: 'note', isNullable: true, hasDefault: false, defaultExpr: null },
    { name: 'cents', isNullable: false, hasDefault: true, defaultExpr: '5', ordinal: 3 },
    { name: 'euros', hasDefault: true, isGenerated: true },
  ])
  // The key is declared as (line, order_id), while the table lists order_id first, so the
  // positions come as 2 and then 1. The invisible column is marked as left out.
  expect(info.columns.filter(({ table }) => table === 'parts')).toMatchObject([
    { keyPosition: 2 },
    { keyPosition: 1 },
    { isLeftOut: true },
  ])
  expect(info.foreignKeys).toMatchObject([
    { table: 'parts', column: 'order_id', refTable: 'orders', onDelete: 'CASCADE' },
  ])
  // The order is by table and then by index name. The backtick in a name is doubled, and of_order
  // appears although it was not declared as an index, since the server makes one for the foreign
  // key.
  expect(info.indexes!.map(({ definition }) => definition)).toEqual([
    'CREATE INDEX `by``note` ON `orders` (`note`(10), `cents`)',
    'CREATE UNIQUE INDEX `PRIMARY` ON `orders` (`id`)',
    'CREATE INDEX `of_order` ON `parts` (`order_id`)',
    'CREATE UNIQUE INDEX `PRIMARY` ON `parts` (`line`, `order_id`)',
  ])
  expect(info.triggers).toEqual([{ schema, table: 'orders', name: 'tidy' }])
  expect(await introspect({ objects: false, columnSchemas: ['nowhere'] })).toMatchObject({
    schemas: [],
    tables: [],
    columns: [],
    triggers: [],
  })
})

test('a change of a table in use gives up soon, and says for whom it waited', async () => {
  const reader = await createConnection({ ...servers.mariadb, database })
  onTestFinished(() => reader.end())
  // Reading within an open transaction keeps a lock on the structure of the table until its end,
  // and that is what the change has to wait for.
  await reader.query('START TRANSACTION')
  await reader.query('SELECT * FROM items')
  const limit = () => rowsOf('SELECT @@lock_wait_timeout')
  const before = await limit()
  const change = () =>
    worker.ask('query', { sql: 'ALTER TABLE `items` ADD COLUMN x int', isUnlimited: true })
  await expect(change()).rejects.toThrow(
    /^The table is in use by another session. The oldest open transaction is that of \w+@\S+ since \d\d:\d\d$/,
  )
  // The second attempt is caught while it waits, at a RENAME of the table, so that the cancel
  // surely meets it. The session's own lock limit has to be as before, both after giving up and
  // after the cancel.
  const stopped = change()
  await expect
    .poll(() =>
      onServer(`SELECT 1 FROM information_schema.processlist WHERE info LIKE 'RENAME%items%'`),
    )
    .toHaveLength(1)
  await worker.ask('cancel', {})
  await expect(stopped).rejects.toThrow('user request')
  expect(await limit()).toEqual(before)
  await reader.query('COMMIT')
  await change()
  // The table is shared with other tests, so its columns are put back as they were.
  await worker.query('ALTER TABLE items DROP COLUMN x')
})

test('a change that has done its work waits for those who began to read meanwhile', async () => {
  await onServer('CREATE TABLE slow AS SELECT seq FROM seq_1_to_20')
  const reader = await createConnection({ ...servers.mariadb, database })
  onTestFinished(() => reader.end())
  // Hashing about nine million characters for each of 20 rows slows the copy down, which leaves
  // time to begin reading while it runs.
  const copied = `SHA2(CONCAT(seq, REPEAT('x', 9000000)), 512)`
  const sql = `ALTER TABLE \`slow\` ADD COLUMN x char(128) AS (${copied}) STORED`
  const change = worker.ask('query', { sql, isUnlimited: true })
  const state = async () =>
    String(
      await onServer(`SELECT state FROM information_schema.processlist
      WHERE db = DATABASE() AND info LIKE 'ALTER%'`),
    )
  await expect.poll(state).toBe('copy to tmp table')
  // The reader starts only when the copying has begun, so it does not delay the start of the
  // change but its last step, which needs the table for itself.
  await reader.query('START TRANSACTION')
  await reader.query('SELECT * FROM slow')
  await expect.poll(state, { timeout: 20_000 }).toBe('Waiting for table metadata lock')
  // The reader holds on for six more seconds, and the change must wait through them, as giving up
  // now would throw away the finished copy.
  await new Promise((resolve) => setTimeout(resolve, 6_000))
  await reader.query('COMMIT')
  await change
  expect(await rowsOf('SELECT COUNT(x) FROM slow')).toEqual([[20]])
})
