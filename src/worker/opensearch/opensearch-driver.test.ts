/*
 * Runs the whole driver against a local HTTP server that gives prepared answers, and checks both
 * what the driver returns and what it sent. Each test opens its own cluster through open(), with
 * pairs of a pattern and an answer. The patterns are matched against method and path together,
 * such as "PUT /logs". Their order matters: a special answer stands before a general one, and
 * tests that change the cluster midway put the new answer in front with unshift. Requests are then
 * read back from cluster.asked, or by pattern with lastAsked.
 */
import { expect, test } from 'vitest'
import {
  catIndex,
  closed,
  startOpenSearch,
  type PreparedAnswer,
} from '../../../tests/support/opensearch-server'
import { OpenSearchDriver } from './opensearch-driver'

async function open(answers: PreparedAnswer[], { readOnly = false } = {}) {
  const cluster = await startOpenSearch(answers)
  const driver = new OpenSearchDriver()
  await driver.connect({ ...cluster.config, readOnly })
  // Takes the last request that matches, and throws if there was none. Parsing rounds long
  // numbers, so tests about digits compare the body's text instead.
  const sent = (pattern: RegExp) => JSON.parse(cluster.lastAsked(pattern)!.body) as unknown
  return { cluster, driver, sent }
}

const reply = (pattern: RegExp, json: unknown): PreparedAnswer => [pattern, { json }]

test('the overview counts nothing for a closed index', async () => {
  // The row with an empty name has to vanish from the overview, which is why only two indexes are
  // expected below.
  const rows = [catIndex('logs', { rep: '0' }), catIndex('old', closed), { index: '' }]
  const { driver } = await open([reply(/_cat\/indices/, rows)])
  const { indices, ...cluster } = await driver.overview()
  expect(cluster).toEqual({
    clusterName: 'test',
    distribution: 'opensearch',
    version: '2.4.1',
    health: 'yellow',
    nodes: 2,
    refusals: {},
  })
  const old = { health: 'green', uuid: 'uuid-of-old', primaries: 1, replicas: 1 }
  // The listing has no counts for a closed index. They become 0, neither null nor NaN.
  const counts = { docsCount: 0, docsDeleted: 0, storeBytes: 0 }
  expect(indices).toMatchObject([
    { index: 'logs', status: 'open', replicas: 0, docsCount: 1200, storeBytes: 86068 },
    { index: 'old', status: 'close', ...old, ...counts },
  ])
})

/**
 * The reason names the missing right, so a test can tell which of several refusals was passed on.
 */
const forbidden = (right: string) => {
  const reason = `no permissions for [${right}] and User [name=shop, backend_roles=[]]`
  const cause = { type: 'security_exception', reason }
  return { status: 403, json: { error: { root_cause: [cause], ...cause }, status: 403 } }
}

// Each case leaves open one more way of finding names. The first answers _resolve, where data
// streams count as indexes too. The second refuses it, so the names are the keys of the _alias
// answer. In the third all ways are refused, and the overview still succeeds with an empty list.
test.each<[string, string[], PreparedAnswer[]]>([
  [
    'resolved names',
    ['orders', 'audit'],
    [
      reply(/_resolve/, {
        indices: [{ name: 'orders' }],
        aliases: [],
        data_streams: [{ name: 'audit' }],
      }),
    ],
  ],
  ['aliases', ['orders'], [reply(/_alias$/, { orders: { aliases: {} } })]],
  ['nothing', [], []],
])('a login that may read some indexes sees what it may: %s', async (_, names, answers) => {
  // The answers of the case stand before the last pattern, which refuses whatever way they leave
  // out.
  const { driver } = await open([
    [/^GET \/$/, forbidden('cluster:monitor/main')],
    [/_cluster\/health/, forbidden('cluster:monitor/health')],
    [/_cat\/indices/, forbidden('indices:monitor/settings/get')],
    ...answers,
    [/_resolve|_alias|_mapping/, forbidden('indices:admin')],
  ])
  const { indices, ...cluster } = await driver.overview()
  // An entry read from a full listing has no isNameOnly and would not give its name here, so this
  // also proves that the names came from the fallback.
  expect(indices.map(({ index, isNameOnly }) => isNameOnly && index)).toEqual(names)
  expect(cluster).toMatchObject({
    health: 'unknown',
    version: 'unknown',
    refusals: {
      health: expect.stringContaining('[cluster:monitor/health]') as string,
      indices: expect.stringContaining('[indices:monitor/settings/get]') as string,
    },
  })
})

