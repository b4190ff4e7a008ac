/*
 * Runs exports through a worker that is connected to a Postgres server, then checks the bytes on
 * the disk, the progress events and what is left in the folder. All tests share that one worker,
 * but each gets a fresh temporary folder and starts with an empty list of events. The last test
 * calls the writer directly, because it needs a fake clock and a named pipe in place of the
 * partial file.
 */
import { execFileSync } from 'node:child_process'
import {
  closeSync,
  constants,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { postgresConfig, startWorker, type TestWorker } from '../../tests/support/worker'
import { dialectFor } from '../shared/engines/sql-dialect'
import { writeExportRows } from './export-file'

let worker: TestWorker
let folder: string
let filePath: string

beforeAll(async () => {
  worker = await startWorker()
  await worker.ask('connect', { config: postgresConfig('postgres18', 'postgres') })
})
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ketrel-export-'))
  filePath = join(folder, 'rows.csv')
  // Events of an earlier test would otherwise count in progress().
  worker.events.length = 0
  // Vitest runs a function returned from beforeEach as the cleanup after that test.
  return () => rmSync(folder, { recursive: true })
})
afterAll(() => worker.stop())

const progress = () =>
  worker.events.flatMap((event) => (event.kind === 'exportProgress' ? [event.progress] : []))
const exportQuery = (sql: string, jobId?: string) =>
  worker.ask('exportQuery', { format: 'csv', filePath, sql, ...(jobId && { jobId }) })

test('writes rows that came along, and reports each batch', async () => {
  const column = { name: 'é', dataTypeID: 25, dataTypeName: 'text' }
  // Letters of two bytes make the byte count differ from the character count, so bytesWritten has
  // to be counted in bytes.
  const rows = Array.from({ length: 1_200 }, (_, n) => [`ä${n}`])
  const fields = { format: 'csv' as const, filePath, columns: [column], jobId: 'job' }
  const done = await worker.ask('exportRows', { ...fields, rows })
  const file = readFileSync(filePath)
  expect(done).toMatchObject({ filePath, rowCount: 1_200, bytesWritten: file.length })
  // Eleven characters: the byte order mark, é, CR, LF, then ä, 0, CR, LF, and ä, 1, CR.
  expect(file.toString().slice(0, 11)).toBe('\uFEFFé\r\nä0\r\nä1\r')
  // Batches hold 500 rows, so 1,200 rows give two full ones and a last one of 200; the counts are
  // running totals.
  expect(progress().map(({ rowCount }) => rowCount)).toEqual([500, 1_000, 1_200])
  await worker.ask('exportRows', { ...fields, rows: [] })
  expect(readFileSync(filePath, 'utf8')).toBe('\uFEFFé\r\n')
})

test('writes all rows of a query, also none, in the format asked for', async () => {
  const sql = 'SELECT n FROM generate_series(1, 12000) n'
  expect(await exportQuery(sql)).toMatchObject({ rowCount: 12_000 })
  // The header, 12,000 rows, and the empty string after the last line break make 12,002.
  expect(readFileSync(filePath, 'utf8').split('\n')).toHaveLength(12_002)
  // Without any row the columns must still arrive, or the header could not be written.
  await exportQuery('SELECT 1 AS n WHERE false')
  expect(readFileSync(filePath, 'utf8')).toBe('\uFEFFn\r\n')
  await worker.ask('exportQuery', {
    format: 'sql',
    filePath,
    sql: 'SELECT 1 AS n',
    targetTable: 't',
  })
  expect(readFileSync(filePath, 'utf8')).toBe('INSERT INTO t ("n") VALUES (1);\n')
})

// A query's batch may carry finished bytes, while exportRows formats the rows itself. Both ways
// must give the same file, whatever the options.
test('the lines that come from the wire are those of the rows, letter for letter', async () => {
  // The values cover what CSV has to quote or guard: delimiters, both quotes, line breaks,
  // beginnings that look like a formula, empty against NULL, and lengths on both sides of 500 as
  // well as one of 18,000 characters.
  const sql = `SELECT t, t::varchar AS "=a,b", length(t), t = '' AS b, nullif(t, '') AS n, length(t)::oid,
      ARRAY[t, NULL] AS list, t::bytea AS bytes, to_jsonb(t) AS text, jsonb_build_object(1.10, t) AS document,
      -length(t) / 3.0 AS fraction, length(t) * 1e20::float8 AS large, date '2024-02-29' AS day
    FROM unnest(ARRAY['', 'a', '"', 'b''c"d', ',', ';', E'\\t', E'a\\r\\nb', '=1+1', '-1.5e3', '- 1', '@é', '+',
      '\uFEFFé 😀', 'NULL', repeat('x', 500), repeat('x', 501), repeat('é"', 9000)]) t`
  const { columns, rows } = await worker.query(sql)
  const usual = { header: true, nullAs: 'empty', lineEnding: 'crlf' } as const
  for (const csv of [
    { ...usual, delimiter: ',', quote: '"' },
    { ...usual, delimiter: ';', quote: "'", nullAs: 'NULL', lineEnding: 'lf', formulaGuard: false },
    { ...usual, delimiter: '\t', quote: '"', header: false },
  ] as const) {
    await worker.ask('exportQuery', { format: 'csv', filePath, sql, csv })
    const fromWire = readFileSync(filePath, 'utf8')
    await worker.ask('exportRows', { format: 'csv', filePath, columns, rows, csv })
    expect(fromWire).toBe(readFileSync(filePath, 'utf8'))
    // Two files that are both nearly empty would be equal too, so the size shows that the long
    // values got through.
    expect(fromWire.length).toBeGreaterThan(100_000)
  }
})

