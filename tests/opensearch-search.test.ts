// Whoever searches a cluster finds documents, pages through them and removes some; nothing is lost that was
// not asked for, and a cluster that answers nonsense is not taken for an empty one.

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectToOpenSearch } from './support/connect-to-opensearch'
import { catIndex, startOpenSearch, type AskedOfOpenSearch } from './support/opensearch-server'
import { paste } from './support/paste'

/**
 * Searches, pages, sorts, edits and deletes in one window against a scripted cluster, and checks
 * both the screen and the requests that the cluster recorded. Four usual replies stay for the
 * whole run; a test puts its own in front of them, where they win, and beforeEach takes them away
 * again. The window is not reset: the query typed first gets a filter in the second test, and edit
 * mode, once turned on for deleting, stays on for the tests after it. Where a moment matters, the
 * line is slowed down so that the next key or click falls into a request under way.
 */
let app: RunningApplication
let cluster: Awaited<ReturnType<typeof startOpenSearch>>

/**
 * Must equal the number of replies given to startOpenSearch in beforeAll, or beforeEach would drop
 * a usual one or keep one of a test.
 */
const USUAL_ANSWERS = 4
/**
 * A string, because the number is beyond 2^53 and would lose digits; it goes into JSON text
 * without quotes.
 */
const LONG_ID = '12345678901234567890'
const properties = {
  level: { type: 'keyword' },
  msg: { type: 'text', fields: { raw: { type: 'keyword' } } },
  at: { type: 'date' },
  big: { type: 'unsigned_long' },
}

/** 120 documents, in pages. */
function search({ body }: AskedOfOpenSearch) {
  // The third page asks for 50 from 100 and gets min(50, 120 - 100) = 20 documents, doc-100 to
  // doc-119. The total is 120 whatever the query says.
  const { size, from = 0, aggs } = JSON.parse(body)
  const hits = Array.from({ length: Math.min(size, 120 - from) }, (_, n) => {
    const id = from + n
    // Written as text, since an object literal would take __proto__ for its prototype and lose it
    // on the way to JSON.
    const source = `{"level":"info","msg":"message ${id}","big":${LONG_ID},"__proto__":{"1":true}}`
    return `{"_index":"logs","_id":"doc-${id}","_score":1.0,"_source":${source},"sort":[1,${id}]}`
  })
  const found = `"hits":{"total":{"value":120,"relation":"eq"},"hits":[${hits.join()}]}`
  const counted = aggs
    ? ',"aggregations":{"levels":{"buckets":[{"key":"info","doc_count":120}]}}'
    : ''
  return { text: `{"took":3,"_shards":{"total":2,"failed":0},${found}${counted}}` }
}

/**
 * A multi-search body has two lines for each search, a header and a query, so four lines get two
 * responses; the reply must have as many as were asked for.
 */
function count({ body }: AskedOfOpenSearch) {
  const buckets = [{ key: 'warn', doc_count: 20 }]
  const responses = Array.from({ length: body.trim().split('\n').length / 2 }, () => ({
    aggregations: { card_0: { value: 1 }, top_0: { buckets } },
  }))
  return { json: { responses } }
}

beforeAll(async () => {
  cluster = await startOpenSearch([
    [/_cat\/indices/, { json: [catIndex('logs'), catIndex('users')] }],
    [/^GET \/logs\/_mapping$/, { json: { logs: { mappings: { properties } } } }],
    [/^POST \/logs\/_search$/, search],
    [/^POST \/_msearch$/, count],
  ])
  app = await startApplication()
  await connectToOpenSearch(app.page, cluster.config)
})
afterAll(() => app.quit())

// Removes the answers that the test before has added.
beforeEach(() => {
  // Replies are added at the front, so cutting length minus four from there leaves the usual ones:
  // with six in the list, two go.
  cluster.answers.splice(0, cluster.answers.length - USUAL_ANSWERS)
  cluster.line.delayMs = 0
})

const hits = () => app.page.getByRole('grid', { name: 'Search hits' })
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
/**
 * Parsing rounds LONG_ID, so a body with that number in it is compared as text instead.
 */