// None of these is an array of rows with a status below 300, which is what a listing has to be.
// Taken for an empty list, they would show a cluster without indexes.
test.each([
  ['a login page', { text: '<html>Sign in</html>', type: 'text/html' }],
  ['a redirect', { status: 302, json: { location: '/login' } }],
  ['another service', { json: { message: 'hello' } }],
])('%s is no empty cluster', async (_, answer) => {
  const { driver } = await open([[/_cat/, answer]])
  const foreign = 'The answer is not from OpenSearch'
  await expect(driver.overview()).rejects.toThrow(foreign)
  await expect(driver.aliases()).rejects.toThrow(foreign)
})

test('merges the mappings of several indexes, whatever their fields are called', async () => {
  const mappings = (properties: object) => ({ mappings: { properties } })
  const keyword = { type: 'keyword' }
  const text = { type: 'text', fields: { raw: keyword } }
  const a = mappings({ msg: text, user: { properties: { id: { type: 'long' } } } })
  // JavaScript lists a key like 1 before all others, so b gives '1' before msg. It still comes
  // after user in the result, because msg and user are known from a by then.
  const b = mappings({ msg: { type: 'keyword', fields: { raw: { type: 'text' } } }, 1: keyword })
  // Parsed from text on purpose: in an object literal, __proto__ would set the prototype and not
  // make a field.
  const c = JSON.parse('{"mappings":{"properties":{"__proto__":{"type":"ip"}}}}') as unknown
  const { cluster, driver } = await open([reply(/_mapping$/, { a, b, c, d: { mappings: {} } })])
  const { children, ...root } = await driver.mapping('a, l*')
  // The blank after the comma is dropped and the star stays a pattern, while the root below keeps
  // the name as it was typed.
  expect(cluster.asked.at(-1)!.path).toBe('/a,l*/_mapping')
  expect(root).toEqual({ name: 'a, l*', type: null })
  const leaf = (name: string, type: string) => ({ name, type, children: [] })
  // The sub-field raw is keyword in a and text in b. The first one is shown, and only the field's
  // own types count as conflicts.
  expect(children).toEqual([
    {
      ...leaf('msg', 'text'),
      multiFields: [{ name: 'raw', type: 'keyword' }],
      conflicts: ['text', 'keyword'],
    },
    { name: 'user', type: 'object', children: [leaf('id', 'long')] },
    leaf('1', 'keyword'),
    leaf('__proto__', 'ip'),
  ])
})

/**
 * The total is a parameter because its form differs between clusters, and it may be missing.
 */
const hits = (total: unknown, ...hits: unknown[]) => ({ took: 3, hits: { total, hits } })
const page = { index: 'logs', size: 50 }

