// The payloads of the Redis and OpenSearch screens: what is sent to the worker, and what is refused first.

import { expect, test } from 'vitest'
import { parseOsRequestArgs, parseOsSearchArgs, parseOsSqlArgs } from './opensearch-args'
import {
  assertRedisCommandAllowed,
  parseRedisBulkDeleteArgs,
  parseRedisGetKeyArgs,
  parseRedisPatternDeleteArgs,
  parseRedisScanArgs,
  parseRedisSetTtlArgs,
  parseRedisWriteArgs,
} from './redis-args'

// Each row holds a parser, a payload and the fields expected from it. Numbers above a cap are cut
// instead of refused (a count of 50_000 becomes 10_000) and fractions are dropped (12.9 seconds
// become 12), while an unknown mode or a requestId of 129 characters comes out as undefined. A
// pattern delete stays a dry run when the flag is missing, and also when it is 0.
test.each<[(raw: unknown) => unknown, unknown, object]>([
  [parseRedisScanArgs, undefined, { cursor: '0', count: 500 }],
  [parseRedisScanArgs, { count: 50_000, budgetMs: 60_000 }, { count: 10_000, budgetMs: 30_000 }],
  [parseRedisGetKeyArgs, 'user:1', { key: 'user:1' }],
  [
    parseRedisGetKeyArgs,
    { key: '', opts: { count: 9_999.5 } },
    { key: '', opts: { count: 5_000 } },
  ],
  [
    parseRedisSetTtlArgs,
    { key: 'a', seconds: 12.9, mode: 'never' },
    { seconds: 12, mode: undefined },
  ],
  [parseRedisPatternDeleteArgs, { match: 'a*' }, { dryRun: true, limit: 100_000 }],
  [parseRedisPatternDeleteArgs, { match: 'a*', dryRun: 0 }, { dryRun: true }],
  [parseRedisBulkDeleteArgs, [1, 'b'], { keys: ['1', 'b'] }],
  [parseRedisWriteArgs, { kind: 'setRem', key: 'a' }, { op: { kind: 'setRem', key: 'a' } }],
  [parseOsSearchArgs, { index: 'logs', body: '', size: 20_000 }, { size: 10_000 }],
  [(raw) => parseOsSqlArgs(raw, true), { cursor: 'next' }, { query: '', cursor: 'next' }],
  [
    (raw) => parseOsRequestArgs(raw, true),
    { method: 'get', path: ' _cat ', timeoutMs: 7_200_000, requestId: 'x'.repeat(129) },
    { method: 'GET', path: '_cat', timeoutMs: 3_600_000, requestId: undefined },
  ],
])('%o takes %o', (parse, raw, fields) => {
  // Compares just the fields that the row names, so a parser may return more than these.
  expect(parse(raw)).toMatchObject(fields)
})

// The text only has to occur in the error's message. The flag at the end of a call says whether
// the connection is read-only: TRACE and a foreign URL are refused even where writing is allowed.
// A blank query is refused here, while the table above accepts a missing one that comes with a
// cursor.
test.each<[string, () => unknown]>([
  ['pattern required', () => parseRedisPatternDeleteArgs({ dryRun: false })],
  ['op required', () => parseRedisWriteArgs({ op: 'FLUSHALL' })],
  [
    'read-only connection: SET (a write command) is not allowed',
    () => assertRedisCommandAllowed(['SET', 'k', 'v'], true),
  ],
  ['query required', () => parseOsSqlArgs(' ', false)],
  ['this connection is read-only', () => parseOsSqlArgs('DELETE FROM logs', true)],
  ['this connection is read-only', () => parseOsRequestArgs({ method: 'PUT', path: 'a' }, true)],
  ['unsupported method: TRACE', () => parseOsRequestArgs({ method: 'TRACE', path: 'a' }, false)],
  [
    'path must be relative to the cluster',
    () => parseOsRequestArgs({ method: 'GET', path: 'http://other/' }, false),
  ],
])('%s', (refusal, parse) => expect(parse).toThrow(refusal))
