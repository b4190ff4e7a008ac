// Whoever looks after a cluster sees what it is doing, and changes indexes, snapshots and documents only
// after being asked.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectToOpenSearch } from './support/connect-to-opensearch'
import { catIndex, closed, startOpenSearch } from './support/opensearch-server'

let app: RunningApplication
let cluster: Awaited<ReturnType<typeof startOpenSearch>>

const task = {
  action: 'indices:data/write/reindex',
  description: 'reindex from [logs] to [copy]',
  running_time_in_nanos: 2_500_000_000,
  cancellable: true,
}

beforeAll(async () => {
  const hit = { _index: 'logs', _id: 'x', _score: 1, _source: { n: 1 } }
  const total = { value: 1, relation: 'eq' }
  cluster = await startOpenSearch([
    [
      /_cat\/indices/,
      {
        json: [
          catIndex('.tasks'),
          ...Array.from({ length: 5_000 }, (_, n) =>
            catIndex(`app-${100_000 + n}`, { 'docs.count': '5' }),
          ),
          catIndex('logs'),
          catIndex('users', closed),
        ],
      },
    ],
    [/_cat\/nodes/, { text: '<html>Sign in</html>', type: 'text/html' }],
    [/GET \/_tasks$/, { json: { nodes: { n1: { name: 'node-1', tasks: { 'n1:357': task } } } } }],
    [/GET \/_snapshot$/, { json: { backups: { type: 'fs', settings: {} } } }],
    [/_cat\/snapshots/, { json: [{ id: 'nightly', status: 'SUCCESS' }] }],
    [/POST \/_snapshot/, { json: { accepted: true } }],
    [
      /GET \/logs\/_mapping/,
      {
        text: `{"logs":{"mappings":{"properties":{"__proto__":{"type":"keyword"},"1":{"properties":{"a":{"type":"long"}}}}}}}`,
      },
    ],
    [/GET \/users\/_mapping/, { json: { users: { mappings: {} } } }],
    [
      /POST \/logs\/_(refresh|close)/,
      { json: { _shards: { total: 4, successful: 2, failed: 0 } } },
    ],
    [/POST \/_reindex/, { json: { task: 'n1:358' } }],
    [/POST \/logs\/_search/, { json: { took: 1, hits: { total, hits: [hit] } } }],
    [/PUT \/fresh$/, { json: { acknowledged: true, index: 'fresh' } }],
    [/DELETE \/logs$/, { json: { acknowledged: true } }],
  ])
  app = await startApplication()
  await connectToOpenSearch(app.page, cluster.config)
})
afterAll(() => app.quit())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const dialog = () => app.page.getByRole('dialog')
const section = (name: string) => app.page.getByRole('tab', { name, exact: true }).click()
const press = async (...keys: string[]) => {
  for (const key of keys) await app.page.keyboard.press(key)
}
const focused = () => app.page.evaluate(() => document.activeElement?.ariaLabel)
const footer = (text: string | RegExp) => app.page.getByRole('status').getByText(text).waitFor()

test('the home of a cluster of 5,000 indexes leads to any of them with the keyboard', async () => {
  const { page } = app
  const table = page.getByRole('grid', { name: 'Indices' })
  await table.getByText('logs', { exact: true }).waitFor()
  await expect
    .poll(() => table.getByRole('row').nth(1).innerText())
    .toMatch(/logs\s+green\s+open\s+1,200/)
  expect(await table.getByRole('row').count()).toBeLessThan(100)
  await expect.poll(focused).toBe('Indices')
  await press('End', 'Enter') // the closed one has no documents
  await page.getByText('No fields declared (dynamic mapping)').waitFor()
  await expect.poll(focused).toBe('Mapping of users')
  await page.getByRole('tab', { name: 'Overview' }).click()
})

