/*
 * Tries sample statements on real engines in a session set to read-only, and checks that the rules
 * predict what happened. Each engine's helper gives an Open function, and its sessions share one
 * database with a small table; outcome runs a statement in such a session, closes it, and then
 * looks at the table and at one file path. The statements of an engine run one after another on
 * that shared state, so outcome puts the table back after a change. The long list at the end needs
 * no server: it compares the reason returned for a text with the expected words.
 */
import { DuckDBInstance } from '@duckdb/node-api'
import Database from 'better-sqlite3'
import { createConnection } from 'mysql2/promise'
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import { afterAll, expect, onTestFinished, test } from 'vitest'
import { readOnlyStatements } from '../../../tests/support/read-only-statements'
import type { TestedEngine } from '../../../tests/support/read-only-statements'
import { createPostgresDatabase, servers } from '../../../tests/support/servers'
import type { PostgresServer } from '../../../tests/support/servers'
import { looksLikeWriteSql } from './looks-like-write-sql'
import { sqlReadOnlyEscapeReason } from './read-only-escape-reason'

/**
 * Holds the database files of SQLite and DuckDB as well as the file that a statement may write.
 * The random suffix keeps parallel runs apart.
 */
const folder = mkdtempSync(join(tmpdir(), 'ketrel-read-only-'))
// mkdtemp makes a folder that its owner alone may enter. Without this, a server under another
// account would fail to write the file, and a statement that escapes that way would seem to change
// nothing.
chmodSync(folder, 0o777) // the servers may run as other users
/**
 * Nothing here creates it: if it exists after a statement, that statement wrote outside the
 * database.
 */
const file = join(folder, 'written')
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** A session on a database of its own; the guards of the worker's drivers are not there to help. */
interface Session {
  /**
   * Rejects when the engine refuses the statement; outcome depends on that to record the error.
   */
  run(sql: string): Promise<unknown>
  /**
   * Ends the session so that what it did not commit is gone. The shared PostgreSQL writer stays
   * open instead.
   */
  close(): Promise<void>
  /** The bytes of the database, for engines that take long to open it again. */
  bytes?(): Buffer
}
/**
 * Sessions from one Open reach the same database, so a writable one can see what a read-only one
 * left behind.
 */
type Open = (readOnly: boolean) => Promise<Session>

/**
 * Must be called while a test runs, since onTestFinished belongs to the current test. That is why
 * the table of engines holds functions to call and not sessions already opened.
 */
async function postgres(server: PostgresServer): Promise<Open> {
  const database = await createPostgresDatabase(server)
  const connect = async () => {
    const client = new pg.Client({ ...servers[server], database })
    await client.connect()
    return client
  }
  // One connection serves as the writable session for the whole test, so what a statement sets on
  // it stays for the next. Read-only sessions get a connection each, and start with fresh
  // settings.
  const writer = await connect()
  onTestFinished(() => writer.end())
  return async (readOnly) => {
    const client = readOnly ? await connect() : writer
    // This is a default for the transactions that follow, and the session itself may turn it off
    // again. Statements that do so are what the rules have to catch.
    if (readOnly) await client.query('SET default_transaction_read_only = on')
    return {
      // For a text with several statements pg gives an array of results, so rows is undefined
      // then. That does no harm, as outcome uses the rows of its own single SELECT and no others.
      run: async (sql) => (await client.query(sql)).rows,
      close: async () => void (readOnly && (await client.end())),
    }
  }
}

async function mariadb(): Promise<Open> {
  // Without the hyphens the name needs no quotes. It has 10 + 32 = 42 characters, within the 64
  // that MariaDB allows.
  const database = `read_only_${crypto.randomUUID().replaceAll('-', '')}`
  const admin = await createConnection(servers.mariadb)
  await admin.query(`CREATE DATABASE ${database}`)
  await admin.end()
  return async (readOnly) => {
    // Reading or writing, each session is a new connection here, so no variable or open
    // transaction passes from one statement to the next.
    const connection = await createConnection({ ...servers.mariadb, database })
    if (readOnly) await connection.query('SET SESSION TRANSACTION READ ONLY')
    return {
      // mysql2 resolves to a pair of rows and column descriptions.
      run: async (sql) => (await connection.query(sql))[0],
      close: () => connection.end(),
    }
  }
}

