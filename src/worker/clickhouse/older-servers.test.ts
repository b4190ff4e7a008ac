// What the test server cannot be made to do, played back: versions that lack our settings and the mark in front
// of late errors, and a server that goes away.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startClickhouse } from '../../../tests/support/clickhouse-server'
import { startWorker, type TestWorker } from '../../../tests/support/worker'

const late = 'Code: 241. DB::Exception: Memory limit exceeded. (MEMORY_LIMIT_EXCEEDED)'
/**
 * Names, types, then rows, as the response format has them. The first number is the largest
 * UInt64, beyond what a JavaScript number holds exactly, so it has to arrive as text while 42
 * becomes a number.
 */
const numbers = [['n'], ['UInt64'], ['18446744073709551615'], ['42']]

let clickhouse: Awaited<ReturnType<typeof startClickhouse>>
let worker: TestWorker

beforeAll(async () => {
  worker = await startWorker()
  // Each pattern picks the answer to the statements that match it. In the settings, a 1 under
  // `readonly` marks one that the account may not change.
  clickhouse = await startClickhouse([
    [
      /system.settings/,
      {
        rows: [
          ['version()', 'name', 'value', 'readonly', 'max'],
          ['String', 'String', 'String', 'UInt8', 'Nullable(String)'],
          ['22.8.5.29 ', 'readonly', '0', 0, null],
          ['22.8.5.29 ', 'output_format_json_quote_64bit_integers', '1', 1, null],
          ['22.8.5.29 ', 'output_format_json_quote_denormals', '0', 0, null],
        ],
      },
    ],
    [/quoted/, { rows: numbers }],
    [/fails late/, { rows: numbers, text: late }],
    [/hangs/, { rows: numbers, neverEnds: true }],
    [/^EXPLAIN SELECT/, { rows: [['explain'], ['String'], ['ReadFromMergeTree (shop.t)']] }],
  ])
  const { serverVersion } = await worker.ask('connect', { config: clickhouse.config })
  expect(serverVersion).toBe('ClickHouse 22.8.5.29')
})
// The last test stops the server itself, so only the worker is left to end.
afterAll(() => worker.stop())

test('a server hears only of settings that it knows and lets us change', async () => {
  expect((await worker.query('SELECT quoted')).rows).toEqual([['18446744073709551615'], [42]])
  const { settings } = clickhouse.lastAsked(/quoted/)!
  // Quoting of 64-bit integers is locked in the played list, so only the setting for denormals may
  // be sent along.
  expect(
    Object.keys(settings).filter((name) => !/^(query_id|database|default_format)$/.test(name)),
  ).toEqual(['output_format_json_quote_denormals'])
  // Although `analyze` is asked for, a plain EXPLAIN goes out, without the semicolon and with
  // `readonly` at 2.
  await worker.ask('explain', { sql: 'SELECT 4;', analyze: true })
  expect(clickhouse.lastAsked(/^EXPLAIN/)).toMatchObject({
    sql: 'EXPLAIN SELECT 4',
    settings: { readonly: '2' },
  })
})

test('a late failure without a mark, and a server that goes away', async () => {
  await expect(worker.query('SELECT fails late')).rejects.toThrow('Memory limit exceeded')
  const lost = worker.query('SELECT hangs')
  // The server must have received the statement before it stops; otherwise the test could meet a
  // refused connection instead of one lost midway.
  await expect.poll(() => clickhouse.lastAsked(/hangs/)).toBeDefined()
  clickhouse.stop()
  await expect(lost).rejects.toMatchObject({ reply: { fatal: 'connection-lost' } })
})
