import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startClickhouse } from '../../../tests/support/clickhouse-server'
import { startWorker, type TestWorker } from '../../../tests/support/worker'

const numbers = (count: number) => [
  ['n'],
  ['UInt64'],
  ...Array.from({ length: count }, (_, n) => [`${n}`]),
]
const timeout = 'Code: 159. DB::Exception: Timeout exceeded: elapsed 2 s. (TIMEOUT_EXCEEDED)'

let clickhouse: Awaited<ReturnType<typeof startClickhouse>>
let worker: TestWorker

const connect = (settings = {}, statementTimeoutMs?: number) =>
  worker.ask('connect', { config: { ...clickhouse.config, ...settings }, statementTimeoutMs })

beforeAll(async () => {
  worker = await startWorker()
  clickhouse = await startClickhouse([
    [/version\(\)/, { rows: [['version()'], ['String'], ['24.8.4.13 ']] }],
    [
      /all types/,
      {
        rows: [
          ['big', 'small', 'id', 'price', 'maybe', 'ratio', 'list'],
          [
            'UInt64',
            'LowCardinality(Nullable(Int64))',
            'Int32',
            'Decimal(10, 2)',
            'Nullable(String)',
          ].concat('Float64', 'Array(UInt8)'),
          ['18446744073709551615', '42', 7, '12.30', null, 'nan', [1, 2]],
        ],
      },
    ],
    [/20000/, { rows: numbers(20_000) }],
    [/^INSERT/, { headers: { 'X-ClickHouse-Summary': '{"written_rows":"3"}' } }],
    [/FORMAT CSV/, { text: '1,"a"\n2,"b"\n', headers: { 'X-ClickHouse-Format': 'CSV' } }],
    [/hangs/, { rows: numbers(5), neverEnds: true }],
    [/too slow/, { status: 500, text: timeout, headers: { 'X-ClickHouse-Exception-Code': '159' } }],
    [/late timeout/, { rows: numbers(5), text: timeout }],
    [/late row/, { rows: [...numbers(5), [timeout]] }],
    [
      /late mark/,
      {
        rows: numbers(5),
        text: `\r\n__exception__\r\nabcdefgh\r\n${timeout}\n83 abcdefgh\r\n__exception__\r\n`,
      },
    ],
    [
      /no_such/,
      {
        status: 404,
        text: `Code: 60. DB::Exception: Table econnreset does not exist. (UNKNOWN_TABLE)`,
      },
    ],
    [
      /^EXPLAIN/,
      { rows: [['explain'], ['String'], ['Expression'], ['  ReadFromMergeTree (shop.t)']] },
    ],
    [/system.databases/, { rows: [['name'], ['String'], ['shop']] }],
    [
      /system.tables/,
      {
        rows: [
          [],
          [],
          [
            'shop',
            'hits',
            'MergeTree',
            '1000',
            '153600',
            'at',
            'toYYYYMM(at)',
            'at',
            'CREATE TABLE shop.hits (at DateTime TTL at + 1) ENGINE = MergeTree ORDER BY at TTL at + toIntervalDay(1) SETTINGS x = 1',
          ],
          ['shop', 'live', 'MaterializedView', null, null, '', '', '', 'CREATE MATERIALIZED VIEW'],
        ],
      },
    ],
    [
      /system.columns/,
      {
        rows: [
          [],
          [],
          ['shop', 'hits', 'at', 'DateTime', '1', 1, '', ''],
          [
            'shop',
            'hits',
            'day',
            'LowCardinality(Nullable(String))',
            '2',
            0,
            'MATERIALIZED',
            'toDate(at)',
          ],
        ],
      },
    ],
    [/system.data_skipping/, { rows: [[], [], ['shop', 'hits', 'by`day', 'minmax', 'day', '4']] }],
  ])
})
beforeEach(async () => {
  expect(await connect()).toMatchObject({ serverVersion: 'ClickHouse 24.8.4.13' })
})
afterAll(async () => {
  await worker.stop()
  clickhouse.stop()
})

test('cells keep what a number cannot hold', async () => {
  const { rows, columns } = await worker.query('SELECT all types')
  expect(rows).toEqual([['18446744073709551615', 42, 7, '12.30', null, NaN, [1, 2]]])
  expect(columns[1]).toEqual({
    ...{ name: 'small', dataTypeID: 0, dataTypeName: 'LowCardinality(Nullable(Int64))' },
  })
})

test('results stop at the caps; statements without rows tell what they wrote', async () => {
  expect(await worker.query('SELECT 20000')).toMatchObject({ rowCount: 10_000, truncated: true })
  expect(await worker.query('FROM t SELECT 20000', { maxRows: 5 })).toMatchObject({ rowCount: 5 })
  const { result } = await worker.ask('aiQuery', { sql: 'SELECT 20000', maxRows: 15_000 })
  expect(result).toMatchObject({ rowCount: 15_000, truncated: true })
  expect(await worker.query('INSERT INTO t SELECT 1')).toMatchObject({
    ...{ columns: [], rowCount: 3, command: 'INSERT', txnState: 'none' },
  })
  expect(await worker.query('SELECT * FROM t FORMAT CSV SETTINGS max_threads = 1')).toMatchObject({
    ...{ columns: [{ name: 'result' }], rows: [['1,"a"'], ['2,"b"']] },
  })
})