test('a failure leaves the file that was there, and nothing else', async () => {
  writeFileSync(filePath, 'old')
  await expect(exportQuery('SELECT nope')).rejects.toThrow('column "nope" does not exist')
  // Divides by zero only at n = 5000, so the query fails after thousands of good rows instead of
  // at its start.
  const late = 'SELECT 1 / (5000 - n) FROM generate_series(1, 10000) n'
  await expect(exportQuery(late)).rejects.toThrow('division by zero')
  expect(readFileSync(filePath, 'utf8')).toBe('old')
  expect(readdirSync(folder)).toEqual(['rows.csv'])

  // Two faults of the disk at opposite ends of an export: a folder that is not empty cannot be
  // replaced by the final rename, and under a missing folder the partial file cannot even be
  // opened.
  const inTheWay = join(folder, 'folder')
  mkdirSync(join(inTheWay, 'full'), { recursive: true })
  for (const path of [inTheWay, join(folder, 'missing', 'rows.csv')]) {
    const fields = { format: 'csv' as const, filePath: path, sql: 'SELECT 1' }
    await expect(worker.ask('exportQuery', fields)).rejects.toThrow(
      'Could not write the export file: ',
    )
  }
  expect(readdirSync(folder).sort()).toEqual(['folder', 'rows.csv'])
})

test('a cancel stops its own export only', async () => {
  // Sleeps at least 1 ms per row, 100 seconds in all, so the export cannot end by itself before
  // the cancel.
  const sql = 'SELECT pg_sleep(0.001) FROM generate_series(1, 100000)'
  const running = exportQuery(sql, 'running')
  // The first progress event proves that the export is under way when the cancels are sent.
  await expect.poll(() => progress().length).toBeGreaterThan(0)
  expect(await worker.ask('exportCancel', { jobId: 'other' })).toMatchObject({ delivered: false })
  await worker.ask('exportCancel', { jobId: 'running' })
  await expect(running).rejects.toThrow('export cancelled')
  expect(readdirSync(folder)).toEqual([])

  // The sleeping statement was sent first, so this cancel is meant for an export that still waits
  // its turn. It must be remembered until then.
  const statement = worker.query('SELECT pg_sleep(0.3)')
  const queued = exportQuery(sql, 'queued')
  await worker.ask('exportCancel', { jobId: 'running' }) // it has ended already
  await worker.ask('exportCancel', { jobId: 'queued' })
  await statement
  await expect(queued).rejects.toThrow('export cancelled')
})

test('an export to a drive that went silent ends when the user cancels it', async () => {
  // Fakes only Date, which fixes the time in the partial file's name at 7. The timers stay real,
  // as the timeout below and the polling need them.
  vi.useFakeTimers({ toFake: ['Date'], now: 7 })
  onTestFinished(() => void vi.useRealTimers())
  // Must be spelled exactly as writeExportFile builds the name, or the writer would create an
  // ordinary file beside the pipe.
  const partial = `${filePath}.${process.pid}-7.partial`
  execFileSync('mkfifo', [partial]) // opening it waits for somebody who reads, as a silent drive does
  let isCancelled = false
  const dialect = dialectFor('postgres')
  const target = { filePath, format: 'csv', dialect, isCancelled: () => isCancelled } as const
  const column = { name: 'a', dataTypeID: 25, dataTypeName: 'text' }
  const writing = writeExportRows(target, [column], [['1']])
  setTimeout(() => (isCancelled = true), 100)
  await expect(writing).rejects.toThrow('export cancelled')
  // A reader lets the writer's pending open complete, after which the stream can close and the
  // delayed removal runs. O_NONBLOCK keeps this open from waiting for a writer in its turn.
  const reader = openSync(partial, constants.O_RDONLY | constants.O_NONBLOCK) // now it answers
  await expect.poll(() => readdirSync(folder)).toEqual([])
  closeSync(reader)
})
