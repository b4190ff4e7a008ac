/*
 * Drives the worker against ClickHouse and compares its replies with what the server holds. All
 * tests share one worker and one database, so each names its tables differently. A fresh
 * connection before each test undoes the account, time limit or read-only mode that the last one
 * chose. The table `kept` serves as a witness: several tests offer a statement that would drop it
 * and then ask whether it still exists. `runOnClickhouse` goes past the worker, to see what really
 * runs or is stored.
 */
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  clickhouseConfig,
  createClickhouseDatabase,
  runOnClickhouse,
  type ClickhouseAccount,
} from '../../../tests/support/clickhouse'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import type { ExportFormat } from '../../shared/exports/export-job'
import { openRows } from '../../shared/results/open-rows'

/**
 * Both texts are PostgreSQL's own words, which are expected for ClickHouse too.
 */
const cancelled = 'canceling statement due to user request'
const timedOut = 'canceling statement due to statement timeout'

let database: string
let worker: TestWorker

const connect = (settings?: Parameters<typeof clickhouseConfig>[1], statementTimeoutMs?: number) =>
  worker.ask('connect', { config: clickhouseConfig(database, settings), statementTimeoutMs })

/**
 * Returns the text of an export. A failed export rejects here as well, and `force` covers the case
 * that it left no file.
 */
async function exported(sql: string, format: ExportFormat): Promise<string> {
  const filePath = join(tmpdir(), `${crypto.randomUUID()}.${format}`)
  try {
    await worker.ask('exportQuery', { sql, filePath, format })
    return readFileSync(filePath, 'utf8')
  } finally {
    rmSync(filePath, { force: true })
  }
}

beforeAll(async () => {
  worker = await startWorker()
  database = await createClickhouseDatabase()
  await runOnClickhouse(database, 'CREATE TABLE kept (id UInt8) ORDER BY id')
})
beforeEach(async () => {
  const { serverVersion } = await connect()
  expect(serverVersion).toMatch(/^ClickHouse \d+\.\d/)
})
afterAll(() => worker.stop())

/**
 * Holds values that are easily lost on the way: the largest UInt64, 2^53 + 1 as the first whole
 * number that a JavaScript number cannot hold, minus zero alone and nested, bytes that are no
 * UTF-8, and texts that look like JSON punctuation. The four backslashes reach the server as two,
 * which SQL reads as one.
 */
const allTypes = `SELECT 18446744073709551615::UInt64 AS big, 42::Nullable(Int64) AS small,
  '-12.3'::Decimal(10, 2) AS price, '12345678901234567890.5'::Decimal(38, 4) AS exact,
  [18446744073709551615, 1] AS list, map(2, 9007199254740993, 1, 2) AS m,
  '{"a":1,"b":[1,9007199254740993],"url":"a/b"}'::JSON AS doc, 0.30000000000000004 AS ratio, toFloat64('-0') AS zero,
  (1, 'x') AS pair, 'a, "b" [ \\\\' AS t, unhex('00ff') AS bytes, ['é', unhex('fe')] AS texts,
  [toFloat64('-0'), 1] AS ratios, (toFloat32('-0'), map('-0,', toFloat64('-0'))) AS zeros`

/**
 * Lists the cells in the order of the columns above. The price -12.3 with a scale of 2 is padded
 * to -12.30. The map stays text: as a JavaScript object it would list key 1 before key 2 and turn
 * 9007199254740993 into 9007199254740992.
 */
const allCells = [
  ...['18446744073709551615', 42, '-12.30', '12345678901234567890.5000'],
  ...[['18446744073709551615', 1], '{"2":9007199254740993,"1":2}'],
  ...['{"a":1,"b":[1,9007199254740993],"url":"a/b"}', 0.1 + 0.2, '-0'],
  ...[[1, 'x'], 'a, "b" [ \\', '\\x00ff', ['é', '\\xfe']],
  ...[
    ['-0', 1],
    ['-0', { '-0,': '-0' }],
  ],
]