test('what comes from a proxy is no empty list; a task and a restore wait for an answer', async () => {
  const { page } = app
  await section('Nodes')
  await page.getByText('The answer is not from OpenSearch').waitFor()

  await section('Tasks')
  await page.getByRole('gridcell', { name: '2.5 s' }).click()
  await expect
    .poll(() => button('Cancel task').getAttribute('title'))
    .toContain('Turn on edit mode')
  await expect.poll(() => button('Cancel task').isDisabled()).toBe(true)
  await app.page.getByRole('button', { name: 'Click to allow edits.' }).click()
  cluster.answers.unshift([
    /POST \/_tasks/,
    { status: 403, json: { error: { type: 'security_exception', reason: 'no permissions' } } },
  ])
  await button('Cancel task').click()
  await press('Shift+Tab', 'Tab', 'Enter') // an Enter at once would be taken for one too many
  await page.getByText('The task was not cancelled: no permissions').waitFor()
  expect(cluster.lastAsked(/_cancel/)?.path).toBe('/_tasks/n1%3A357/_cancel')

  await section('Snapshots')
  await page.getByRole('gridcell', { name: 'nightly' }).click()
  await button('Restore…').click()
  await page.keyboard.type('Nightly')
  await press('Enter')
  await expect.poll(() => dialog().getByRole('button', { name: 'Restore' }).isDisabled()).toBe(true)
  await dialog().getByRole('textbox').fill('nightly')
  await press('Enter')
  await footer('Restoring nightly…')
  const { path, body } = cluster.lastAsked(/_restore/)!
  expect(path).toBe('/_snapshot/backups/nightly/_restore')
  expect(JSON.parse(body)).toMatchObject({ include_aliases: false, rename_pattern: '(.+)' })
})

test('two aliases, typed one after the other, stay two', async () => {
  const { page } = app
  const added: string[] = []
  cluster.answers.unshift([
    /POST \/_aliases/,
    ({ body }) => {
      const { actions } = JSON.parse(body) as { actions: [{ add: { alias: string } }] }
      added.push(actions[0].add.alias)
      return { json: { acknowledged: true } }
    },
  ])
  await page.getByRole('treeitem', { name: 'logs', exact: true }).click()
  await section('Aliases')
  await page.getByLabel('New alias name').fill('bert')
  await Promise.all([press('Enter'), page.keyboard.insertText('carl')]) // faster than the answer
  await press('Enter')
  await expect.poll(() => added).toEqual(['bert', 'carl'])
  await section('Mapping')
})

test('an index: its fields, and what is done to it as a whole', async () => {
  const { page } = app
  await page.getByRole('treeitem', { name: 'logs', exact: true }).click()
  await footer('3 fields · 1 object')
  await page.getByRole('gridcell', { name: '__proto__' }).waitFor()

  await button('Index operations').click()
  await page.getByRole('menuitem', { name: 'Refresh' }).click()
  await footer('Refresh: done')

  await button('Index operations').click()
  await page.getByRole('menuitem', { name: 'Close index…' }).click()
  await press('Escape')
  expect(cluster.lastAsked(/_close/)).toBeUndefined()

  await button('Index operations').click()
  await page.getByLabel('Reindex destination').fill('copy')
  await press('Enter')
  await page.getByLabel('Type copy to confirm').fill('copy')
  await press('Enter')
  await footer(/Reindex started — task n1:358/)
  expect(JSON.parse(cluster.lastAsked(/_reindex/)!.body)).toEqual({
    source: { index: 'logs' },
    dest: { index: 'copy' },
  })
})

