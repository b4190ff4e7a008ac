/*
 * Runs a DuckDB session from outside: each test sends requests to a real worker and checks its
 * answers, the refusals it gives and the files left on disk. One worker and one folder serve all
 * tests, and `beforeEach` restores `orders.csv` and connects to it again, so a test begins with a
 * view `orders` holding the ids 1 and 2. Tests that need other files write them first and then
 * connect once more, which replaces the session. `worker.query` goes to the connection of the user
 * and `side` to the one for side reads, and many cases send the same statement to both.
 */
import { DuckDBInstance } from '@duckdb/node-api'
import Database from 'better-sqlite3'
import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { readOnlyStatements } from '../../../tests/support/read-only-statements'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import { workbook } from '../../../tests/support/workbook'
import type { ConnectionConfig, DuckdbOptions } from '../../shared/connections/connection-config'
import { openRows } from '../../shared/results/open-rows'
import { misfitSql } from './misfit'

/**
 * The space and the apostrophe are there on purpose: a path that gets into SQL without its quote
 * doubled breaks the statement. That is why the tests double the quote themselves wherever they
 * write a path into a COPY or a FROM.
 */
const folder = mkdtempSync(join(tmpdir(), "ketrel it's "))
const inFolder = (name: string) => join(folder, name)
const orders = inFolder('orders.csv')
const shop = inFolder('shop.duckdb')
let worker: TestWorker

/**
 * `settings` is spread over the defaults, so `{ database: shop }` replaces `:memory:`. `duckdb`
 * comes after it and is built from `files` and `options` alone, so a `duckdb` within `settings`
 * would be lost.
 */
const connect = (
  files: string[],
  settings: Partial<ConnectionConfig> = {},
  options: Partial<DuckdbOptions> = {},
) =>
  worker.ask('connect', {
    config: {
      id: 'test',
      name: 'Test',
      engine: 'duckdb',
      host: 'local',
      port: 1,
      database: ':memory:',
      user: '',
      password: '',
      ssl: false,
      readOnly: false,
      ...settings,
      duckdb: { files, ...options },
    },
  })
const rowsOf = async (sql: string) => (await worker.query(sql)).rows
/**
 * The empty catch only marks a rejection as handled, for tests that start a side read and await
 * something else first. The caller still gets the same promise, and sees it reject.
 */
const side = (sql: string) => {
  const answer = worker.ask('sidebandQuery', { sql }).then(({ result }) => openRows(result))
  answer.catch(() => {})
  return answer
}

/**
 * Uses an instance in the process of the tests, apart from the worker. Both connection and
 * instance are closed before it returns, so that the file is complete and released when the worker
 * opens it.
 */
async function runInDuckdb(file: string, sql: string): Promise<void> {
  const instance = await DuckDBInstance.create(file)
  const connection = await instance.connect()
  await connection.run(sql)
  connection.closeSync()
  instance.closeSync()
}

// The time zone is set before the worker starts, and later tests count on Berlin's offset, such as
// +02 in July. The tables of `shop` are made awkward for the test of the structure: the key of
// `lines` names its columns in another order than the table, and the foreign key spells `Orders`,
// `ID` and `NAME` in another case than their declarations.
beforeAll(async () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  worker = await startWorker()
  await runInDuckdb(
    shop,
    `CREATE TABLE orders (id integer PRIMARY KEY, "Name" varchar DEFAULT 'x', UNIQUE (id, "Name"));
    CREATE TABLE lines (order_id integer, name varchar, state ENUM('Open', 'it''s Closed'),
      PRIMARY KEY (Name, order_id), FOREIGN KEY (order_id, NAME) REFERENCES Orders (ID, "Name"));
    CREATE INDEX by_name ON lines (name);
    INSERT INTO orders VALUES (1, 'one'), (2, 'two')`,
  )
})
// A test may overwrite, delete or re-detect this file, so it is written anew before the session
// opens it. Its content is 7 bytes long, which the test of the structure expects as the file size.
beforeEach(async () => {
  writeFileSync(orders, 'id\n1\n2\n')
  await connect([orders])
})
// The worker has to end first, since it may still hold files of the folder open.
afterAll(async () => {
  await worker.stop()
  rmSync(folder, { recursive: true })
})