// The numbers in this answer are beyond 2^53, where a JavaScript number can no longer hold every
// integer: 9007199254740993 would turn into 9007199254740992.
test('a search keeps what its body says, and every digit', async () => {
  const { cluster, driver, sent } = await open([
    [
      /_search$/,
      {
        text: `{"hits":{"total":{"value":10000,"relation":"gte"},"hits":[{"_index":"logs","_id":"1",
          "_score":null,"_routing":"r","_seq_no":7,"_primary_term":1,
          "_source":{"b":9007199254740993,"a":1},"sort":[1700719940000000001,"x"]}]}}`,
      },
    ],
  ])
  // Integers too long for a number come back as texts, in the source and in the sort values alike,
  // while short ones stay numbers. The fields are sorted by name, though the document has b before
  // a.
  expect(await driver.search({ ...page, body: ' ' })).toEqual({
    total: 10_000,
    totalRelation: 'gte',
    took: expect.any(Number) as number,
    hits: [
      {
        index: 'logs',
        id: '1',
        score: null,
        source: { b: '9007199254740993', a: 1 },
        sort: ['1700719940000000001', 'x'],
        routing: 'r',
        seqNo: 7,
        primaryTerm: 1,
      },
    ],
    aggregations: null,
    fields: ['a', 'b'],
  })
  // A blank body becomes a search for everything. These three settings are added where the body
  // does not set them.
  const own = { size: 50, track_total_hits: true, seq_no_primary_term: true }
  expect(sent(/_search/)).toEqual({ query: { match_all: {} }, ...own })

  // Fields that are named with a number would come first in a parsed copy.
  const sorted = '"sort":{"status":"asc","1":"desc"},"search_after":["x",9007199254740993]}'
  // The settings are put into the text right after its opening brace. The rest has to stay
  // character for character, since search_after holds a number that parsing would round.
  await driver.search({ ...page, body: ` { ${sorted} ` })
  expect(cluster.lastAsked(/_search/)!.body).toBe(
    `${JSON.stringify(own).replace(/}$/, ',')} ${sorted}`,
  )
  // This body sets all three keys itself, so nothing is added and it goes out unchanged.
  const whole = `{"size":0,"track_total_hits":false,"seq_no_primary_term":false,${sorted}`
  await driver.search({ ...page, body: whole })
  expect(cluster.lastAsked(/_search/)!.body).toBe(whole)

  const reason = 'Unknown key for a VALUE_BOOLEAN in [seq_no_primary_term].'
  const refusal = { status: 400, json: { error: { type: 'parsing_exception', reason } } }
  // For a body without seq_no the function returns undefined, and the request falls to the answer
  // prepared at the start. The search can therefore only succeed if it is sent a second time
  // without that setting.
  cluster.answers.unshift([
    /_search/,
    ({ body }) => (body.includes('seq_no') ? refusal : undefined), // as old clusters do
  ])
  expect(await driver.search({ ...page, body: '{}' })).toMatchObject({ total: 10_000 })
})

test.each([
  [{ value: 7, relation: 'eq' }, 7],
  [7, 7], // old clusters
  [undefined, 0], // with track_total_hits false
])('the total of %j', async (total, expected) => {
  const { driver } = await open([reply(/_search$/, hits(total))])
  const result = await driver.search({ ...page, body: '{}' })
  expect(result).toMatchObject({ total: expected, totalRelation: 'eq' })
})

// Both bodies are refused before anything is sent, as the last line checks. The second is valid
// JSON, but a list has no place for the settings.
test.each([
  ['{"size":', 'invalid query DSL JSON: '],
  ['[1]', 'the body must be an object'],
])('refuses the search body %s', async (body, refusal) => {
  const { cluster, driver } = await open([])
  await expect(driver.search({ ...page, body })).rejects.toThrow(refusal)
  expect(cluster.lastAsked(/_search/)).toBeUndefined()
})

/**
 * A path without the plugin is answered in different ways: 400 with this text, 405, or 404 with an
 * empty body. Each has to lead on to the other path.
 */
const noHandler = {
  status: 400,
  json: { error: 'no handler found for uri [/x] and method [POST]' },
}
const wrongMethod = { status: 405, json: { error: 'Incorrect HTTP method for uri [/_sql]' } }
const table = { schema: [{ name: 'n', type: 'long' }], datarows: [[1]], total: 1 }

test('finds the SQL plugin under either path', async () => {
  for (const missing of [noHandler, wrongMethod, { status: 404, text: '' }]) {
    // The blank in the second pattern is the one between method and path. It keeps the pattern
    // from matching /_plugins/_sql, which also ends in /_sql.
    const answers: PreparedAnswer[] = [[/_plugins\/_sql$/, missing], reply(/ \/_sql$/, table)]
    const { driver } = await open(answers)
    const result = await driver.sql({ query: 'SELECT 1' })
    expect(result).toMatchObject({ columns: table.schema, rows: [[1]], total: 1, cursor: null })
  }
  // Here the pattern fits both paths, so there is nothing left to try and the error has to say so.
  const { driver } = await open([[/_sql$/, noHandler]])
  await expect(driver.sql({ query: 'SELECT 1' })).rejects.toThrow('has no SQL plugin')
})