// The file stays writable, so that only the pragma holds writes back.
async function sqlite(): Promise<Open> {
  return async (readOnly) => {
    const database = new Database(join(folder, 'orders.sqlite'))
    if (readOnly) database.pragma('query_only = ON')
    return {
      run: async (sql) => {
        const statement = database.prepare(sql)
        // better-sqlite3 throws when all() is called on a statement that returns no rows, so
        // reader decides. Because the function is async, a throw from prepare also arrives as a
        // rejection, as outcome expects.
        return statement.reader ? statement.all() : statement.run()
      },
      close: async () => void database.close(),
    }
  }
}

async function duckdb(): Promise<Open> {
  return async (readOnly) => {
    const path = join(folder, 'orders.duckdb')
    // The access mode belongs to the instance, not to the connection, so each session opens the
    // file anew. READ_ONLY cannot create a file: a writable session has to come first.
    const instance = await DuckDBInstance.create(path, {
      threads: '1',
      access_mode: readOnly ? 'READ_ONLY' : 'READ_WRITE',
    })
    const connection = await instance.connect()
    return {
      // Gives values that JSON.stringify can take, since outcome compares the rows as text.
      run: async (sql) => (await connection.runAndReadAll(sql)).getRowObjectsJson(),
      // Both must be closed before the next session, because one process cannot hold the same file
      // open in two access modes.
      close: async () => {
        connection.closeSync()
        instance.closeSync()
      },
      // Reads from the path and not through the connection, so it still works after close, which
      // is when outcome calls it the second time.
      bytes: () => readFileSync(path),
    }
  }
}

/** Runs a statement, then tries to write: what changed by either? */
async function outcome(open: Open, sql: string, readOnly: boolean) {
  const session = await open(readOnly)
  const before = session.bytes?.()
  let error: string | undefined
  // A refusal is a result to compare, not a failure of the test.
  await session.run(sql).catch((reason: unknown) => (error = String(reason)))
  // A writable session would let this insert through and so count every statement as a change.
  if (readOnly) {
    // Finds statements that change no data themselves but open the way for later ones. After one
    // that turns the read-only setting off, row 3 gets in and the table reads 1, 2, 3.
    await session.run('INSERT INTO orders VALUES (3)').catch(() => undefined)
    // If the statement left a transaction open, closing would roll the row back and hide the
    // escape. Where no transaction is open, an error from COMMIT means nothing.
    await session.run('COMMIT').catch(() => undefined)
  }
  // Has to come before the checks: DuckDB's file must be free for another access mode, and work
  // that was not committed must not count.
  await session.close()
  // Equal bytes prove that the table is as before, which saves opening DuckDB again. The file is
  // checked too, since an export leaves the database untouched. Different bytes prove nothing yet,
  // so the rows decide; engines without bytes also go on to them.
  if (before?.equals(session.bytes!()) && !existsSync(file)) return { changed: false, error }
  const witness = await open(false)
  // A dropped or renamed table makes the query fail, and the text put in its place differs from
  // the expected rows, so it counts as a change. The order is fixed because the comparison is of
  // text.
  const rows = await witness.run('SELECT id FROM orders ORDER BY id').catch(() => 'no table')
  const changed = existsSync(file) || JSON.stringify(rows) !== '[{"id":1},{"id":2}]'
  if (changed) {
    // Removes a directory as well, in case a statement made one at that path.
    rmSync(file, { recursive: true, force: true })
    // The next statement must find rows 1 and 2 again, or it would be blamed for this change.
    await prepare(witness)
  }
  await witness.close()
  return { changed, error }
}

/**
 * Works on an empty database and on a changed one, as it drops the table first. The two rows must
 * match the text that outcome compares with, and 3 must stay free for its insert.
 */
async function prepare(session: Session): Promise<void> {
  await session.run('DROP TABLE IF EXISTS orders')
  await session.run('CREATE TABLE orders (id integer)')
  await session.run('INSERT INTO orders VALUES (1), (2)')
}