// The expected cells are the same for every account, so what an account may set must not show in
// its results.
test.each<ClickhouseAccount>(['ketrel', 'older', 'reader', 'careful_reader', 'older_reader'])(
  'cells hold what the server holds, and the structure is read: %s',
  async (user) => {
    await connect({ user })
    const { rows, columns } = await worker.query(allTypes)
    expect(rows).toEqual([allCells])
    expect(columns[1]).toEqual({
      name: 'small',
      dataTypeID: 0,
      dataTypeName: 'Nullable(Int64)',
    })
    // The column is known even where no row comes back.
    expect((await worker.query('SELECT 1 WHERE 0')).columns).toHaveLength(1)
    const { info } = await worker.ask('introspect', {})
    expect(info).toMatchObject({
      tables: expect.arrayContaining([
        expect.objectContaining({ schema: database, name: 'kept' }),
      ]) as object[],
    })
  },
)

test('results stop at the caps; statements without rows tell what they wrote', async () => {
  const sql = 'SELECT number AS n FROM numbers(20000)'
  // The statement yields 20,000 rows, so `truncated` tells that the cap cut them.
  expect(await worker.query(sql)).toMatchObject({ rowCount: 10_000, truncated: true })
  expect(await worker.query(sql, { maxRows: 5 })).toMatchObject({ rowCount: 5 })
  // An AI read may ask for more than the 10,000 rows at which the query above ended.
  const { result } = await worker.ask('aiQuery', { sql, maxRows: 15_000 })
  expect(result).toMatchObject({ rowCount: 15_000, truncated: true })
  expect(await worker.query('INSERT INTO kept SELECT 1 FROM numbers(3)')).toMatchObject({
    columns: [],
    rowCount: 3,
    command: 'INSERT',
    txnState: 'none',
  })
  // With a FORMAT of its own, the statement's output is not taken apart: each line is one cell of
  // a single column.
  expect(await worker.query(`SELECT 1, 'a' FORMAT CSV SETTINGS max_threads = 1`)).toMatchObject({
    columns: [{ name: 'result' }],
    rows: [['1,"a"']],
  })
  // Two groups give two rows; the totals are not counted among them, and a notice mentions them
  // instead.
  const withTotals = 'SELECT number, count() FROM numbers(2) GROUP BY number WITH TOTALS'
  expect(await worker.query(withTotals)).toMatchObject({
    rowCount: 2,
    notices: [{ message: expect.stringContaining('WITH TOTALS') as string }],
  })
  expect(await worker.query(`EXPLAIN ${withTotals}`)).not.toHaveProperty('notices')
  // Written as CSV, the same statement gives three rows and needs no notice.
  const { rows, notices } = await worker.query(`${withTotals} FORMAT CSV`)
  expect([rows.length, notices]).toEqual([3, undefined])
  expect(await worker.query(`KILL QUERY WHERE query_id = 'nobody'`)).toMatchObject({
    rowCount: 0,
    notices: [{ message: expect.stringContaining('Nothing was stopped') as string }],
  })
  // The INSERT must be recognised behind its WITH, or the reply would not count the two rows
  // written.
  const withCommon = 'WITH 2 AS two INSERT INTO kept SELECT two FROM numbers(two)'
  expect(await worker.query(withCommon)).toMatchObject({ columns: [], rowCount: 2 })
  // An export goes past the cap, down to 19999. It starts with a byte order mark and ends its
  // lines with CRLF.
  expect(await exported(sql, 'csv')).toMatch(/^\ufeffn\r\n0\r\n1\r\n[^]*\n19999\r\n$/)
})

