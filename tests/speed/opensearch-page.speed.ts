// A thousand documents a page: each page stands soon after the cluster has answered.
import { expect, test } from 'vitest'
import { startApplication } from '../support/application'
import { connectToOpenSearch } from '../support/connect-to-opensearch'
import { holdTo, sample, timeUntilShown } from '../support/measure'
import { startOpenSearch } from '../support/opensearch-server'

const SIZE = 1_000
const GOAL_MS = 200

/**
 * Builds the body of one search answer. Ids and sort values go on from page to page: from 2,000
 * gives doc-2000 to doc-2999. The repeated message and the nested user make each hit about as
 * bulky as a real log line.
 */
const pageOfHits = (from: number) => {
  const hits = Array.from({ length: SIZE }, (_, n) => ({
    _index: 'logs',
    _id: `doc-${from + n}`,
    _score: 1,
    sort: [1, from + n],
    _source: {
      '@timestamp': 1_700_000_000_000 + n,
      level: 'info',
      took: n / 7,
      message: `GET /orders/${n} answered after a while. `.repeat(15),
      user: { id: n, name: `user ${n}`, address: { city: 'Bergen', postcode: `${5_000 + n}` } },
    },
  }))
  return JSON.stringify({ took: 1, hits: { total: { value: 9_000, relation: 'eq' }, hits } })
}

test('a page of 1,000 hits', async () => {
  const app = await startApplication()
  const { page } = app
  // All nine answers are turned into text beforehand, so that building them does not count as time
  // of the application.
  const pages = Array.from({ length: 9 }, (_, n) => pageOfHits(n * SIZE))
  const cluster = await startOpenSearch([
    [
      /^POST \/logs\/_search/,
      ({ body }) => ({ text: pages[(JSON.parse(body).from ?? 0) / SIZE]! }),
    ],
    [/^GET \/logs\/_mapping/, { json: {} }],
  ])
  await connectToOpenSearch(page, cluster.config)
  await page.getByRole('treeitem', { name: 'logs', exact: true }).hover()
  await page.getByRole('button', { name: 'Open search on logs' }).click()
  await page.getByTitle('Documents per page').click()
  await page.getByRole('menuitemradio', { name: '1,000 per page' }).click()
  await page.getByRole('button', { name: 'Run', exact: true }).click()
  await page.getByText('doc-0', { exact: true }).waitFor()
  // The focus rests on the button, so each Enter below turns one page.
  await page.getByRole('button', { name: 'Next page' }).focus()
  // Runs count from 0: the first waits for doc-1000 and the eighth for doc-8000, which opens the
  // ninth and last page.
  const times = await sample(8, (run) =>
    timeUntilShown(page, () => page.keyboard.press('Enter'), {
      selector: '[role=gridcell]',
      text: `doc-${(run + 1) * SIZE}`,
    }),
  )
  // Eight turns from the first page must end on the ninth, which shows that no press was lost or
  // counted twice.
  expect(await page.getByText('8,001–9,000 of 9,000 hits').count()).toBe(1)
  holdTo('a page of 1,000 hits', times, GOAL_MS)
  await app.quit()
})