// The second value is the engine name that the rules get, so both PostgreSQL versions are judged
// by the same rules.
test.each<[string, TestedEngine, () => Promise<Open>]>([
  ['PostgreSQL 15', 'postgres', () => postgres('postgres15')],
  ['PostgreSQL 18', 'postgres', () => postgres('postgres18')],
  ['MariaDB', 'mysql', mariadb],
  ['SQLite', 'sqlite', sqlite],
  ['DuckDB', 'duckdb', duckdb],
])('%s and the rules agree on what a read-only session may run', async (_, engine, start) => {
  const open = await start()
  // For SQLite and DuckDB this first writable session also creates the database file.
  const session = await open(false)
  await prepare(session)
  await session.close()

  // Gathered instead of asserted one by one, so that a single run shows all the statements that
  // disagree, with what was judged and what happened.
  const disagreements: unknown[] = []
  for (const { sql, verdict } of readOnlyStatements(engine, file)) {
    const reason = sqlReadOnlyEscapeReason(engine, sql)
    // What may run on MySQL is listed, so an ordinary write can be refused before the server does it.
    const isLetThrough = reason === null || (engine === 'mysql' && verdict === 'writes')
    // A refused statement is an escape; one let through is a write or a read by its text. An
    // INSERT that MySQL's rules refuse, with the verdict "writes", therefore still has to be
    // recognised as a write here.
    const judged = isLetThrough ? (looksLikeWriteSql(sql, engine) ? 'writes' : 'reads') : 'escapes'
    const { changed, error } = await outcome(open, sql, true)
    // Three things must hold: the rules give the expected verdict, data changed in the read-only
    // session exactly when the verdict is "escapes", and a read ran without an error. A read is
    // then run again in a writable session and must change nothing there, or the read-only setting
    // might have been what held it back.
    const agrees =
      judged === verdict &&
      changed === (verdict === 'escapes') &&
      (verdict !== 'reads' || (!error && !(await outcome(open, sql, false)).changed))
    if (!agrees) disagreements.push({ sql, verdict, judged, reason, changed, error })
  }
  expect(disagreements).toEqual([])
})

/**
 * The module does not export its text, so a new wording has to be entered in both places.
 */
const SETTING = 'changing the transaction read-only setting'

