/*
 * Fixes which OpenSearch requests and SQL statements count as reads. Requests are written as one
 * line of method, path and optional body, which partsOf splits for isOsReadRequest; statements go
 * straight to isReadOnlyOsSql. The last test bounds the time a huge statement may take.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { isOsReadRequest, isReadOnlyOsSql } from './read-policy'

/**
 * A body that reads, so that beside a deleting sql parameter only the parameter can make the
 * request a write.
 */
const select = '{"query":"SELECT 1"}'

test.each([
  'post /_search',
  'POST /logs-*/_search/',
  'POST /a,b/_search?size=1',
  'POST /_all/_search',
  'POST /.kibana/_search',
  'POST /_search/scroll',
  'POST /a/_search/template',
  'POST /_render/template',
  'POST /a/_validate/query',
  'POST /a/_explain/1',
  'POST /a/_termvectors',
  'POST /a/_termvectors/1',
  'POST /a/_search/point_in_time?keep_alive=1m',
  'POST /a/_rank_eval',
  'POST /_ingest/pipeline/x/_simulate',
  'POST /_index_template/_simulate_index/a',
  'POST /_plugins/_ppl',
  'POST /_cluster/allocation/explain',
  `POST /_plugins/_sql ${select}`,
  'POST /_plugins/_sql {"cursor":""}',
  'GET /_plugins/_sql',
  `GET /_sql?format=csv ${select}`,
  'GET /_opendistro/_sql?sql=SELECT%201+FROM%20t',
  'GET /_cat/indices?v',
  'HEAD /a',
  'DELETE /_search/scroll',
  'DELETE /_plugins/_sql/close',
  'POST /_plugins/_sql/close',
])('%s reads', (request) => {
  expect(isOsReadRequest(...partsOf(request))).toBe(true)
})

// Several of these would change nothing, yet they must count as writes: an odd spelling of a path,
// a missing statement or a repeated sql parameter is not accepted as a read.
test.each([
  'POST /_internal/_search',
  'POST /a/b/_search',
  'POST /_SEARCH',
  'POST /a%2Fb/_search',
  'POST /a/\u00a0_search',
  'POST /a//_search',
  'POST //a/_search',
  'POST /a\t/_search',
  'POST /\u00a0_sql {"query":"SELECT 1"}',
  'GET //_sql?sql=DELETE%20FROM%20t',
  'DELETE /_search/\u00a0scroll',
  'POST /a/_search/scroll',
  'POST /a/_render/template',
  'POST /a/_plugins/_ppl',
  'POST /a/_explain',
  'POST /a/_doc/1/_explain',
  'POST /a/_delete_by_query',
  'POST /_index_template/x',
  'POST /_ingest/pipeline/x',
  'POST /_plugins/_sql',
  'POST /_plugins/_sql {"query":"DELETE FROM t"}',
  'POST /_plugins/_sql {"query":"WITH x AS (SELECT 1) SELECT 1"}',
  'POST /_plugins/_sql {"cursor":"x","query":null}',
  'POST /_plugins/_sql [1]',
  `POST /_sql?sql=DELETE%20FROM%20t ${select}`,
  'GET /_plugins/_sql {"query":"DELETE FROM t"}',
  'GET /_plugins/_sql  ',
  'GET /_opendistro/_sql?sql=DELETE%20FROM%20t',
  'GET /_opendistro/_sql?sql=SELECT%201&sql=DELETE%20FROM%20t',
  'GET /_sql?source=%7B%7D&source_content_type=application/json',
  'GET /_opendistro/%5Fsql?sql=DELETE%20FROM%20t',
  'GET /a/../_sql?sql=DELETE%20FROM%20t',
  'DELETE /_search/scroll/abc',
  'DELETE /a',
  'PUT /a/_search',
  'PATCH /_search',
])('%s writes', (request) => {
  expect(isOsReadRequest(...partsOf(request))).toBe(false)
})

// A semicolon may end the statement or stand in single quotes, where \' and '' do not close the
// text. In double quotes or a line comment it makes the answer false.
test.each([
  ['select * from t;', true],
  ['SELECT 1;;', true],
  ["SELECT 'a;b', 'it\\'s; ''x;y''' FROM t", true],
  ["/* it's */ (SELECT 'a;b')", true],
  ['-- note\nSHOW TABLES', true],
  ['desc t', true],
  ['', false],
  ['WITH x AS (SELECT 1) SELECT 1', false],
  ['SELECT 1; SELECT 2', false],
  ['SELECT "a;b"', false],
  ['SELECT 1 -- a;b', false],
  ["SELECT 1 -- '\n; DELETE FROM t -- '", false],
  ["SELECT 'never closed; DELETE FROM t", false],
  ['/* open SELECT 1', false],
])('%j reads: %s', (sql, reads) => {
  expect(isReadOnlyOsSql(sql)).toBe(reads)
})

// Unclosed quotes, comment openers and semicolons by the half million would expose a scan that
// starts over at each one. Only the time is checked, not the answer.
test.each(["'" + "\\'".repeat(500_000), '/*'.repeat(500_000), '; '.repeat(500_000)])(
  'a long statement is judged at once',
  (text) => {
    const spent = processorTime()
    isReadOnlyOsSql(text)
    isReadOnlyOsSql(`SELECT ${text}`)
    expect(spent()).toBeLessThan(1_000)
  },
)

function partsOf(request: string): [method: string, path: string, body?: string] {
  // The path ends at an ordinary space only, so a tab or no-break space stays in it for the policy
  // to judge. Two spaces after the path give a body of one space, whereas none leaves the body
  // undefined.
  const [, method = '', path = '', body] = /^(\S+) ([^ ]+)(?: (.*))?$/.exec(request)!
  return [method, path, body]
}