test('an unknown table is not taken for a missing plugin', async () => {
  // The status is 404 as with a missing plugin, but the body holds an error of the plugin itself.
  // A second try under the other path would hide the real reason, so the last line checks that
  // none was made.
  const error = { reason: 'Error occurred', details: 'no such index [x]', type: 'IndexNotFound' }
  const { cluster, driver } = await open([[/_sql$/, { status: 404, json: { error } }]])
  await expect(driver.sql({ query: 'SELECT * FROM x' })).rejects.toThrow(
    'IndexNotFound: Error occurred: no such index [x]',
  )
  expect(cluster.lastAsked(/ \/_sql$/)).toBeUndefined()
})

test('keeps the cursors of sixteen results, and closes the rest', async () => {
  let pages = 0
  // The counter gives each page a new cursor, c1, c2 and so on, so the order of closing can be
  // read from the names.
  const { cluster, driver, sent } = await open([
    [/_sql\/close$/, { json: { succeeded: true } }],
    [/_sql$/, () => ({ json: { ...table, cursor: `c${++pages}` } })],
  ])
  await driver.sql({ query: 'SELECT 1', fetchSize: 1 })
  expect(sent(/_sql$/)).toEqual({ query: 'SELECT 1', fetch_size: 1 })
  // With a cursor the request holds nothing else: the query and the fetch size are left out.
  await driver.sql({ query: '', cursor: 'c1', fetchSize: 1 })
  expect(sent(/_sql$/)).toEqual({ cursor: 'c1' }) // the server has moved past c1
  // These sixteen queries bring c3 to c18. Together with c2 that makes seventeen open cursors, one
  // too many, so c2 is closed first. Disconnecting closes the other sixteen, which gives the
  // seventeen requests counted below. c1 is not among them, as its page has been fetched.
  for (let more = 0; more < 16; more++) await driver.sql({ query: 'SELECT 1', fetchSize: 1 })
  await driver.disconnect()
  const closed = cluster.asked.filter(({ path }) => path.endsWith('/close'))
  const cursors = closed.map(({ body }) => (JSON.parse(body) as { cursor: string }).cursor)
  expect(cursors[0]).toBe('c2')
  expect(cursors).toHaveLength(17)
})

test('sends a raw request as it was written, and shows every answer', async () => {
  const { cluster, driver } = await open([
    [/_cat/, { text: 'green open logs\n', type: 'text/plain; charset=UTF-8' }],
    [/HEAD \/none/, { status: 404 }],
    [/_bulk/, { json: { errors: false } }],
    [/decimals/, { text: '{"price":0.12345678901234567891,"id":1}' }],
    [/floats/, { text: '{"f":0.14285714285714285,"e":8.358757E-5,"s":"1234567890123456.789"}' }],
    [/proxy/, { status: 502, text: '<html>Bad gateway</html>', type: 'text/html' }],
  ])
  const request = (method: string, path: string, body?: string) =>
    driver.request({ method, path, body })
  // The path is given without its leading slash and the method in small letters. Both are
  // accepted.
  expect(await request('get', '_cat/indices?v&s=a%20b')).toMatchObject({
    body: 'green open logs\n',
  })
  expect(cluster.asked.at(-1)).toMatchObject({ path: '/_cat/indices', query: { v: '', s: 'a b' } })
  // An answer to HEAD has no body, so the result says false for a 404. The status is shown and not
  // thrown as an error.
  expect(await request('HEAD', '/none')).toMatchObject({ status: 404, body: false })
  await request('POST', '/_bulk', '{"delete":{"_id":"1"}}')
  // A bulk request is lines of JSON, not one document. It needs its own content type and a newline
  // at the end, which is added here.
  expect(cluster.asked.at(-1)).toMatchObject({
    body: '{"delete":{"_id":"1"}}\n',
    headers: { 'content-type': 'application/x-ndjson' },
  })
  await expect(request('PUT', '/idx', '{')).rejects.toThrow('invalid JSON body: ')
  // The body is checked as JSON but sent as the text that was written, with its blanks and all
  // digits.
  const precise = await request('PUT', '/decimals', '{ "id": 9007199254740993 }')
  expect(cluster.asked.at(-1)!.body).toBe('{ "id": 9007199254740993 }')
  // The price has more digits than a number can hold, so the answer's text comes along unparsed.
  expect(precise.rawBody).toBe('{"price":0.12345678901234567891,"id":1}')
  // These decimals look long, but they survive: 8.358757E-5 is written again as 0.00008358757,
  // which is the same value. The digits in "s" are inside a string and do not count.
  expect(await request('GET', '/floats')).not.toHaveProperty('rawBody')
  // A failure of the server is also an answer to show, so the call resolves with the status 502
  // and the page's text.
  expect(await request('GET', '/proxy')).toMatchObject({
    status: 502,
    body: expect.stringContaining('Bad gateway') as string,
  })
})