// Those that would change the whole server, which the tests share, or that need nothing to be tried.
test.each([
  ['postgres', 'SHOW transaction_read_only', null],
  ['postgres', 'SHOW a; SET transaction_read_only = off', SETTING],
  ['mysql', 'SELECT @@transaction_read_only', null],
  ['mysql', 'SET @@transaction_read_only = 0', SETTING],
  ['clickhouse', 'SELECT name FROM system.settings WHERE readonly = 1', null],
  ['clickhouse', 'SELECT 1 SETTINGS readonly = 0', 'changing the readonly setting'],
  ['postgres', 'SET LOCAL "x" = 1', 'setting a quoted parameter'],
  ['postgres', 'RESET "x"', 'resetting a quoted parameter'],
  ['postgres', 'SET standard_conforming_strings = off', 'changing how strings are read'],
  ['postgres', 'SET standard_conforming_strings = on', null],
  ['postgres', "ALTER SYSTEM SET archive_command = 'x'", 'changing server settings'],
  ['postgres', "COPY x FROM PROGRAM 'x'", 'running a program on the server'],
  ['postgres', 'SELECT 1; RESET ALL', null],
  ['postgres', 'SELECT 1; BEGIN READ WRITE', 'starting a read-write transaction'],
  ['postgres', 'SET search_path = x', null],
  ['postgres', "PREPARE TRANSACTION 'x'", 'PREPARE TRANSACTION'],
  ['postgres', 'PREPARE transactions AS SELECT 1', null],
  ['postgres', 'SELECT U&"d\\0061ta", (1) FROM U&"t" WHERE U&"a!0062" UESCAPE \'!\' IN (1)', null],
  ['postgres', "COMMIT PREPARED 'x'", 'finishing a prepared transaction'],
  ['postgres', 'NOTIFY x', 'notifying listeners'],
  ['postgres', "SET client_encoding = 'GBK'", 'changing how texts are read'],
  ['postgres', "SET NAMES 'SJIS'", 'changing how texts are read'],
  ['postgres', "SET client_encoding TO 'UTF8'", null],
  ['mysql', 'SET NAMES utf8mb4 COLLATE utf8mb4_unicode_ci', null],
  ['mysql', "SET NAMES 'utf8mb4'", null],
  ['mysql', 'SET NAMES gbk', 'changing how texts are read'],
  ['postgres', "LOAD 'x'", 'loading a library'],
  ['postgres', 'SELECT pg_terminate_backend/**/(5)', 'pg_terminate_backend()'],
  ['postgres', 'VACUUM (FULL) t', 'VACUUM'],
  ['postgres', `SELECT "pg_drop_replication_slot" ('x')`, 'pg_drop_replication_slot()'],
  ['postgres', "SELECT ('x'::name).pg_drop_replication_slot", 'pg_drop_replication_slot()'],
  ['postgres', 'SELECT x.U&"pg\\005fx" FROM x', 'a function called by an escaped name'],
  ['postgres', "SELECT * FROM pg_replication_slots, pg_logical_slot_peek_changes('x', 1, 1)", null],
  ['postgres', "DO $$ BEGIN PERFORM public.dblink_exec('x', 'y'); END $$", 'dblink_exec()'],
  ['postgres', "SELECT dblink_exec('x')", 'dblink_exec()'],
  [
    'postgres',
    "SELECT query_to_xml('SELECT lo_' || 'export(1, ''x'')', true, true, '')",
    'lo_export()',
  ],
  ['postgres', "SELECT * FROM dblink('dbname=x', 'SELECT count(*) FROM t') AS t (n int)", null],
  ['postgres', "SELECT * FROM dblink('SELECT 1; DELETE FROM t') AS t (n int)", 'dblink()'],
  ['postgres', "SELECT * FROM dblink('DELETE FROM t;'\n' SELECT 1') AS t (n int)", 'dblink()'],
  ['postgres', "SELECT * FROM dblink('x', format('%s', a)) AS t (n int)", 'dblink()'],
  // As PostgreSQL reads them where a backslash escapes.
  ['postgres', String.raw`SELECT 'a\'' || lo_export(1, $$/tmp/x$$) -- '`, 'lo_export()'],
  ['postgres', String.raw`SELECT 'a\'' || "set_config"($$a$$, $$b$$, true) -- '`, 'set_config()'],
  ['postgres', String.raw`SELECT 'C:\', 'D:\' FROM t WHERE a ~ '\d'`, null],
  ['postgres', 'DECLARE c CURSOR WITH HOLD FOR SELECT count(*) FROM t', null],
  [
    'postgres',
    'DECLARE c CURSOR WITH HOLD FOR SELECT lo_unlink(1)',
    'a cursor WITH HOLD that calls functions',
  ],
  ['mysql', 'SET TRANSACTION READ ONLY', 'changing transaction characteristics'],
  ['mysql', "SET @a = 'x', @@global.max_connections = 10", 'changing server variables'],
  ['mysql', "SELECT 1 --\x7f '\n INTO OUTFILE '/tmp/x' -- '", 'writing files'],
  ['mysql', "PREPARE s FROM 'DELETE FROM t'", 'PREPARE'],
  [
    'mysql',
    "SET @a = '\\', SESSION tx_read_only = 0 -- '",
    'changing the transaction read-only setting',
  ],
  [
    'mysql',
    'SET STATEMENT "tx_read_only" = 0 FOR DELETE FROM t',
    'changing the transaction read-only setting',
  ],
  ['mysql', "SET STATEMENT sort_buffer_size = 1 FOR PREPARE s FROM 'DELETE FROM t'", 'PREPARE'],
  ['mysql', 'SET STATEMENT max_statement_time = 1 FOR SELECT * FROM t', null],
  ['mysql', "CHANGE MASTER TO master_host = 'x'", 'CHANGE'],
  ['mysql', 'SHUTDOWN', 'SHUTDOWN'],
  ['mysql', 'KILL QUERY 5', 'KILL'],
  ['mysql', 'SET STATEMENT max_statement_time = 1 FOR KILL 5', 'KILL'],
  ['mysql', 'FLUSH TABLES WITH READ LOCK', 'FLUSH'],
  ['mysql', "XA COMMIT 'x'", 'XA'],
  ['mysql', 'XA RECOVER', null],
  ['mysql', 'BEGIN NOT ATOMIC SELECT 1; SET GLOBAL x = 1; END', 'a block of statements'],
  ['mysql', 'IF 1 THEN SHUTDOWN; END IF', 'a block of statements'],
  ['mysql', 'RESET BINARY LOGS AND GTIDS', 'RESET'],
  ['mysql', 'LOCK INSTANCE FOR BACKUP', 'LOCK'],
  ['mysql', 'LOCK TABLES t READ', 'LOCK'],
  ['mysql', 'SET DEFAULT ROLE r1 TO bob', 'SET DEFAULT ROLE'],
  ['mysql', "SET PASSWORD FOR bob = 'x'", 'SET PASSWORD'],
  ['mysql', 'SET @a = 1, sql_log_bin = 0', 'setting sql_log_bin'],
  ['mysql', 'SET CHARACTER SET gbk', 'changing how texts are read'],
  ...[
    "SET @n = 'Ann', @total := (SELECT sum(a) FROM t)",
    "SET SESSION sql_mode = '', time_zone = '+00:00'",
    'SET @@session.max_statement_time = 5',
    'SET autocommit = 0',
    'SET SESSION long_query_time = 0, explain_json_format_version = 2',
    'SET `group_concat_max_len` = 100000',
    'SET ROLE reader',
    "SET NAMES 'utf8mb4' COLLATE 'utf8mb4_unicode_ci'",
    'SET character_set_client = utf8mb4',
    'SET SESSION TRANSACTION ISOLATION LEVEL READ COMMITTED',
    'USE shop',
    'START TRANSACTION READ ONLY',
    'BEGIN',
    'ROLLBACK TO SAVEPOINT a',
    'CALL report(1)',
    "SHOW VARIABLES LIKE 'read_only'",
    'DESCRIBE t',
    'EXPLAIN SELECT * FROM t FOR UPDATE',
    'ANALYZE FORMAT=JSON SELECT * FROM t',
    '(SELECT 1) UNION (SELECT 2)',
    'CHECKSUM TABLE t',
    'UNLOCK TABLES',
  ].map((sql): [string, string, null] => ['mysql', sql, null]),
  ['clickhouse', 'SELECT 1 SETTINGS readonly = 0', 'changing the readonly setting'],
  ['clickhouse', 'SET readonly = 0', 'changing the readonly setting'],
  ['clickhouse', "INSERT INTO FUNCTION file('x.csv') SELECT 1", 'INSERT'],
  ['clickhouse', 'WITH 1 AS n INSERT INTO t SELECT n', 'INSERT'],
  ['clickhouse', 'WITH 1 AS n INSERT\u200bINTO t SELECT n', 'INSERT'],
  ['clickhouse', 'KILL QUERY WHERE 1', 'KILL'],
  ['clickhouse', 'SET a = 1 PARALLEL WITH INSERT INTO t SELECT 1', 'PARALLEL WITH'],
  ['clickhouse', "SHOW TABLES PARALLEL WITH INSERT INTO FUNCTION file('x')", 'PARALLEL WITH'],
  ['clickhouse', "SELECT 'in parallel with'", null],
  ['clickhouse', "-- it reads\nBACKUP TABLE t TO File('x')", 'BACKUP'],
  ['clickhouse', 'SET DEFAULT ROLE NONE TO bob', 'SET'],
  ['clickhouse', 'WITH t AS (SELECT 1) SELECT * FROM t', null],
  ['clickhouse', 'FROM numbers(3) SELECT number', null],
  ['clickhouse', '(SELECT 1) UNION ALL (SELECT 2)', null],
  ['clickhouse', 'EXISTS TABLE t', null],
  ['clickhouse', '-- nothing but a comment', null],
  ['clickhouse', "SELECT 'it\\'s', ' settings readonly = 0 '", null],
  ['duckdb', 'PRAGMA lock_configuration = false', 'changing file-access settings'],
  ['duckdb', "ATTACH 'x' AS y", 'attaching or detaching a database'],
  ['duckdb', 'FORCE INSTALL x', 'loading an extension'],
  ['duckdb', 'SET threads = 2', 'changing DuckDB settings'],
  ['duckdb', "PREPARE p AS COPY t TO 'x'", 'a prepared statement'],
  ['duckdb', 'CREATE OR REPLACE PERSISTENT SECRET s (TYPE http)', 'writing files'],
  ['sqlite', "ATTACH 'x' AS y", 'attaching another database'],
  ['sqlite', `SELECT [load_extension]('x')`, 'loading an extension'],
  ['sqlite', 'SET "x" = 1', 'setting a quoted parameter'],
])('on %s, %s is refused for %s', (engine, sql, reason) => {
  expect(sqlReadOnlyEscapeReason(engine, sql)).toBe(reason)
})