test('the rows behind INSERT … FORMAT are stored as they stand', async () => {
  await worker.query('CREATE TABLE goods (id UInt8, name String) ORDER BY id')
  // The semicolon, the apostrophe and `$1` behind FORMAT CSV are data: they must not split the
  // script, open a text or ask for a parameter. The last line has an empty name.
  const insert = 'SELECT 1; INSERT INTO goods FORMAT CSV\n1,"bread; milk"\n2,it\'s $1; x\n3,'
  expect(await worker.query(insert)).toMatchObject({ rowCount: 3 })
  // The first semicolon here is a value and the second ends the statement, so both INSERTs have to
  // run.
  await worker.query(`INSERT INTO goods FORMAT Values (4, ';'); INSERT INTO goods VALUES (5, 'b')`)
  const { rows } = await worker.query('SELECT name FROM goods ORDER BY id')
  expect(rows.flat()).toEqual(['bread; milk', "it's $1; x", '', ';', 'b'])
  // A statement on the line after the rows could as well be one more row, so the whole is refused
  // with advice.
  await expect(worker.query(`${insert};\nselect count() from goods`)).rejects.toThrow(
    'Select the INSERT with its rows',
  )
})

test('a script runs statement by statement, until one fails', async () => {
  const count = async () => (await worker.query('SELECT count() FROM script')).rows[0]![0]
  await worker.query('CREATE TABLE script (id UInt8) ORDER BY id')
  const script = 'INSERT INTO script VALUES (1); SELECT no_such; INSERT INTO script VALUES (2)'
  // A statement that the server refuses is no lost connection, and must not be reported as one.
  await expect(worker.query(script)).rejects.toMatchObject({
    reply: expect.not.objectContaining({ fatal: 'connection-lost' }) as object,
  })
  // The first INSERT has stayed and the third statement never ran.
  expect(await count()).toBe(1)
  // `$3` stands in a comment and so needs no value, though only two are given.
  const params = [`it's`, [1, 2]]
  expect((await worker.query('SELECT $1, $2 // $3', { params })).rows).toEqual([params])
  await expect(worker.query('SELECT 1; SELECT $1', { params })).rejects.toThrow(
    'a single statement',
  )
})

test.each(['SELECT 1 // old; DROP TABLE kept', 'SELECT ‘a; DROP TABLE kept; b’'])(
  'no statement is found in a comment or a text: %s',
  async (sql) => {
    // ClickHouse also knows comments after // and texts in curly quotes. A splitter that missed
    // either would find the DROP and run it.
    await worker.query(sql)
    expect((await worker.query('EXISTS kept')).rows).toEqual([[1]])
  },
)

test.each([
  ['USE system', 'database.table'],
  ['SET max_threads = 1', 'SETTINGS name = value'],
  ['SET ROLE none', 'SET DEFAULT ROLE'],
  ['create temporary table t (id UInt8)', 'ENGINE = Memory'],
])('%s is refused before a script begins: it would do nothing', async (sql, advice) => {
  // The DROP comes first on purpose: a refusal that waited until the script got there would come
  // too late for the table.
  await expect(worker.query(`DROP TABLE kept; ${sql}; SELECT 1`)).rejects.toThrow(advice)
  expect((await worker.query('EXISTS kept')).rows).toEqual([[1]])
})

test.each<ClickhouseAccount>(['ketrel', 'older', 'older_reader'])(
  'a failure behind the first rows is a failure in the words of the server: %s',
  async (user) => {
    await connect({ user })
    // One text, one number and two columns, since a failure among the rows has to be told from
    // each of these shapes.
    for (const value of ['toString(number)', 'number', 'number, 1']) {
      // Fails at row 150,000 of 200,000, when rows may already have been sent.
      const sql = `SELECT ${value} FROM numbers(200000) WHERE throwIf(number = 150000, 'so late') = 0`
      const late = { reply: { message: expect.stringContaining('so late') as string } }
      const read = worker.ask('aiQuery', { sql, maxRows: 200_000 })
      await expect(read).rejects.toMatchObject(late)
      await expect(read).rejects.not.toMatchObject({ reply: { fatal: 'connection-lost' } })
      await expect(exported(sql, 'csv')).rejects.toMatchObject(late)
      // The failure must also be found where the statement names the format itself.
      await expect(exported(`${sql} FORMAT CSV`, 'csv')).rejects.toMatchObject(late)
    }
  },
)