describe('opening', () => {
  test('makes a view of each file', async () => {
    // `Orders` and `orders` are the same name to DuckDB, so the second view has to get a suffix.
    // The query joins without a condition: two rows times one row gives the two expected.
    writeFileSync(inFolder('Orders.json.gz'), gzipSync('[{"a": 1}]'))
    const { serverVersion } = await connect([orders, inFolder('Orders.json.gz')])
    expect(serverVersion).toMatch(/^\d+\.\d+/)
    expect(await rowsOf('SELECT * FROM orders, "Orders_2"')).toEqual([
      [1, 1],
      [2, 1],
    ])
  })

  test('a database is opened for reading, alone or beside files', async () => {
    await connect([], { database: shop })
    expect(await rowsOf('SELECT "Name" FROM orders')).toEqual([['one'], ['two']])
    await expect(worker.query('DELETE FROM orders')).rejects.toThrow('CREATE TEMP TABLE')
    // With a file beside the database, the plain name `orders` means the view of the file, and the
    // table needs `shop.orders`. Writes have to be refused in both cases, with a hint at what is
    // possible instead.
    await connect([orders], { database: shop })
    for (const sql of [
      'DELETE FROM orders',
      'UPDATE orders SET id = 1',
      'INSERT INTO orders SELECT 1',
    ]) {
      await expect(worker.query(sql), sql).rejects.toThrow('CREATE TEMP TABLE')
    }
    expect(await rowsOf('SELECT count(*) FROM shop.orders JOIN orders USING (id)')).toEqual([[2]])
  })

  test('the tables of a SQLite file stand beside the others, whatever their columns hold', async () => {
    // The column `code` has no declared type, and SQLite then stores an integer, a fraction and a
    // text side by side; they can only come back together as texts. 9007199254740993 is 2^53 + 1,
    // which a JavaScript number would round to ...992. The join with the ids 1 and 2 drops the
    // third row, and the view `ids` still counts it, hence the 3.
    const file = inFolder('store.db')
    const store = new Database(file)
    store.exec(`CREATE TABLE "big sales" (id int, code, note text, bytes blob, empty);
      INSERT INTO "big sales" VALUES (1, 9007199254740993, 'a', x'00ff', NULL), (2, 1.5, NULL, NULL, NULL),
        (3, 'x', 'c', NULL, NULL);
      CREATE VIEW ids AS SELECT id FROM "big sales"`)
    store.close()
    await connect([orders, file])
    expect(
      await rowsOf('SELECT * FROM store_big_sales JOIN orders USING (id) ORDER BY id'),
    ).toEqual([
      [1, '9007199254740993', 'a', '\\x00ff', null],
      [2, '1.5', null, null, null],
    ])
    expect(await rowsOf('SELECT max(id) FROM store_ids')).toEqual([[3]])
  })

  test('a file that changes is read as it is now, a SQLite file once the structure is read again', async () => {
    // In WAL mode a committed row can stay in a second file beside the database until a
    // checkpoint. `counts` therefore stays open until the end of the test: closing the last
    // connection would move the rows into the main file, and the easier case would be tested.
    const file = inFolder('counts.db')
    const counts = new Database(file)
    counts.pragma('journal_mode = WAL')
    counts.exec('CREATE TABLE n (n); INSERT INTO n VALUES (9007199254740993), (2.0)')
    await connect([orders, file])
    // Separator, header and column types all change here, so a format remembered from the connect
    // would read this file wrongly.
    writeFileSync(orders, 'id;name\n3;"a, b"\n')
    expect(await rowsOf('SELECT * FROM orders')).toEqual([[3, 'a, b']])

    // Asking for the time has a side effect that the test needs: `introspect` reads the structure
    // again, and that renews the copy of a changed SQLite file.
    const copiedAt = async () => {
      const { info } = await worker.ask('introspect', {})
      const tables = 'tables' in info ? info.tables : []
      return tables.find(({ name }) => name === 'counts_n')?.copiedAt
    }
    const first = await copiedAt()
    expect(Date.parse(first!)).toBeLessThanOrEqual(Date.now())
    counts.exec('INSERT INTO n VALUES (1)')
    // The order matters. The first query still sees two rows although a third is committed, the
    // call of `copiedAt` then renews the copy, and only the last query sees all three.
    expect(await rowsOf('FROM counts_n')).toEqual([['9007199254740993'], ['2.0']])
    expect(await copiedAt()).not.toBe(first)
    expect(await rowsOf('FROM counts_n')).toEqual([['9007199254740993'], ['2.0'], ['1']])
    counts.close()
  })

  test('a file that has gone is named, and a database that was made anew is opened anew', async () => {
    const files = ['gone.csv', 'gone.parquet', 'gone.json'].map(inFolder)
    const [csv, parquet, json] = files as [string, string, string]
    writeFileSync(csv, 'id\n1\n')
    writeFileSync(json, '[{"id": 1}]')
    await runInDuckdb(':memory:', `COPY (SELECT 1 AS id) TO '${parquet.replaceAll("'", "''")}'`)
    await connect(files)
    for (const [index, file] of files.entries()) {
      rmSync(file)
      // The three files share one base name, so their views are numbered in the order of the
      // files: `gone`, `gone_2`, `gone_3`.
      const view = `gone${index === 0 ? '' : `_${index + 1}`}`
      await expect(worker.query(`SELECT * FROM ${view}`)).rejects.toThrow(`no longer at ${file}`)
    }

    const database = inFolder('nightly.duckdb')
    await runInDuckdb(database, 'CREATE TABLE n AS SELECT 1 AS n')
    await connect([], { database })
    const next = inFolder('next.duckdb')
    await runInDuckdb(next, 'CREATE TABLE n AS SELECT 2 AS n')
    rmSync(database)
    await expect(worker.query('SELECT n FROM n')).rejects.toThrow(`no longer at ${database}`)
    // Something exists at the path again, but it is another database than the opened one. The
    // statement must be refused as `unsent`, which tells the caller that it did not run and can be
    // repeated after a new connect.
    renameSync(next, database)
    // The application then connects again, and sends the statement once more.
    await expect(worker.query('SELECT n FROM n')).rejects.toMatchObject({
      reply: { unsent: true },
    })
    await connect([], { database })
    expect(await rowsOf('SELECT n FROM n')).toEqual([[2]])

    // The rename took `next` away, so this creates it afresh. Writing its bytes over `database`
    // changes the content in place, where the rename before put another file at the path: both
    // ways of replacing a database have to be noticed.
    await runInDuckdb(next, 'CREATE TABLE n AS SELECT 3 AS n')
    writeFileSync(database, readFileSync(next)) // the same file, with other content
    await expect(worker.query('SELECT n FROM n')).rejects.toMatchObject({
      reply: { unsent: true },
    })
    await connect([], { database })
    expect(await rowsOf('SELECT n FROM n')).toEqual([[3]])
  })

  // Each row gives the files, the settings and a part of the refusal. The paths are worked out
  // when the tests are collected, while the broken files are written only within the test, after
  // `beforeAll` has run.
  test.each<[string, string[], Partial<ConnectionConfig>, string | RegExp]>([
    ['a missing database', [], { database: '/no/such.duckdb' }, 'database file not found: /no/'],
    ['a folder', [], { database: folder }, 'not a file: '],
    ['a missing file', ['/no/such.csv'], {}, 'data file not found: /no/such.csv'],
    ['a pattern', ['/no/*.csv'], {}, '*.csv: File names containing'],
    ['a database as a file', [shop], {}, 'Could not read shop.duckdb: A .duckdb file is'],
    ['no workbook', [inFolder('broken.xlsx')], {}, 'Could not read broken.xlsx: not an .xlsx'],
    ['broken data', [inFolder('broken.parquet')], {}, 'Could not read broken.parquet: '],
    [
      'another encoding',
      [inFolder('old.csv')],
      {},
      'Could not read old.csv: The file is not UTF-8 text, so some',
    ],
  ])('refuses %s', async (_, files, settings, refusal) => {
    for (const name of ['broken.xlsx', 'broken.parquet']) writeFileSync(inFolder(name), 'x,y')
    // In Latin-1 the é is one byte, and followed by a line break it is no valid UTF-8.
    writeFileSync(inFolder('old.csv'), 'id,name\n1,café\n', 'latin1')
    await expect(connect(files, settings)).rejects.toThrow(refusal)
    // A refused connect leaves no session at all, not even the one that `beforeEach` had opened.
    await expect(worker.query('SELECT 1')).rejects.toThrow('No database is open')
  })

  test('a text that its column cannot hold is an error, and then the column is read otherwise', async () => {
    // As the view of a large file raises it, of which only the first rows are looked at.
    const misfit = misfitSql({ view: 'orders', at: 0, type: 'BIGINT' }, "'2'")
    // Row 2 counts rows of data: the “2” stands on the third line of the file, below the header.
    // This failing query has to come first, since it is what makes the view read the column as
    // double from then on.
    await expect(rowsOf(`SELECT ${misfit}`)).rejects.toThrow(
      'orders.csv, row 2: “2” in id is no bigint like the values above it. The column is read as double',
    )
    expect(await rowsOf('SELECT sum(id), any_value(typeof(id)) FROM orders')).toEqual([
      [3, 'DOUBLE'],
    ])
  })

  test('a file that cannot be read says in which line, and what reads it', async () => {
    const file = inFolder('quotes.csv')
    writeFileSync(file, 'id,t\n1,"a, b"\n2,"x"y\n3,"z"\n')
    await connect([file])
    const failure = (await worker.query('FROM quotes').catch((error: unknown) => error)) as Error
    expect(failure.message).toMatch(/^Line 3 of quotes\.csv: [^\n]+$/)
    // The advice in the message is run as it stands, so it has to be valid SQL with the path
    // quoted. As `.` matches no line break and `$` stands for the end of the text, the advice must
    // be the last line.
    const help = /FROM read_csv\(.*\)$/.exec(failure.message)![0]
    expect(await rowsOf(`SELECT id ${help}`)).toEqual([[1], [2], [3]])
    // Only the option's name is replaced, so the value that followed it now belongs to `header`:
    // `strict_mode = false` turns into `strict_mode = false, header = false`. The header line then
    // counts as data, which makes 4 rows of 3.
    const withoutNames = help.replace('strict_mode', 'strict_mode = false, header')
    expect(await rowsOf(`SELECT count(*) ${withoutNames}`)).toEqual([[4]])
  })

  test('can be cancelled', async () => {
    const large = inFolder('large.json')
    await runInDuckdb(
      ':memory:',
      `COPY (SELECT range AS id, hash(range)::varchar AS a, [range] AS b FROM range(2000000))
       TO '${large.replaceAll("'", "''")}' (FORMAT json, ARRAY true)`,
    )
    // Events pile up over all tests, so only those after this point may count as progress of this
    // connect. Nine views of a file with two million rows keep it busy long enough to be cancelled
    // in its midst.
    const earlier = worker.events.length
    const opening = connect(Array.from({ length: 9 }, () => large))
    opening.catch(() => {})
    const isUnderWay = () =>
      worker.events
        .slice(earlier)
        .some((event) => event.kind === 'openingProgress' && event.percent !== null)
    await expect.poll(isUnderWay).toBe(true)
    await worker.ask('connectCancel', {})
    await expect(opening).rejects.toThrow('The connect was cancelled.')
    // The cancelled connect must not leave the worker unusable for the next one.
    await connect([orders])
    expect(await rowsOf('SELECT max(id) FROM orders')).toEqual([[2]])
  })

  test('asks before it downloads an extension', async () => {
    const attach = [
      { alias: 'pg_shop', host: 'localhost', port: 1, database: '', user: '', password: '' },
    ]
    await expect(connect([orders], {}, { attach })).rejects.toThrow(
      /^DuckDB's Postgres extension is not installed\. It is a one-time download from /,
    )
    writeFileSync(inFolder('book.xlsx'), workbook('<sheet name="Q1"/>'))
    await expect(connect([inFolder('book.xlsx')])).rejects.toThrow(
      /^DuckDB's Excel extension is not installed\. /,
    )
  })
})