const sent = (pattern: RegExp) => JSON.parse(cluster.lastAsked(pattern)!.body)

async function act(item: string) {
  await button('Document actions').click()
  await app.page.getByRole('menuitem', { name: item }).click()
}

test('with the keyboard: from the index to its documents, page by page, and to one in full', async () => {
  const { page } = app
  const { keyboard } = page
  await page.getByRole('searchbox', { name: 'Filter indices' }).fill('logs')
  await keyboard.press('ArrowDown')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.getByLabel('Query string').and(page.locator(':focus')).waitFor()
  await keyboard.type('level:info')
  await keyboard.press('Enter')
  await page.getByText('1–50 of 120 hits').waitFor()
  expect(sent(/_search/).query).toEqual({ query_string: { query: 'level:info' } })

  await button('Next page').press('Enter')
  await page.getByText('51–100 of 120 hits').waitFor()
  // Enter works again only if the button has kept the focus while the page was loaded.
  await keyboard.press('Enter')
  await page.getByText('101–120 of 120 hits').waitFor()
  await expect.poll(() => button('Next page').isDisabled()).toBe(true)

  await hits().press('ArrowDown')
  const details = page.getByRole('complementary', { name: 'Right sidebar' })
  await details.getByText('doc-100').waitFor()
  await expect.poll(() => details.textContent()).toContain(LONG_ID)
  await expect.poll(() => details.textContent()).toContain('__proto__.1')
})

test('sorts by a column, and a frequent value becomes a filter', async () => {
  const { page } = app
  await hits().getByRole('button', { name: 'msg' }).click()
  await hits().getByRole('button', { name: 'msg, sorted ascending' }).waitFor()
  // A text field is not sortable by itself, so the window sorts by its keyword subfield, msg.raw.
  await expect.poll(() => sent(/_search/).sort[0]).toEqual({ 'msg.raw': { order: 'asc' } })

  const level = page.getByRole('treeitem', { name: 'level', exact: true })
  await level.getByRole('button', { name: 'Expand' }).click()
  await page.getByRole('treeitem', { name: 'warn, 20' }).click()
  // The filter is joined to the query that the test before had typed, and the search runs again
  // without a click on Run.
  await expect
    .poll(() => page.getByLabel('Query string').inputValue())
    .toBe('level:info AND level:"warn"')
  await expect.poll(() => sent(/_search/).query.query_string.query).toContain('"warn"')
})

test('a search that was cut short or refused says so, and one of a proxy is no result', async () => {
  const { page } = app
  cluster.answers.unshift([
    /^POST \/logs\/_search$/,
    (asked) => ({
      text: search(asked).text.replace(
        '"failed":0',
        '"failed":1,"failures":[{"reason":{"reason":"No mapping found for [at]"}}]',
      ),
    }),
  ])
  await button('Run').click()
  await page.getByText('1 of 2 shards failed: No mapping found for [at]').waitFor()
  // Counts grids, not documents: the hits of the shards that did answer stay on screen.
  await expect.poll(() => hits().count()).toBe(1)

  cluster.answers.unshift([/_search$/, { text: '<html>Log in</html>', type: 'text/html' }])
  await button('Run').click()
  await page.getByRole('alert').getByText('The answer is not from OpenSearch').waitFor()

  cluster.answers.unshift([/_search$/, { json: { took: 1, hits: { hits: [] } }, stalls: true }])
  // The second click must not stop the search that the first has started, or there would be
  // nothing left to cancel.
  await button('Run').dblclick()
  await button('Cancel').click()
  await page.getByRole('alert').getByText('Request cancelled').waitFor()
})