test('a text that reads like a failure is only a text', async () => {
  // Has the form of a message from the server, yet has to arrive as an ordinary cell.
  const text = 'Code: 60. DB::Exception: Unknown table. (UNKNOWN_TABLE)'
  await connect({ user: 'older' })
  expect((await worker.query(`SELECT '${text}'`)).rows).toEqual([[text]])
})

test('only the user’s own statements may write, and none on a read-only connection', async () => {
  const write = 'INSERT INTO kept VALUES (9)'
  // The connection itself may write here, so it is the kind of request that is refused.
  for (const kind of ['sidebandQuery', 'aiQuery'] as const) {
    await expect(worker.ask(kind, { sql: write })).rejects.toThrow('only read-only statements')
  }
  await connect({ readOnly: true })
  // The server's own protection lets the last two through.
  const toFile = "INSERT INTO FUNCTION file('guard.csv', CSV, 'n Int8') SELECT 1"
  for (const sql of [write, toFile, 'KILL QUERY WHERE 0']) {
    await expect(worker.query(sql)).rejects.toThrow('Read-only connection')
  }
  // A statement must not lift the protection through its own SETTINGS.
  await expect(worker.query('SELECT 1 SETTINGS readonly = 0')).rejects.toThrow('readonly')
  // Harmless settings in a statement still work on a read-only connection, for a query and for an
  // export.
  const limited = 'SELECT 1 AS n SETTINGS max_threads = 1'
  expect((await worker.query(limited)).rows).toEqual([[1]])
  expect(await exported(limited, 'csv')).toContain('n\r\n1')
  await connect({ user: 'careful_reader' })
  await expect(worker.ask('aiQuery', { sql: write })).rejects.toThrow('only read-only statements')
})

test('statements end at their time limit, if the account may have one', async () => {
  // Would take 100 times 0.1 seconds, thus 10. Blocks of one row let the server stop between rows.
  const slow = 'SELECT sum(sleepEachRow(0.1)) FROM numbers(100) SETTINGS max_block_size = 1'
  await connect({}, 500)
  await expect(worker.query(slow)).rejects.toThrow(timedOut)
  // This read brings its own limit of 300 ms, below the 500 ms of the connection.
  const aside = { sql: 'SELECT sleep(2), 1 FROM numbers(3)', timeoutMs: 300 }
  await expect(worker.ask('sidebandQuery', aside)).rejects.toThrow(timedOut)
  await connect({ user: 'careful_reader' }, 60_000) // its own limit is 2 seconds
  await expect(worker.query(slow)).rejects.toThrow(timedOut)
  // Asking for a limit must not make this account's statements fail.
  await connect({ user: 'reader' }, 500)
  expect((await worker.query('SELECT 1')).rows).toEqual([[1]])
})

test('a cancel ends the request and the statement on the server', async () => {
  // Counts the statements that begin with the mark. This query holds the mark too but begins with
  // `SELECT count()`, so it does not count itself.
  const running = async (mark: string) => {
    const sql = `SELECT count() FROM system.processes WHERE startsWith(query, 'SELECT ''${mark}''')`
    return Number((await runOnClickhouse(database, sql))[0]![0])
  }
  // The database name in the marks keeps statements of another test run out of the count.
  const [first, aside] = [`first ${database}`, `aside ${database}`]
  const slow = worker.query(
    `SELECT '${first}', sleepEachRow(0.5) FROM numbers(1000) SETTINGS max_block_size = 1`,
  )
  const slowRead = worker.ask('sidebandQuery', { sql: `SELECT '${aside}', sleep(3)` })
  // Without this wait the cancel could arrive before the statements have reached the server.
  for (const mark of [first, aside]) await expect.poll(() => running(mark)).toBe(1)
  expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
  await expect(slow).rejects.toThrow(cancelled)
  await expect.poll(() => running(first)).toBe(0)
  // The first statement is gone, and a cancel must not touch the read beside it: that one answers
  // to `cancelAux`.
  expect(await worker.ask('cancel', {})).toMatchObject({ delivered: false })
  expect(await worker.ask('cancelAux', {})).toMatchObject({ delivered: true })
  await expect(slowRead).rejects.toThrow(cancelled)
  await expect.poll(() => running(aside)).toBe(0)
})