test('a script runs statement by statement, until one fails', async () => {
  await expect(worker.query('INSERT 1; SELECT no_such; INSERT 2')).rejects.toMatchObject({
    reply: expect.not.objectContaining({ fatal: 'connection-lost' }) as object,
  })
  expect(clickhouse.asked.slice(-2).map(({ sql }) => sql)).toEqual(['INSERT 1', 'SELECT no_such'])
  const params = [`it's`, [1, 2]]
  await worker.query('SELECT $1, $2', { params })
  expect(clickhouse.asked.at(-1)!.sql).toBe(`SELECT 'it\\'s', [1, 2]`)
  await expect(worker.query('SELECT 1; SELECT $1', { params })).rejects.toThrow(
    'a single statement',
  )
})

test.each(['too slow', 'late timeout', 'late row', 'late mark'])(
  'a failure is reported, also behind the first rows: %s',
  async (sql) => {
    const reported = 'canceling statement due to statement timeout'
    await expect(worker.query(`SELECT ${sql}`)).rejects.toThrow(reported)
    await expect(worker.query(`OPTIMIZE ${sql}`)).rejects.toThrow(reported)
  },
)

test('every request carries its limits and what keeps it from writing', async () => {
  await connect({}, 1_500)
  await worker.query('SELECT 1')
  const settings = clickhouse.asked.at(-1)!.settings
  expect(settings).toMatchObject({ database: 'shop', max_execution_time: '2' })
  expect(settings).not.toHaveProperty('readonly')
  const filePath = join(tmpdir(), `${crypto.randomUUID()}.csv`)
  await worker.ask('sidebandQuery', { sql: 'SELECT 2', timeoutMs: 100 })
  await worker.ask('aiQuery', { sql: 'SELECT 3' })
  await worker.ask('explain', { sql: 'SELECT 4;', analyze: true })
  expect(
    await worker.ask('exportQuery', { sql: 'SELECT 20000', filePath, format: 'csv' }),
  ).toMatchObject({ rowCount: 20_000 })
  expect(readFileSync(filePath, 'utf8')).toMatch(/^\ufeff?n\r?\n0\r?\n1\r?\n/)
  rmSync(filePath)
  expect(
    clickhouse.asked
      .slice(-4)
      .map(({ settings }) => [settings.readonly, settings.max_execution_time]),
  ).toEqual([
    ['1', '1'],
    ['1', '2'],
    ['1', '2'],
    ['1', undefined],
  ])
  expect(clickhouse.lastAsked(/^EXPLAIN/)!.sql).toBe('EXPLAIN SELECT 4')

  await connect({ readOnly: true })
  await worker.query('INSERT INTO t SELECT 1')
  expect(clickhouse.asked.at(-1)!.settings).toMatchObject({ readonly: '1' })
})

test('a cancel ends the request and the statement on the server', async () => {
  const cancelled = 'canceling statement due to user request'
  const slow = worker.query('SELECT hangs')
  const slowRead = worker.ask('sidebandQuery', { sql: 'SELECT hangs aside' })
  for (const sql of [/hangs$/, /hangs aside/]) {
    await expect.poll(() => clickhouse.lastAsked(sql)).toBeDefined()
  }
  expect(await worker.ask('cancel', {})).toMatchObject({ delivered: true })
  await expect(slow).rejects.toThrow(cancelled)
  const { query_id } = clickhouse.lastAsked(/hangs$/)!.settings
  expect(clickhouse.asked.at(-1)).toMatchObject({
    sql: `KILL QUERY WHERE query_id = '${query_id}' ASYNC`,
  })
  expect(await worker.ask('cancel', {})).toMatchObject({ delivered: false })
  expect(await worker.ask('cancelAux', {})).toMatchObject({ delivered: true })
  await expect(slowRead).rejects.toThrow(cancelled)
})

test('what the engine does not have', async () => {
  const before = clickhouse.asked.length
  expect(await worker.ask('beginTxn', {})).toMatchObject({ state: 'none' })
  await expect(
    worker.ask('commitEditBatch', { connectionGen: 1, updates: [{ sql: 'UPDATE t' }] }),
  ).rejects.toThrow('ClickHouse rows cannot be edited in the grid')
  const filePath = join(tmpdir(), 'never-written')
  await expect(
    worker.ask('exportQuery', { sql: 'DROP TABLE t', filePath, format: 'csv' }),
  ).rejects.toThrow('Export needs a statement that returns rows.')
  expect(clickhouse.asked).toHaveLength(before)
})

test('the structure', async () => {
  const { info } = await worker.ask('introspect', {})
  expect(info).toMatchObject({
    schemas: [{ name: 'shop' }],
    tables: [
      {
        ...{ name: 'hits', kind: 'table', rowCountEstimate: 1_000 },
        details: [
          { label: 'Engine', value: 'MergeTree' },
          { label: 'Sorting key', value: 'at' },
          { label: 'Partition key', value: 'toYYYYMM(at)' },
          { label: 'TTL', value: 'at + toIntervalDay(1)' },
          { label: 'Size on disk', value: '150 KB' },
        ],
      },
      { kind: 'matview', rowCountEstimate: null, details: [{ label: 'Engine' }] },
    ],
    columns: [
      { name: 'at', isPrimaryKey: true, isNullable: false, hasDefault: false, defaultExpr: null },
      { name: 'day', isNullable: true, defaultExpr: 'toDate(at)', isGenerated: true },
    ],
    indexes: [{ definition: 'INDEX `by\\`day` day TYPE minmax GRANULARITY 4' }],
  })
  expect(clickhouse.lastAsked(/system.columns/)!.sql).toContain(`database IN ['shop']`)
})