describe('reading', () => {
  test('cells keep what a number cannot hold', async () => {
    // Each cell would lose something as a plain JSON number: 18446744073709551615 is 2^64 - 1, far
    // above what a number holds exactly, 12.50 would drop its zero, and NaN does not exist in
    // JSON. The float has to read 0.1 and not the longer fraction that its 32 bits stand for. The
    // same rules hold within structs, lists and maps. Of the interval, 14 months become 1 year 2
    // months, and 90 seconds become 00:01:30.
    const { rows, columns } = await worker.query(`SELECT 0.1::float, 123::bigint,
      18446744073709551615::ubigint, '\\x00\\xff'::blob, NULL::blob, 12.50::decimal(5, 2), 'nan'::double,
      date '2024-01-02', {a: ['\\x01'::blob], b: [0.1::float], c: [2::bigint]}, map {'k': 1}, interval '14 months -3 days 90 seconds'`)
    expect(rows).toEqual([
      [
        ...[0.1, 123, '18446744073709551615', '\\x00ff', null, '12.50', 'NaN', '2024-01-02'],
        { a: ['\\x01'], b: [0.1], c: [2] },
        [{ key: 'k', value: 1 }],
        '1 year 2 months -3 days 00:01:30',
      ],
    ])
    expect(columns[5]).toMatchObject({ dataTypeName: 'decimal(5,2)', dataTypeID: 0 })
    expect(await rowsOf(`SELECT date 'infinity', [date '-infinity']`)).toEqual([
      ['infinity', ['-infinity']],
    ])
    // The statement has seven placeholders and gets eight values. Only as many as it has
    // parameters are bound, so the last one is ignored instead of raising an error.
    const params = ["it's", 5, true, null, { a: 1 }, new Uint8Array([1]), 1e30, 'not used']
    expect((await worker.query('SELECT $1, $2 + 1, $3, $4, $5, $6, $7', { params })).rows).toEqual([
      ["it's", 6, true, null, '{"a":1}', '\\x01', 1e30],
    ])
  })

  test('a moment has the offset that the clocks had then', async () => {
    // The worker writes these moments itself, and DuckDB's own cast to varchar is the measure. The
    // cases are those where offsets go wrong: summer and winter, 1890 with Berlin's local mean
    // time before there was a standard one, a year before Christ, and infinity.
    const moments = [
      `date_trunc('month', TIMESTAMPTZ '2024-07-15 12:00:00+02')`,
      ...["'2024-12-24 18:00:00.25+01'", "'1890-01-01 00:00:00+00'", "'infinity'"],
      "'0044-03-15 (BC) 10:00:00+00'",
    ].map((moment) => `${moment}::timestamptz`)
    const [shown] = await rowsOf(`SELECT ${moments.join()}, '-0.0'::double`)
    const [written] = await rowsOf(`SELECT ${moments.map((one) => `${one}::varchar`).join()}`)
    expect(shown).toEqual([...written!, '-0'])
    // The comparison above would also hold if both sides used the wrong zone, so one value is
    // pinned. It also shows that the month is cut off at midnight in Berlin, not in UTC.
    expect(shown![0]).toBe('2024-07-01 00:00:00+02')
  })

  test('stops at the caps, but never in the middle of a write', async () => {
    // `rowCount` is the number of rows kept, not of those the statement would return.
    expect(await worker.query('FROM range(25000)')).toMatchObject({
      rowCount: 10_000,
      truncated: true,
      command: 'FROM',
    })
    expect(await worker.query('CREATE TABLE t AS FROM range(3)')).toMatchObject({ columns: [] })
    // Reading may break off at the cap for a read, but a write with RETURNING is read to its end
    // while only the first 10,000 rows are kept. So the table holds 3 + 100,000 rows afterwards.
    // Without returned rows, as for the DELETE, `rowCount` is the number of changed rows.
    const insert = 'INSERT INTO t FROM range(100000) RETURNING *'
    expect(await worker.query(insert)).toMatchObject({ rowCount: 10_000, truncated: true })
    expect(await rowsOf('SELECT count(*) FROM t')).toEqual([[100_003]])
    expect(await worker.query('DELETE FROM t')).toMatchObject({ columns: [], rowCount: 100_003 })
    expect(await worker.query('SELECT 1; SELECT 2')).toMatchObject({ rows: [[2]] })
    expect(await worker.query('-- nothing')).toMatchObject({ columns: [], rowCount: 0 })
  })

  test('an error is the statement’s, whatever it says', async () => {
    // Both names look like a lost connection or an interrupt, and DuckDB repeats them in its
    // message. The error must not be taken for a fatal one because of such a word.
    for (const name of ['econnreset', 'interrupts']) {
      const failing = worker.query(`SELECT ${name}`)
      await expect(failing).rejects.toThrow(`Referenced column "${name}"`)
      await expect(failing).rejects.not.toHaveProperty('reply.fatal')
    }
  })
})