test('a stopped write says what goes on or has stayed', async () => {
  await worker.query('CREATE TABLE big (id UInt32) ORDER BY id')
  await worker.query('INSERT INTO big SELECT number FROM numbers(1000)')
  // Counts the deletions in this database that the server has not finished.
  const undone = `SELECT count() FROM system.mutations WHERE database = '${database}' AND NOT is_done`
  const deleting = worker.query('DELETE FROM big WHERE id < 500 AND sleepEachRow(0.002) = 0')
  await expect.poll(() => runOnClickhouse(database, undone)).toEqual([[1]])
  expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
  const failure = await deleting.catch((error: unknown) => error)
  // The deletion cannot be called back, so the reply must not claim that nothing was changed.
  expect(failure).toMatchObject({ reply: { maybeApplied: true } })
  expect(String(failure)).toContain('Cancelled. The server goes on deleting in the background')
  // The server finishes by itself: of the ids 0 to 999, the 500 from 500 on remain.
  await expect.poll(() => runOnClickhouse(database, undone), { timeout: 20_000 }).toEqual([[0]])
  expect(await runOnClickhouse(database, 'SELECT count() FROM big')).toEqual([[500]])

  await connect({}, 1_000)
  // 5,000 rows at 2 ms each take 10 seconds in blocks of 10, so the limit of 1 second falls amid
  // the insert.
  const slowly = 'sleepEachRow(0.002) = 0 SETTINGS max_block_size = 10'
  await expect(
    worker.query(`INSERT INTO big SELECT number FROM numbers(5000) WHERE ${slowly}`),
  ).rejects.toThrow('The time limit was reached. Rows that were inserted until then may have')
})

test.each<ClickhouseAccount>(['analyst', 'careful_analyst'])(
  'a cancel without the right to kill: %s',
  async (user) => {
    await connect({ user })
    const running = `SELECT query_id FROM system.processes
      WHERE user = '${user}' AND position(query, '${database}') > 0`
    // Has 100 billion numbers to hash, so it does not end by itself before the cancel.
    const slow = worker.query(
      `SELECT '${database}', count() FROM numbers(100000000000) WHERE sipHash64(number) = 1`,
    )
    await expect.poll(() => runOnClickhouse(database, running)).toHaveLength(1)
    expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
    const failure = await slow.catch((error: unknown) => error)
    expect(String(failure)).toContain(cancelled)
    // For this account the statement still ends on the server, although it has no right to kill.
    if (user === 'analyst') {
      await expect.poll(() => runOnClickhouse(database, running)).toEqual([])
      return
    }
    // This one may not even replace its own statement.
    expect(failure).toMatchObject({
      reply: { notices: [{ message: expect.stringContaining('The server goes on') as string }] },
    })
    // The default covers a statement that has ended meanwhile; the KILL then matches nothing.
    const [[id] = []] = await runOnClickhouse(database, running)
    // Nothing else would stop this statement, and SYNC waits until it has really ended.
    await runOnClickhouse(database, `KILL QUERY WHERE query_id = '${String(id)}' SYNC`)
  },
)

test('what the engine does not have', async () => {
  expect(await worker.ask('beginTxn', {})).toMatchObject({ state: 'none' })
  // The edit is a DROP, so the check at the end also shows that the batch never reached the
  // server.
  await expect(
    worker.ask('commitEditBatch', { connectionGen: 1, updates: [{ sql: 'DROP TABLE kept' }] }),
  ).rejects.toThrow('ClickHouse rows cannot be edited in the grid')
  await expect(exported('DROP TABLE kept', 'csv')).rejects.toThrow(
    'Export needs a statement that returns rows.',
  )
  expect((await worker.query('EXISTS kept')).rows).toEqual([[1]])
})