test('a read-only connection only reads', async () => {
  const { cluster, driver } = await open([reply(/_sql$/, table)], { readOnly: true })
  // Connecting sends requests of its own, so only those after this point are compared.
  const before = cluster.asked.length
  const writes = [
    driver.sql({ query: 'DELETE FROM logs' }),
    driver.request({ method: 'POST', path: '/logs/_delete_by_query' }),
    driver.createIndex('logs'),
    driver.deleteIndex('logs'),
  ]
  for (const write of writes) await expect(write).rejects.toThrow('writes are blocked')
  expect(cluster.asked).toHaveLength(before)
  // A statement that reads still goes through, so SQL as such is not blocked.
  await driver.sql({ query: 'SHOW TABLES LIKE %' })
})

test('creates and deletes an index', async () => {
  const { driver, sent } = await open([
    reply(/PUT \/logs/, { acknowledged: true, shards_acknowledged: true, index: 'logs' }),
    [
      /DELETE \/logs/,
      { status: 403, json: { error: { type: 'security_exception', reason: 'no' } } },
    ],
  ])
  const settings = { settings: { number_of_shards: 2 } }
  // Only these two keys are passed on. The shards_acknowledged of the answer is dropped.
  expect(await driver.createIndex('logs', JSON.stringify(settings))).toEqual({
    acknowledged: true,
    index: 'logs',
  })
  expect(sent(/PUT/)).toEqual(settings)
  // An error's message is made of its type and its reason.
  await expect(driver.deleteIndex('logs')).rejects.toThrow('security_exception: no')
})

test('lists aliases', async () => {
  // The listing writes everything as text: '-' stands for no filter and 'true' for a write index.
  const rows = [
    { alias: 'cur', index: 'logs', filter: '-', is_write_index: 'true' },
    { alias: 'errs', index: 'logs', filter: '*', is_write_index: '-' },
  ]
  const { driver } = await open([reply(/_cat\/aliases/, rows)])
  expect(await driver.aliases()).toEqual([
    { alias: 'cur', index: 'logs', filter: null, isWriteIndex: true },
    { alias: 'errs', index: 'logs', filter: '*', isWriteIndex: false },
  ])
})

