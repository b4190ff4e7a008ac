/*
 * Two tables of requests: those the user must be asked about, and those that pass as ordinary
 * work. The first also holds odd spellings of paths and a body that cannot be parsed, since
 * whatever is not recognised has to be asked about.
 */
import { expect, test } from 'vitest'
import { mayDestroy } from './may-destroy'

/**
 * Bulk bodies hold one JSON value on each line.
 */
const lines = (...values: object[]) => values.map((value) => `${JSON.stringify(value)}\n`).join('')
const aliases = (...actions: object[]) => JSON.stringify({ actions })

// The third value is the body. In the first bulk case, the first delete is the document of the
// index action; only the second is an action.
test.each<[string, string, string?]>([
  ['delete', '/logs'],
  ['post', 'logs/_close?wait_for_active_shards=0'],
  ['POST', '_reindex'],
  ['POST', '/logs/_delete_by_query'],
  ['POST', '/logs/%5fclose'],
  ['POST', '/logs//_close'],
  ['POST', '/_snapshot/nightly/monday/_restore'],
  ['POST', '/_cluster/reroute'],
  ['POST', '/_plugins/_sql', '{"query":"DELETE FROM logs"}'],
  ['GET', '/_plugins/_sql?sql=DELETE FROM logs'],
  [
    'POST',
    '/_aliases',
    aliases({ add: { index: 'b', alias: 'a' } }, { remove_index: { index: 'a' } }),
  ],
  ['POST', '/_bulk', lines({ index: { _id: 1 } }, { delete: {} }, { delete: { _id: 2 } })],
  ['POST', '/logs/_bulk', lines({ update: { _id: 1 } }, { script: "ctx.op = 'delete'" })],
  ['POST', '/logs/_update/1', '{"script":"ctx.op = \'delete\'"}'],
  ['POST', '/logs/_bulk', 'no JSON'],
])('%s %s %s is asked about', (method, path, body) => {
  expect(mayDestroy(method, path, body)).toBe(true)
})

// A script key inside doc is plain data, as only one at the top level runs.
test.each<[string, string, string?]>([
  ['PUT', 'logs-2026?pretty', '{"settings":{}}'],
  ['POST', '/logs/_doc?next=/_close', '{}'],
  ['PUT', '/logs/_doc/a%2Fb', '{}'],
  ['POST', '/logs/_update/1', '{"doc":{"script":1}}'],
  ['POST', '/logs/_refresh'],
  ['POST', '/logs/_forcemerge?max_num_segments=1'],
  ['POST', '/logs/_clone/logs-copy'],
  ['POST', '/logs/_rollover'],
  ['PUT', '/logs/_settings', '{}'],
  ['POST', '/_aliases', aliases({ add: { index: 'b', alias: 'a' } })],
  ['POST', '/_bulk', lines({ index: {} }, { delete: {} }, { update: { _id: 1 } }, { doc: {} })],
])('%s %s %s is ordinary work', (method, path, body) => {
  expect(mayDestroy(method, path, body)).toBe(false)
})