test.each<ClickhouseAccount>(['ketrel', 'reader', 'older'])('a plan: %s', async (user) => {
  await connect({ user })
  // Only one account gets the SETTINGS clause, so plans are tried with and without it. The
  // semicolon at the end is always there.
  const settings = user === 'ketrel' ? ' SETTINGS max_threads = 1' : ''
  const sql = `SELECT id FROM kept WHERE id > 3 ORDER BY id${settings};`
  const { result } = await worker.ask('explain', { sql, analyze: true })
  const plan = String(openRows(result).rows[0]![0])
  // The plan is JSON in the first cell, with the key that PostgreSQL uses for a table's name.
  expect(plan).toContain(`"Relation Name":"${database}.kept"`)
  // Characters that draw a tree must not end up in the names of the plan's steps.
  expect(plan).not.toMatch(/[│└├─]/)
})

test('the structure', async () => {
  // A database of its own, so that the lists below can be compared in full.
  const shop = await createClickhouseDatabase()
  // The view is created after the rows were inserted and without POPULATE, so it stays empty while
  // `hits` has 1,000 rows. The index has a backtick in its name to test the quoting.
  await runOnClickhouse(
    shop,
    `CREATE TABLE hits (at DateTime, shop Int32, day LowCardinality(Nullable(String)) MATERIALIZED toDate(at),
       INDEX \`by\\\`day\` day TYPE minmax GRANULARITY 4)
     ENGINE = MergeTree PARTITION BY toYYYYMM(at) ORDER BY (shop, at) TTL at + INTERVAL 1 DAY
     SETTINGS index_granularity = 1000`,
    'INSERT INTO hits SELECT now(), 1 FROM numbers(1000)',
    'CREATE MATERIALIZED VIEW live ENGINE = MergeTree ORDER BY at AS SELECT at FROM hits',
  )
  const { info } = await worker.ask('introspect', { opts: { columnSchemas: [shop] } })
  const { schemas, tables, columns, indexes } = info as unknown as Record<string, object[]>
  expect(schemas).toContainEqual({ name: shop })
  expect(schemas).not.toContainEqual({ name: 'system' })
  // Expects exactly three tables in this order. The first is the one in which ClickHouse stores
  // the rows of the materialized view.
  expect(tables!.filter((table) => 'schema' in table && table.schema === shop)).toMatchObject([
    { name: expect.stringMatching(/^\.inner/) as string },
    {
      name: 'hits',
      kind: 'table',
      rowCountEstimate: 1_000,
      sortingKey: 'shop, at',
      details: [
        { label: 'Engine', value: 'MergeTree' },
        { label: 'Sorting key', value: 'shop, at' },
        { label: 'Partition key', value: 'toYYYYMM(at)' },
        { label: 'TTL', value: 'at + toIntervalDay(1)' },
        { label: 'Size on disk', value: expect.stringMatching(/^[\d.]+ K?B$/) as string },
      ],
    },
    { name: 'live', kind: 'matview', rowCountEstimate: 0 },
  ])
  // `keyPosition` follows ORDER BY (shop, at) and not the order of the columns: `shop` is 1 and
  // `at` is 2. `day` is computed, and ClickHouse leaves such a MATERIALIZED column out of `SELECT
  // *`.
  expect(columns!.filter((column) => 'table' in column && column.table === 'hits')).toMatchObject([
    { name: 'at', keyPosition: 2, isNullable: false, hasDefault: false, defaultExpr: null },
    { name: 'shop', isPrimaryKey: true, keyPosition: 1 },
    {
      name: 'day',
      isNullable: true,
      defaultExpr: 'toDate(at)',
      isGenerated: true,
      isLeftOut: true,
    },
  ])
  expect(indexes).toMatchObject([{ definition: 'INDEX `by\\`day` day TYPE minmax GRANULARITY 4' }])
})