test('lists lifecycle policies of either plugin; a refusal is not an empty list', async () => {
  const managed = { policy_id: 'hot', last_updated_time: 5 }
  const lifecycle = { policy: { phases: {} }, modified_date_string: '2024-01-01T00:00:00Z' }
  const { cluster, driver } = await open([])
  // Neither plugin's path is prepared here. Both count as missing, which is an empty list and no
  // error.
  expect(await driver.ilm()).toEqual([])
  cluster.answers.unshift(reply(/_ilm/, { weekly: lifecycle }))
  // This policy has no modified_date, so the time is parsed from modified_date_string.
  expect(await driver.ilm()).toEqual([
    { name: 'weekly', policy: lifecycle.policy, lastUpdated: Date.UTC(2024, 0, 1) },
  ])
  // The answer for _ilm is still there, but _ism is asked first and now has policies. The entry
  // has no _id, so the name comes from policy_id.
  cluster.answers.unshift(reply(/_ism/, { policies: [{ policy: managed }] }))
  expect(await driver.ilm()).toEqual([{ name: 'hot', policy: managed, lastUpdated: 5 }])
  const error = { type: 'security_exception', reason: 'no permissions' }
  // A 403 does not mean that the plugin is missing. It must reach the caller and not lead on to
  // _ilm.
  cluster.answers.unshift([/_ism/, { status: 403, json: { error } }])
  await expect(driver.ilm()).rejects.toThrow('no permissions')
})

test('field statistics: each field on its own', async () => {
  const properties = {
    title: { type: 'text', fields: { raw: { type: 'keyword' } } },
    note: { type: 'text' },
    at: { type: 'geo_point' },
    ok: { type: 'boolean' },
    day: { type: 'date' },
    items: { type: 'nested', properties: { lot: { properties: { sku: { type: 'keyword' } } } } },
  }
  // The names end in 0 in each answer, since every field is asked in a search of its own.
  const counted = (value: number, ...buckets: object[]) => ({
    aggregations: { card_0: { value }, top_0: { buckets } },
  })
  const cause = { type: 'illegal_argument_exception', reason: 'no such field' }
  // Seven fields are asked, but only four answers are prepared, for title, ok, gone and day in
  // this order. The mapping alone settles the others: note has no keyword sub-field, at is a
  // geo_point, and items.lot.sku lies inside a nested object.
  const { driver, cluster } = await open([
    reply(/_mapping$/, { logs: { mappings: { properties } } }),
    reply(/_msearch$/, {
      responses: [
        counted(41.6, { key: 'a', doc_count: 3 }),
        counted(2, { key: 1, key_as_string: 'true', doc_count: 9 }),
        { error: { root_cause: [cause], type: 'x', reason: 'all shards failed' }, status: 400 },
        counted(1, { key: 1700000000000, key_as_string: '2023-11-14', doc_count: 1 }),
      ],
    }),
  ])
  const fields = ['title', 'note', 'at', 'ok', 'gone', 'day', 'items.lot.sku']
  const stats = await driver.fieldStats({ index: 'logs', fields, queryString: 'level:error' })
  // One failed search leaves the others intact. Its error is the root cause, not the vaguer 'all
  // shards failed'. The count 41.6 is rounded to 42, the boolean shows its text 'true' instead of
  // the key 1, and the date keeps its key in milliseconds.
  expect(stats).toMatchObject([
    { cardinality: 42, topValues: [{ value: 'a', count: 3 }], aggField: 'title.raw' },
    { error: 'text field without a keyword sub-field' },
    { error: "geo_point fields can't be aggregated", topValues: [] },
    { topValues: [{ value: 'true', count: 9 }], aggField: null, error: null },
    { field: 'gone', type: null, error: 'no such field' },
    { isTime: true, topValues: [{ value: '1700000000000' }] },
    { cardinality: null, error: 'fields of nested objects are not counted here' },
  ])
  const lines = cluster
    .lastAsked(/_msearch/)!
    .body.trimEnd()
    .split('\n')
  expect(lines).toHaveLength(8)
  expect(JSON.parse(lines[1]!)).toMatchObject({ query: { query_string: { query: 'level:error' } } })

  const asked = cluster.asked.length
  await driver.fieldStats({ index: 'logs', fields: ['at'] })
  // With no field left to count, no search is sent at all.
  expect(cluster.asked).toHaveLength(asked + 1) // the mapping alone
  const wrong = driver.fieldStats({ index: 'logs', fields, query: '[1]' })
  await expect(wrong).rejects.toThrow('query must be a JSON object')
})
