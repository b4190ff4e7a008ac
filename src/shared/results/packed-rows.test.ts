/*
 * Sends packed rows through the same steps that they take from the worker to the page, and expects
 * them back unchanged. The tests also hold the check of a reply to a cost that does not grow with
 * its rows, and name the path that a malformed result is refused with.
 */
import { deserialize, serialize } from 'node:v8'
import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { decode, encode } from '../protocol/encoding'
import { WorkerResponse } from '../protocol/worker-response'
import { openRows, unpackRows, withRowsAhead } from './open-rows'
import { packRows, sendRowsAhead, type QueryResultInTransit } from './packed-rows'
import type { QueryResult, Row } from './query-result'

// As they travel: between our processes, then through the socket to the page.
function sendToPage(result: QueryResultInTransit): QueryResult {
  const reply: unknown = deserialize(serialize({ kind: 'queryResult', id: '1', result }))
  const received = WorkerResponse.parse(reply)
  if (received.kind !== 'queryResult') throw new Error(`unexpected ${received.kind}`)
  const ahead: Row[][] = []
  // A result of fewer than two parts comes back whole and leaves `ahead` empty; withRowsAhead then
  // opens the part it still carries.
  const rest = sendRowsAhead(received.result, (part, bytes) => (ahead[part] = unpackRows(bytes)))
  return openRows(withRowsAhead(decode(encode(rest)), ahead) as QueryResultInTransit)
}

const envelope = {
  columns: [{ name: 'a', dataTypeID: 25, dataTypeName: 'text' }],
  durationMs: 1.5,
  txnState: 'none' as const,
}

test('every cell arrives as the worker sent it', () => {
  // JSON would turn -0 into 0 and NaN into null, and a text decoder drops a leading byte order
  // mark by default.
  const rows: Row[] = [
    [null, true, -0, 1.5, Number.NaN, '', 'é 😀', '\ufeffmark', '\\x00ff'],
    [{ nested: [1, { deep: null }], toJSON: 1 }, 'long '.repeat(20_000), '\u0000'],
    [],
  ]
  const sent = { ...envelope, rows: packRows(rows), rowCount: 3 }
  expect(sendToPage(sent)).toEqual({ ...envelope, rows, rowCount: 3 })
  expect(sendToPage({ ...sent, rows: packRows([]) }).rows).toEqual([])
  // The first part ends after 100 rows, so these need at least two and do travel ahead.
  const many = Array.from({ length: 1_000 }, (_, index) => [index, 'x'.repeat(index)])
  expect(sendToPage({ ...sent, rows: packRows(many) }).rows).toEqual(many)
})

test('a result of 200,000 rows is checked in under a millisecond', () => {
  const rows: Row[] = Array.from({ length: 200_000 }, (_, index) => [index, `row ${index}`])
  for (const sent of [rows, packRows(rows)]) {
    // A `rowCount` of 1 passes beside 200,000 rows, as the schema does not compare the two.
    const reply = { kind: 'queryResult', id: '1', result: { ...envelope, rows: sent, rowCount: 1 } }
    const spent = processorTime()
    for (let run = 0; run < 100; run++) WorkerResponse.parse(reply)
    expect(spent() / 100).toBeLessThan(1)
  }
})

// Each case overrides fields of a valid envelope, so that its one fault is the first issue
// reported.
test.each<[string, object]>([
  ['rowCount', { rows: [], rowCount: '1' }],
  ['rows', { rows: [7], rowCount: 1 }],
  ['rows', { rows: { packed: ['text'] }, rowCount: 1 }],
  ['columns.0.dataTypeID', { columns: [{ name: 'a' }], rows: [], rowCount: 0 }],
])('a result with a wrong %s is refused', (path, wrong) => {
  const result = { ...envelope, ...wrong }
  const { error } = WorkerResponse.safeParse({ kind: 'queryResult', id: '1', result })
  expect(error?.issues[0]?.path.join('.')).toBe(`result.${path}`)
})