test('deletes what the search found, and nothing that it had left out', async () => {
  const { page } = app
  await app.page.getByRole('button', { name: 'Click to allow edits.' }).click()
  await page.getByRole('tab', { name: 'DSL' }).click()
  // Until the editor is there, a plain text field takes its place. It takes keys, but not the pasted text
  // of a test.
  const editor = page.locator('.monaco-editor').getByLabel('Query DSL')
  const query = `{"term":{"big":${LONG_ID}}}`
  // The body is compared without its first brace, which leaves room for other fields ahead of the
  // pasted ones; the rest must arrive character for character.
  const searchFor = async (body: string) => {
    await editor.press('Control+a')
    await paste(page, body)
    await page.keyboard.press('Control+Enter')
    await expect.poll(() => cluster.lastAsked(/_search$/)!.body).toContain(body.slice(1))
    await page.getByText('1–50 of 120 hits').waitFor()
  }
  // A post_filter narrows the hits but not the query, so deleting by the query alone would remove
  // documents that the search did not show.
  await searchFor(`{"query":${query},"post_filter":{"term":{"level":"info"}}}`)
  await act('Delete matching documents…')
  await page.getByText('Delete failed: "post_filter" may hide').waitFor()
  await searchFor(`{"query":${query},"sort":["at"]}`)

  // Each count request takes the next number: 5 for the first dialog, 5,000 when that is
  // confirmed, which differs and asks again, and 5,000 at the second confirmation, which agrees
  // and lets the deletion go.
  const counts = [5, 5_000, 5_000]
  cluster.answers.unshift(
    [/^POST \/logs\/_count$/, () => ({ json: { count: counts.shift() } })],
    [/^POST \/logs\/_delete_by_query$/, { json: { deleted: 4_999, version_conflicts: 1 } }],
  )
  await act('Delete matching documents…')
  const dialog = page.getByRole('dialog')
  await dialog.getByText('5 documents in logs match the current query').waitFor()
  await dialog.getByText('The search found 120.').waitFor()
  await expect
    .poll(() => dialog.getByRole('button', { name: 'Delete documents' }).isDisabled())
    .toBe(true)
  await page.keyboard.type('logs')
  await page.keyboard.press('Enter')
  // Meanwhile the query matches more documents, so the dialog asks again.
  await dialog.getByText('5,000 documents in logs match the current query').waitFor()
  expect(cluster.lastAsked(/_delete_by_query/)).toBeUndefined()
  await page.keyboard.type('logs')
  await page.keyboard.press('Enter')
  await page.getByText('Deleted 4,999 documents, but not 1 that changed meanwhile').waitFor()
  // The sort is left behind, as the deletion takes just the query, and the long number has kept
  // its digits.
  expect(cluster.lastAsked(/_delete_by_query/)!.body).toBe(`{"query":${query}}`)
})

test('whoever types on while the documents are counted keeps what they type, and is asked nothing', async () => {
  const { page } = app
  // The 14 characters take about 700 ms at 50 ms each, longer than the count is held back, so its
  // answer arrives in the middle of typing.
  cluster.line.delayMs = 300
  cluster.answers.unshift([/_count$/, { json: { count: 120 } }])
  await page.getByRole('tab', { name: 'Query' }).click()
  await act('Delete matching documents…')
  const field = page.getByLabel('Query string')
  await field.click()
  await page.keyboard.type(' OR level:warn', { delay: 50 })
  await page.getByText('Delete failed: you went on working').waitFor()
  expect(await field.inputValue()).toMatch(/ OR level:warn$/)
  await field.press('Control+z')
})

test('deletes the documents of the minutes that were searched, not of those since', async () => {
  const { page } = app
  await page.getByRole('tab', { name: 'Query' }).click()
  await button('Time range on at: all time').click()
  await page.getByRole('menu').getByText('Last 15 minutes').click()
  await expect.poll(() => JSON.stringify(sent(/_search/))).toContain('"gte":"now-15m"')
  await page.getByText('1–50 of 120 hits').waitFor()
  const searchedAt = Date.now()
  cluster.answers.unshift(
    [/_count$/, { json: { count: 120 } }],
    [/_delete_by_query$/, { json: { deleted: 120 } }],
  )
  // Lets the clock move on, so that a range worked out at the time of deletion would end after
  // searchedAt and fail below.
  await new Promise((resolve) => setTimeout(resolve, 1_500))
  await act('Delete matching documents…')
  await page.getByRole('dialog').getByText('120 documents in logs match').waitFor()
  await page.keyboard.type('logs')
  await page.keyboard.press('Enter')
  await page.getByText('Deleted 120 documents').waitFor()
  const { query } = sent(/_delete_by_query/)
  const { range } = query.bool.filter.at(-1)
  // Date math counts back from a fixed end: with an lte of 10:00 the range starts at 09:45,
  // however late the deletion comes.
  expect(range.at.gte).toBe(`${range.at.lte}||-15m`)
  expect(Date.parse(range.at.lte)).toBeLessThanOrEqual(searchedAt)
  const shown = cluster.asked.filter(({ path }) => path === '/logs/_search').map(({ body }) => body)
  expect(shown.map((body) => JSON.parse(body).query)).toContainEqual(query)
  await button('Time range on at: Last 15 minutes').click()
  await page.getByRole('menu').getByText('All time').click()
})