describe('a long statement', () => {
  // Of 10^12 pairs, about a seventh match, far too many to count during a test. It returns a
  // single row, so the cap on rows cannot end it early, and only a cancel, a timeout or a close
  // does.
  const endless =
    'SELECT count(*) FROM range(1000000) a, range(1000000) b WHERE a.range % 7 = b.range % 5'
  const cancelled = 'canceling statement due to user request'

  test('holds up no other request, and can be cancelled', async () => {
    const long = worker.query(endless)
    expect(await side('SELECT count(*) FROM orders')).toMatchObject({ rows: [[2]] })
    await worker.ask('introspect', {})
    // The long statement is still running, but no side read is, so there is nothing to deliver:
    // each of the two cancels reaches its own kind of request only.
    expect(await worker.ask('cancelAux', {})).toMatchObject({ delivered: false })
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(long).rejects.toThrow(cancelled)
    const sideRead = worker.ask('sidebandQuery', { sql: endless })
    // The side read may not have begun when the first cancel arrives, and a cancel finds nothing
    // to stop then. So it is sent again until one is delivered.
    await expect.poll(() => worker.ask('cancelAux', {})).toMatchObject({ delivered: true })
    await expect(sideRead).rejects.toThrow(cancelled)
    const plan = worker.ask('explain', { sql: endless, analyze: true })
    await worker.ask('ping', { message: 'it has begun by now' })
    await expect.poll(() => worker.ask('cancel', {})).toMatchObject({ delivered: true })
    await expect(plan).rejects.toThrow(cancelled)
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: false })
    expect(await rowsOf('SELECT 1')).toEqual([[1]])
  })

  test('ends at its timeout, and with the session', async () => {
    await worker.ask('setStatementTimeout', { timeoutMs: 200 })
    await expect(worker.query(endless)).rejects.toThrow(
      'canceling statement due to statement timeout',
    )
    // 0 means no timeout. Without this, the next statement could end by the old limit of 200 ms
    // and not by the disconnect.
    await worker.ask('setStatementTimeout', { timeoutMs: 0 })
    const last = worker.query(endless)
    await new Promise((resolve) => setTimeout(resolve, 200))
    await worker.ask('disconnect', {})
    await expect(last).rejects.toThrow('the connection was closed')
  })
})

