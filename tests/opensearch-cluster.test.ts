// Whoever connects to a cluster of thousands of indexes finds the one that is wanted, and what can be done
// with it.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectToOpenSearch } from './support/connect-to-opensearch'
import { catIndex, closed, startOpenSearch } from './support/opensearch-server'

let app: RunningApplication
let cluster: Awaited<ReturnType<typeof startOpenSearch>>

const indices = [
  catIndex('.kibana_1'),
  ...Array.from({ length: 5_000 }, (_, n) => catIndex(`app-${n % 20}-${100_000 + n}`)),
  catIndex('orders', { health: 'red', 'docs.count': '15200300' }),
  catIndex('users', closed),
]

beforeAll(async () => {
  cluster = await startOpenSearch([[/_cat\/indices/, { json: indices }]])
  app = await startApplication()
})
afterAll(() => app.quit())

const rows = () => app.page.getByRole('treeitem')
const row = (name: string) => app.page.getByRole('treeitem', { name, exact: true })

test('connects, and shows the cluster and its indexes', async () => {
  const { page } = app
  cluster.answers.unshift([/_cat\/indices/, { status: 503, text: 'starting' }])
  await connectToOpenSearch(page, cluster.config)
  await page.getByText('The server answered with HTTP status 503').first().waitFor()
  cluster.answers.shift()
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByText('2 nodes · 5,003 indices').waitFor()
  await expect.poll(() => row('orders').textContent()).toBe('orders15M')
  await expect.poll(() => row('users').textContent()).toBe('usersclosed')
  expect(await rows().count()).toBeLessThan(100)
})

test('with the keyboard alone: search, open an index, search in it', async () => {
  const { page } = app
  const { keyboard } = page
  await page.getByRole('searchbox', { name: 'Filter indices' }).fill('APP-7-')
  await expect.poll(() => rows().first().getAttribute('aria-label')).toBe('app-7-* (250 indices)')
  await keyboard.press('ArrowDown')
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  const first = 'app-7-100007'
  await expect.poll(() => row(first).getAttribute('aria-selected')).toBe('true')
  await keyboard.press('Tab')
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe(
    `Open search on ${first}`,
  )
})

test('writing waits for edit mode; system indexes and groups are a choice', async () => {
  const { page } = app
  await page.getByRole('searchbox', { name: 'Filter indices' }).fill('')
  const newIndex = page.getByRole('button', { name: 'New index' }).first()
  await expect.poll(() => newIndex.isDisabled()).toBe(true)
  await expect.poll(() => newIndex.getAttribute('title')).toContain('Turn on edit mode')

  await page.getByRole('button', { name: 'Index options' }).click()
  await page.getByRole('menuitemradio', { name: 'Show system indices' }).click()
  await row('.kibana_1').waitFor()
  await page.getByRole('menuitemradio', { name: 'Group rolling indices' }).click()
  await row('app-0-100000').waitFor()
})

test('an audience does not see where the cluster is', async () => {
  const { page } = app
  cluster.answers.unshift([/_cat\/nodes/, { json: [{ name: 'node-1', ip: '127.0.0.1' }] }])
  await page.keyboard.press('Escape')
  await page.getByRole('tab', { name: 'Overview' }).first().click()
  await page.getByRole('tab', { name: 'Nodes' }).click()
  await page.getByRole('gridcell', { name: '127.0.0.1' }).waitFor()
  await page.keyboard.press('Control+Shift+M')
  await page.getByRole('button', { name: 'OpenSearch on •••', exact: true }).click()
  await page.getByRole('menu', { name: 'Connections' }).waitFor()
  const seen = await page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('header, main, [role="menu"]')].map(
      ({ innerText, innerHTML }) => innerText + innerHTML,
    ),
  )
  expect(seen.join()).not.toContain('127.0.0.1')
})

test('a login that may search one index only gets there by its name', async () => {
  const { page } = app
  const reason = 'no permissions for [cluster:monitor] and User [name=shop]'
  const json = { error: { type: 'security_exception', reason }, status: 403 }
  cluster.answers.unshift(
    [
      /POST \/orders\/_search/,
      {
        json: {
          hits: { total: 1, hits: [{ _index: 'orders', _id: '7', _source: { a: 'found it' } }] },
        },
      },
    ],
    [/_cat|_cluster|_resolve|_alias|_mapping/, { status: 403, json }],
  )
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+Shift+M') // the audience has left
  await page.getByRole('button', { name: 'Refresh', exact: true }).first().click()
  await page.getByText('This login may not list the indices').waitFor()
  await page.getByRole('searchbox', { name: 'Filter indices' }).fill('orders')
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Query string' }).press('Enter')
  await page.getByText('found it').first().waitFor()
})