test('of two documents with one id, the chosen one is opened and deleted, as it was seen', async () => {
  const { page } = app
  // Documents with different routing values can share an id. The two differ in _seq_no as well, 0
  // for the first and 1 for the second.
  const found = ['a b', 'c'].map((_routing, n) => ({
    _index: 'logs',
    _id: 'twin',
    _score: 1,
    _routing,
    _seq_no: n,
    _primary_term: 1,
    _source: { msg: `routed by ${_routing}` },
  }))
  // Read at each DELETE, so the first is answered with a conflict and the one after the switch
  // with success.
  let isChanged = true
  cluster.answers.unshift(
    [/^POST \/logs\/_search$/, { json: { hits: { total: 2, hits: found } } }],
    [
      /^GET \/logs\/_doc\/twin$/,
      ({ query }) => ({ json: found.find(({ _routing }) => _routing === query.routing) }),
    ],
    [/^DELETE/, () => ({ status: isChanged ? 409 : 200, json: { _id: 'twin' } })],
  )
  await button('Run').click()
  await page.getByText('routed by c').click()
  await act('Edit document…')
  await page.getByRole('dialog').getByText('"routed by c"', { exact: true }).waitFor()
  await page.keyboard.press('Escape')

  const remove = async () => {
    await act('Delete document')
    await page.getByRole('dialog').getByRole('button', { name: 'Delete document' }).click()
  }
  await remove()
  await page.getByText('Delete failed: The document has changed since it was read.').waitFor()
  isChanged = false
  await remove()
  await page.getByText('Deleted twin').waitFor()
  // The routing picks the twin, and the sequence number and primary term make the cluster refuse
  // if the document has changed since. Query parameters are text, hence '1' for the number 1.
  expect(cluster.lastAsked(/^DELETE \/logs\/_doc\/twin$/)!.query).toEqual({
    refresh: 'true',
    routing: 'c',
    if_seq_no: '1',
    if_primary_term: '1',
  })
})

test('in presentation mode copies are masked, and a document is revealed before it is edited', async () => {
  const { page } = app
  const _source = { email: 'ada@x.org', tries: 1 }
  const hit = { _index: 'logs', _id: '1', _score: 1, _source }
  cluster.answers.unshift(
    [/^POST \/logs\/_search$/, { json: { hits: { total: 1, hits: [hit] } } }],
    [/^GET \/logs\/_doc\/1$/, { json: { ...hit, found: true, _seq_no: 3, _primary_term: 1 } }],
    [/^PUT/, { json: { result: 'updated' } }],
  )
  await button('Run').click()
  await page.getByText('1–1 of 1 hit').waitFor()
  await page.keyboard.press('Control+Shift+M')
  // Started before the copy is made and awaited after it: the promise settles with the first text
  // written to the clipboard.
  const copied = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        navigator.clipboard.writeText = async (text) => resolve(text)
      }),
  )
  await act('Copy page as JSON')
  expect(JSON.parse(await copied)[0]._source).toEqual({ ..._source, email: 'a•••@x.org' })

  await hits().press('Home')
  await hits().press('Enter')
  const dialog = page.getByRole('dialog')
  await dialog.getByText('"a•••@x.org"', { exact: true }).waitFor()
  await dialog.getByRole('button', { name: 'Reveal' }).click()
  await dialog.getByText('"ada@x.org"', { exact: true }).waitFor()
  await dialog.locator('.monaco-editor.focused').waitFor()
  await page.keyboard.press('Control+a')
  await paste(page, '{"email":"bob@x.org"}')
  // Two undos for one paste: the second must stop at the revealed text and not bring back the
  // masked one, which would then be saved.
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+Home')
  // A space in front of the JSON changes the text but not the document, so the PUT must carry the
  // original address.
  await page.keyboard.type(' ')
  await page.keyboard.press('Control+Enter')
  await dialog.waitFor({ state: 'detached' })
  expect(JSON.parse(cluster.lastAsked(/^PUT/)!.body)).toEqual(_source)

  // The cluster may quote a value in its error, so the bracketed part has to be masked there too.
  const reason = 'failed to parse date field [ada@x.org] with format [epoch_millis]'
  cluster.answers.unshift([/_search$/, { status: 400, json: { error: { reason } } }])
  await button('Run').click()
  await page.getByText('date field [***] with format').waitFor()
  await page.keyboard.press('Control+Shift+M')
})