test('a document keeps its digits and its place through an edit, and two editors do not collide', async () => {
  const { page } = app
  const source = '{"big":9007199254740993,"f":0.12345678901234567891}'
  const found = `{"_id":"x","_seq_no":7,"_primary_term":2,"_routing":"r 1","found":true,"_source":${source}}`
  cluster.answers.unshift(
    [
      /GET \/logs\/_doc\/x/,
      ({ query }) =>
        query.routing === 'r 1' ? { text: found } : { status: 404, json: { found: false } },
    ],
    [
      /POST \/logs\/_search/,
      { json: { hits: { total: 1, hits: [{ _index: 'logs', _id: 'x', _routing: 'r 1' }] } } },
    ],
    [
      /PUT \/logs\/_doc/,
      { status: 409, json: { error: { reason: 'version conflict, current document has 8' } } },
    ],
  )
  await button('Search').click()
  await button('Run').click()
  await page.getByRole('gridcell', { name: 'x', exact: true }).click()
  await button('Document actions').click()
  await page.getByRole('menuitem', { name: 'Edit document…' }).click()
  await dialog().getByText('logs / x · seq_no 7 · primary_term 2').waitFor()
  await dialog().locator('.monaco-editor').first().waitFor()
  await press('ArrowRight', 'Enter') // a line more changes the text, but not the document
  await press('Control+f')
  await dialog().locator('.find-widget.visible').waitFor()
  await press('Escape') // which only closes the search
  await dialog().locator('.find-widget:not(.visible)').waitFor({ state: 'attached' })
  await press('Escape')
  await button('Keep editing').click()
  await dialog().getByRole('button', { name: 'Save' }).click()
  await dialog().getByText('Conflict — the document changed since it was loaded').waitFor()
  const { query, body } = cluster.lastAsked(/PUT \/logs\/_doc/)!
  expect(query).toEqual({
    refresh: 'true',
    if_seq_no: '7',
    if_primary_term: '2',
    routing: 'r 1',
    pipeline: '_none', // which could give an old log entry today's date
  })
  expect(body.replace(/\s/g, '')).toBe(source)
  await press('Escape')
  await button('Discard').click()
  await dialog().waitFor({ state: 'detached' })
})

test('a new document is stored once, even when the answer to the first try gets lost', async () => {
  const { page } = app
  const tries: string[] = []
  cluster.answers.unshift([
    /^PUT \/logs\/_create/,
    ({ path }) => {
      tries.push(path)
      if (tries.length === 1) return { status: 504, text: '<html>Gateway time-out</html>' }
      return { status: 409, json: { error: { reason: 'version conflict' } } }
    },
  ])
  await button('Document actions').click()
  await page.getByRole('menuitem', { name: 'New document…' }).click()
  await page.getByLabel('Document id').fill('typed')
  await press('Escape')
  await button('Keep editing').click()
  await page.getByLabel('Document id').fill('')
  await button('Create').click()
  await dialog().getByText('HTTP 504').waitFor()
  cluster.answers.unshift([/^GET \/logs\/_doc/, { json: { found: true, _source: {} } }])
  await button('Create').click()
  await dialog().waitFor({ state: 'detached' })
  expect(tries).toEqual([tries[0], tries[0]])
  cluster.answers.shift()
})

test('a document of which the index keeps only a part is not saved', async () => {
  const { page } = app
  const _source = { excludes: ['secret'] }
  cluster.answers.unshift([/GET \/logs\/_mapping/, { json: { logs: { mappings: { _source } } } }])
  await page.getByRole('gridcell', { name: 'x', exact: true }).click()
  await button('Document actions').click()
  await page.getByRole('menuitem', { name: 'Edit document…' }).click()
  await dialog().getByText('that would remove secret').waitFor()
  await expect.poll(() => button('Save').isDisabled()).toBe(true)
  await press('Escape')
  await dialog().waitFor({ state: 'detached' })
  cluster.answers.shift()
})

test('a new index from the form and from JSON; an index goes only by its full name', async () => {
  const { page } = app
  await button('New index').first().click()
  await page.getByLabel('Index name').fill('Fresh')
  await button('Add field').click()
  await page.keyboard.type('title')
  await page.getByText('must be lowercase').waitFor()
  await expect.poll(() => button('Create index').isDisabled()).toBe(true)
  await page.getByLabel('Index name').fill('fresh')
  await page.getByLabel('Shards').fill('3')
  await dialog().getByRole('tab', { name: 'JSON' }).click()
  await button('Create index').click()
  await dialog().waitFor({ state: 'detached' })
  expect(JSON.parse(cluster.lastAsked(/PUT \/fresh/)!.body)).toEqual({
    settings: { number_of_shards: 3, number_of_replicas: 1 },
    mappings: { properties: { title: { type: 'keyword' } } },
  })

  await page.getByRole('treeitem', { name: 'logs', exact: true }).click()
  await button('Delete index logs').last().click()
  await page.keyboard.type('log')
  await press('Enter')
  expect(cluster.lastAsked(/DELETE \/logs$/)).toBeUndefined()
  await press('s', 'Enter')
  await dialog().waitFor({ state: 'detached' })
  expect(cluster.lastAsked(/DELETE \/logs$/)).toBeDefined()
})