describe('the session is sealed', () => {
  const target = inFolder('written')
  const outside = 'rejected: this statement reaches outside the session'
  // Some forms, such as EXPLAIN before a SET, may already fail in DuckDB's parser. That is as good
  // as a refusal here, since the statement does not run either way.
  const refused = /^rejected: this statement reaches outside the session|^syntax error at or near/

  test('no statement writes a file, reads another one or changes a setting', async () => {
    writeFileSync(inFolder('secret.csv'), 'id\n3')
    for (const sql of [
      `COPY (SELECT 99) TO '${orders.replace("'", "''")}' (USE_TMP_FILE false)`,
      'SET threads = 2',
      'INSTALL spatial',
      `ATTACH ':memory:' AS other`,
    ]) {
      // The lone parenthesis in the comment and the one in front of the options are there to
      // mislead a search for the statement held by the EXPLAIN. In the PREPARE forms the name
      // `"as"` and the comment after AS do the same.
      const forms = [sql, `EXPLAIN ANALYZE ${sql}`, `explain /* ( */ (analyze, format json) ${sql}`]
      if (sql.startsWith('COPY')) forms.push(`PREPARE p AS ${sql}`, `PREPARE "as" AS /**/ ${sql}`)
      for (const form of forms) {
        await expect(worker.query(form), form).rejects.toThrow(
          form === sql || sql.startsWith('COPY') ? outside : refused,
        )
        await expect(side(form), form).rejects.toThrow(form === sql ? outside : refused)
      }
    }
    // The refused PREPARE must not have left anything behind that could be executed.
    await expect(worker.query('EXECUTE p')).rejects.toThrow('does not exist')
    await expect(rowsOf(`FROM '${inFolder('secret.csv').replace("'", "''")}'`)).rejects.toThrow(
      'Open Data File',
    )
    expect(readFileSync(orders, 'utf8')).toBe('id\n1\n2\n')
    await worker.query('PREPARE p AS SELECT $1::int + 1')
    expect(await rowsOf('EXECUTE p(1)')).toEqual([[2]])
  })

  test('the time zone and variables can be set, for every connection of the session', async () => {
    // Noon in UTC is 21:00 in Tokyo. Both settings are made on the connection of the user, and the
    // side read has to see them as well: the rows depend on the zone that its own connection uses
    // to write a moment.
    const noon = `SELECT TIMESTAMPTZ '2024-01-01 12:00:00Z', getvariable('day')`
    const expected = [['2024-01-01 21:00:00+09', 5]]
    await worker.query(`SET TimeZone = 'Asia/Tokyo'; SET VARIABLE day = 5`)
    expect(await rowsOf(noon)).toEqual(expected)
    expect((await side(noon)).rows).toEqual(expected)
    await expect(side(`SET TimeZone = 'UTC'`)).rejects.toThrow('only read-only statements')
    // The first two have the form of an allowed setting, so their text alone does not give them
    // away: what the value would execute has to be looked at too. The last two change settings
    // that are not among the allowed ones.
    for (const sql of [
      `SET VARIABLE x = (WITH c AS MATERIALIZED (COPY (SELECT 1) TO '${target}') SELECT 1)`,
      `SET VARIABLE x = (SELECT 1 FROM postgres_query('pg', 'DELETE FROM orders'))`,
      `SET allowed_configs = ['threads']`,
      'RESET lock_configuration',
    ]) {
      await expect(worker.query(sql), sql).rejects.toThrow(/rejected: |COPY statement must be/)
    }
    expect(existsSync(target)).toBe(false)
  })

  test('no statement hides a write, whatever the engine takes it for', async () => {
    const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`
    const copy = `COPY (SELECT 42 AS x) TO ${quoted(orders)} (USE_TMP_FILE false)`
    // The COPY sits within a WITH, so neither the first word of the statement nor its outer form
    // shows that it writes.
    const hidden = `WITH c AS MATERIALIZED (${copy}) SELECT * FROM c`
    const serialized = (await rowsOf(`SELECT json_serialize_sql(${quoted(hidden)})`))[0]![0]
    const run = `FROM json_execute_serialized_sql(${quoted(String(serialized))})`
    await worker.query(`PREPARE p AS ${hidden}`)
    // The macro puts the function's name together from two pieces, so the full name stands nowhere
    // in the text of the statement that calls it. The text is quoted twice in that call: once as a
    // literal in the query that the macro builds, and once as the argument of the macro itself.
    await worker.query(`CREATE MACRO by_name(name, text) AS TABLE
      FROM query('FROM ' || name || '(' || text || ')')`)
    const byName = `FROM by_name('json_execute_serial' || 'ized_sql', ${quoted(quoted(String(serialized)))})`
    for (const sql of [
      hidden,
      `EXPLAIN ANALYZE ${hidden}`,
      `CREATE TABLE x AS ${hidden}`,
      'EXECUTE p',
      run,
      `PRAGMA ${run.slice(5)}`,
      run.replace('json_execute_serialized_sql', '"json_execute_serialized_sql" /**/'),
      byName,
      `WITH c AS (COPY (SELECT 1) TO '/no/such') SELECT * FROM c`,
      `COPY (SELECT 1) TO '/no/such'`,
      `SELECT * FROM postgres_query('pg', 'DELETE FROM orders RETURNING *')`,
      `CALL postgres_execute('pg', 'DELETE FROM orders')`,
    ]) {
      await expect(worker.query(sql), sql).rejects.toThrow(outside)
      // `p` was prepared on the connection of the user, and prepared statements belong to one
      // connection, so the side read does not find it.
      await expect(side(sql), sql).rejects.toThrow(/^rejected: |^Prepared statement "p" does not/)
      expect(readFileSync(orders, 'utf8'), sql).toBe('id\n1\n2\n')
    }
    // The counterpart: `copy` as a mere name and a harmless `query` have to keep working.
    expect(await rowsOf(`WITH copy AS (SELECT 1 AS copy) SELECT (copy) FROM copy`)).toEqual([[1]])
    expect(await rowsOf(`FROM query('SELECT 1')`)).toEqual([[1]])
  })

  test('a read-only one runs every read and nothing else', async () => {
    const plain = inFolder('plain.duckdb')
    const instance = await DuckDBInstance.create(plain)
    const connection = await instance.connect()
    await connection.run('CREATE TABLE orders (id integer); INSERT INTO orders VALUES (1), (2)')
    connection.closeSync()
    instance.closeSync()
    await connect([], { database: plain, readOnly: true })
    const refused =
      /only read|read-only|reaches outside the session|Open Data File|has been locked|multiple statements/
    // Every statement of the list runs on both connections, and the target is looked for after
    // each, so a write shows up at the statement that caused it.
    for (const { sql, verdict } of readOnlyStatements('duckdb', target)) {
      for (const run of [worker.query(sql), side(sql)]) {
        if (verdict === 'reads') await run
        else await expect(run, sql).rejects.toThrow(refused)
      }
      expect(existsSync(target), sql).toBe(false)
    }
    expect(await rowsOf('SELECT id FROM orders')).toEqual([[1], [2]])
    await expect(worker.query('CREATE TEMP TABLE x (a int)')).rejects.toThrow(
      'cannot execute this statement in a read-only session',
    )
    // DuckDB has to look up the values of `id` before it can name the columns of a PIVOT, and so
    // treats it as several statements. It still counts as a read. The ids 1 and 2 become two
    // columns with a count of 1 each.
    expect(await rowsOf('PIVOT orders ON id USING count(*)')).toEqual([[1, 1]])
  })

  test('side reads cannot write, nor end the transaction of the user', async () => {
    await worker.query('BEGIN')
    await worker.query('CREATE TABLE x AS SELECT 1 AS a')
    await expect(side('CREATE TABLE y (a int)')).rejects.toThrow(
      'rejected: only read-only statements are allowed here',
    )
    await expect(side('SELECT nope')).rejects.toThrow('nope')
    // Transaction statements count as reads, so this runs. It ends and begins only the transaction
    // of the side connection, and the `BEGIN` left open is rolled back after the script. The table
    // `x`, not yet committed, must still be there for the user afterwards.
    await expect(side('ROLLBACK; SELECT 1; BEGIN')).resolves.toBeDefined()
    expect(await rowsOf('SELECT a FROM x')).toEqual([[1]])
    await worker.query('COMMIT')
    expect(await side('FROM x')).toMatchObject({ rows: [[1]] })
    expect(await worker.ask('beginTxn', {})).toMatchObject({ state: 'none' })
    await expect(
      worker.ask('commitEditBatch', { connectionGen: 0, updates: [{ sql: 'SELECT 1' }] }),
    ).rejects.toThrow('Rows cannot be edited in a DuckDB data-file session.')
  })
})

test('explains, without keeping what an analysed statement changed', async () => {
  await worker.query('CREATE TABLE t AS SELECT 1 AS a')
  const explain = async (sql: string, analyze: boolean) =>
    openRows((await worker.ask('explain', { sql, analyze })).result).rows
  // Without `analyze` the statement is only planned, so a DELETE is allowed and the row stays.
  // With it the statement would really run, and a write is refused.
  expect(await explain('DELETE FROM t;', false)).toEqual([
    ['physical_plan', expect.stringContaining('Delete') as string],
  ])
  expect(await explain('FROM t', true)).toEqual([['analyzed_plan', expect.any(String)]])
  await expect(explain('DELETE FROM t', true)).rejects.toThrow('read-only')
  await expect(explain('SELECT 1; SELECT 2', true)).rejects.toThrow('takes exactly one statement')
  expect(await rowsOf('FROM t')).toEqual([[1]])
})

test('exports every row, and can be cancelled', async () => {
  const filePath = inFolder('out.csv')
  const request = { format: 'csv' as const, filePath, jobId: 'job' }
  // 30,000 rows are more than the 10,000 that a query keeps, so this shows that an export is not
  // capped. The range starts at 0, and 29999 is its last number.
  const sql = 'SELECT range AS n FROM range(30000)'
  expect(await worker.ask('exportQuery', { ...request, sql })).toMatchObject({ rowCount: 30_000 })
  expect(readFileSync(filePath, 'utf8')).toMatch(/\n29999\s*$/)
  for (const [refused, refusal] of [
    ['SELECT 1; SELECT 2', 'Export takes exactly one statement.'],
    ['BEGIN', 'Export needs a statement that returns rows.'],
    ['CREATE TABLE t (a int)', 'rejected: only read-only statements'],
  ] as const) {
    await expect(worker.ask('exportQuery', { ...request, sql: refused })).rejects.toThrow(refusal)
  }
  // Proves that the refused BEGIN was turned down before it ran: otherwise a transaction would be
  // open and this ROLLBACK would succeed.
  await expect(worker.query('ROLLBACK')).rejects.toThrow('no transaction is active')
  const endless = worker.ask('exportQuery', { ...request, sql: 'FROM range(100000000000)' })
  await new Promise((resolve) => setTimeout(resolve, 300)) // it may have begun by now, or not
  await worker.ask('exportCancel', { jobId: 'job' })
  await expect(endless).rejects.toThrow('export cancelled')
  expect(await rowsOf('SELECT 1')).toEqual([[1]])
})

test('an exported document keeps its long numbers, and is opened again with them', async () => {
  const file = inFolder('documents.json')
  // With 19 digits the id lies beyond 2^53, and a JavaScript number would change its last digits.
  // `code` holds the same digits as a text, and the export has to keep the two apart: one without
  // quotes, the other with them.
  const id = '1234567890123456789'
  writeFileSync(file, `[{"doc": {"user_id": ${id}, "code": "${id}", "list": [${id}, 2]}}]`)
  await connect([file])
  const exported = inFolder('exported.json')
  const sql = `SELECT *, map {'a': doc.user_id} AS m, doc::json AS j FROM documents`
  await worker.ask('exportQuery', { format: 'json', filePath: exported, jobId: 'job', sql })
  const doc = `{"user_id":${id},"code":"${id}","list":[${id},2]}`
  expect(readFileSync(exported, 'utf8').replace(/\s/g, '')).toBe(
    `[{"doc":${doc},"m":[{"key":"a","value":${id}}],"j":${doc}}]`,
  )
  await connect([exported])
  expect(
    await rowsOf(`SELECT doc.user_id = ${id}, doc.user_id - 1 < j.user_id FROM exported`),
  ).toEqual([[true, true]])
})

test('geometries are written as DuckDB writes them', async () => {
  // Each text is already in the form in which DuckDB writes it, since it is compared both with the
  // cell from the worker and with DuckDB's cast.
  const shapes = [
    'POINT (8.5 47.3)',
    'POINT EMPTY',
    'POINT ZM (1 2 3 4)',
    'LINESTRING M (0 0 1, 1.25 1e-10 2)',
    'POLYGON ((0 0, 9 0, 9 9, 0 0), (1 1, 2 1, 2 2, 1 1))',
    'MULTIPOINT (0 0, 1 1)',
    'MULTILINESTRING EMPTY',
    'MULTIPOLYGON (((0 0, 1 0, 1 1, 0 0)), ((5 5, 6 5, 6 6, 5 5)))',
    'GEOMETRYCOLLECTION (POINT (1 2), LINESTRING (0 0, 1 1))',
  ]
  const rows = await rowsOf(
    `SELECT g, g::varchar FROM (SELECT unnest([${shapes.map((shape) => `'${shape}'`).join(', ')}])::geometry AS g)`,
  )
  expect(rows).toEqual(shapes.map((shape) => [shape, shape]))
})

test('the structure can be read after a failure within a transaction', async () => {
  // The error leaves the transaction open but aborted, and DuckDB refuses further statements in it
  // until a rollback. Reading the structure has to work nevertheless.
  await expect(worker.query(`BEGIN; SELECT error('stop')`)).rejects.toThrow('stop')
  expect(await worker.ask('introspect', {})).toMatchObject({
    info: { tables: [{ name: 'orders' }] },
  })
})

test('the structure names the files and the attached database', async () => {
  await connect([orders], { database: shop })
  const introspect = async (opts = {}) => {
    const { info } = await worker.ask('introspect', { opts })
    if (!('schemas' in info)) throw new Error('this is no schema')
    return info
  }
  const info = await introspect()
  // The name `orders` exists twice, as the view of the file and as a table of the database. Only
  // the schema tells them apart, so tables of the attached database carry its name in front.
  expect(info.schemas).toEqual([{ name: 'main' }, { name: 'shop.main' }])
  expect(info.tables).toMatchObject([
    {
      schema: 'main',
      name: 'orders',
      kind: 'view',
      rowCountEstimate: null,
      isSmallFile: true,
      details: [
        { label: 'Source file', value: orders },
        { label: 'Format', value: 'CSV' },
        { label: 'File size', value: '7 B' },
      ],
    },
    { schema: 'shop.main', name: 'lines', kind: 'table' },
    { schema: 'shop.main', name: 'orders', rowCountEstimate: 2 },
  ])
  expect(
    info.columns.filter(({ schema, table }) => schema === 'shop.main' && table === 'orders'),
  ).toMatchObject([
    { name: 'id', dataType: 'integer', ordinal: 1, isPrimaryKey: true, isNullable: false },
    { name: 'Name', dataType: 'varchar', isPrimaryKey: false, isNullable: true, hasDefault: true },
  ])
  // `keyPosition` follows the key, declared as `(Name, order_id)`, and not the order of the
  // columns.
  expect(info.columns.filter(({ table }) => table === 'lines')).toMatchObject([
    { name: 'order_id', keyPosition: 2 },
    { name: 'name', keyPosition: 1 },
    { name: 'state', dataType: `enum('Open', 'it''s Closed')`, isPrimaryKey: false },
  ])
  // The names come back as the tables declare them, not as the foreign key spelled them.
  expect(info.foreignKeys).toMatchObject([
    { table: 'lines', column: 'order_id', refTable: 'orders', refColumn: 'id' },
    { table: 'lines', column: 'name', refSchema: 'shop.main', refColumn: 'Name' },
  ])
  expect(info.indexes).toMatchObject([{ table: 'lines', name: 'by_name', unique: false }])
  // Limiting the schemas of the columns leaves out the foreign keys too, but keeps all indexes.
  // Without any columns, as in the last call, the indexes are gone as well.
  const part = await introspect({ columnSchemas: ['main'] })
  expect(part).toMatchObject({ foreignKeys: [], indexes: info.indexes })
  expect(part.columns.map(({ schema }) => schema)).toEqual(['main'])
  expect(await introspect({ columns: false })).toMatchObject({ columns: [], indexes: [] })
})