test('a correction takes the place of the search under way, and its hits are its own', async () => {
  const { page } = app
  cluster.line.delayMs = 300
  await page.getByRole('tab', { name: 'Query', exact: true }).click()
  const field = page.getByLabel('Query string')
  const none = '{"took":1,"hits":{"total":{"value":0,"relation":"eq"},"hits":[]}}'
  // Returning undefined passes the request on to the usual reply, so just the misspelt query finds
  // nothing.
  cluster.answers.unshift([
    /^POST \/logs\/_search$/,
    (asked) => (asked.body.includes('lvel') ? { text: none } : undefined),
  ])
  await field.fill('lvel:info')
  await field.press('Enter')
  await field.fill('level:info')
  await field.press('Enter')
  await page.getByText('1–50 of 120 hits').waitFor()
  await expect.poll(() => sent(/_search/).query.query_string.query).toBe('level:info')

  await field.fill('lvel:info')
  await field.press('Enter')
  // Typed but not run, so the result below belongs to an older text. Typing that text again,
  // without Enter, makes the notice go.
  await field.fill('level:inf') // not finished
  await page.getByText('No hits').waitFor()
  await page.getByText('Below: an earlier search').waitFor()
  await field.fill('lvel:info')
  await page.getByText('Below: an earlier search').waitFor({ state: 'detached' })
})

test('of two documents deleted in a hurry, each is the one that was clicked', async () => {
  const { page } = app
  cluster.line.delayMs = 300
  const gone = new Set<string>()
  cluster.answers.unshift(
    [
      /^DELETE \/logs\/_doc\//,
      ({ path }) => {
        gone.add(path.split('/').at(-1)!)
        return { json: { result: 'deleted' } }
      },
    ],
    [
      /^POST \/logs\/_search$/,
      (asked) => {
        const answer = JSON.parse(search(asked).text)
        answer.hits.hits = answer.hits.hits.filter(({ _id }: { _id: string }) => !gone.has(_id))
        return { json: answer }
      },
    ],
  )
  await page.getByRole('tab', { name: 'Query', exact: true }).click()
  await page.getByLabel('Query string').fill('level:info')
  await page.getByLabel('Query string').press('Enter')
  const hit = (id: string) => hits().getByRole('gridcell', { name: id, exact: true })
  const remove = async () => {
    await act('Delete document')
    await page.getByRole('dialog').getByRole('button', { name: 'Delete document' }).click()
  }
  await hit('doc-2').click()
  await remove()
  // Once doc-2 is gone, doc-5 moves from row 5 to row 4, counted from 0; a selection kept by
  // position would then point at doc-6.
  await hit('doc-5').click() // while the first one is on its way
  await page.getByText('Deleted doc-2').waitFor()
  await remove()
  await page.getByText('Deleted doc-5').waitFor()
  expect([...gone]).toEqual(['doc-2', 'doc-5'])
})
