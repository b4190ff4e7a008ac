// SQL and plain requests to a cluster: reading is free, and what writes waits for edit mode and an answer.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectToOpenSearch } from './support/connect-to-opensearch'
import { catIndex, startOpenSearch } from './support/opensearch-server'
import { paste } from './support/paste'

/**
 * Plays a user at the real window against a scripted cluster, whose replies pair a pattern for
 * method and path with an answer, and whose record of requests shows what was really sent.
 * Application and cluster start once, so the tests depend on their order: the second reuses the
 * SQL canvas of the first and turns on the edit mode that the third works in and then locks. A
 * reply put in front with unshift wins over the usual one.
 */
let app: RunningApplication
let cluster: Awaited<ReturnType<typeof startOpenSearch>>

const schema = [
  { name: 'level', type: 'keyword' },
  { name: 'took', type: 'LONG' },
]
/**
 * Numbers the second column from the given start, so rows(0) ends at 199 and rows(200) at 399,
 * which tells the second page from the first.
 */
const rows = (from: number) => Array.from({ length: 200 }, (_, n) => ['info', from + n])

beforeAll(async () => {
  // The SQL reply depends on the body: without a cursor it gives half of the 400 rows and a
  // cursor, with one the other half and no further cursor, which ends the paging. The document is
  // written as text because a JavaScript number could keep neither the digits of big nor the .0 of
  // f.
  cluster = await startOpenSearch([
    [/_cat\/indices/, { json: [catIndex('logs-2024')] }],
    [
      /^POST \/_plugins\/_sql$/,
      ({ body }) =>
        body.includes('cursor')
          ? { json: { datarows: rows(200) } }
          : { json: { schema, datarows: rows(0), total: 400, cursor: 'next' } },
    ],
    [/_explain$/, { json: { root: { name: 'ProjectOperator' } } }],
    [/^GET \/logs\/_doc\/1$/, { text: '{"_source":{"big":12345678901234567890,"f":1.0}}' }],
    [/^GET \/logs\/_search$/, { json: Array.from({ length: 9_000 }, (_, n) => `😀 no. ${n}`) }],
    [/^GET \/proxy$/, { status: 502, text: '<h1>Bad gateway</h1>', type: 'text/html' }],
    [/^(PUT|DELETE) /, { json: { acknowledged: true } }],
  ])
  app = await startApplication()
  await connectToOpenSearch(app.page, cluster.config)
})
afterAll(() => app.quit())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const alert = (text: string) => app.page.getByRole('alert').getByText(text).waitFor()

async function open(item: string) {
  await button('Index options').click()
  await app.page.getByRole('menuitem', { name: item }).click()
}

/**
 * Types into whatever has the focus and replaces its whole content, so the editor must be focused
 * before the call.
 */
async function run(text: string) {
  await app.page.keyboard.press('Control+a')
  await paste(app.page, text)
  await app.page.keyboard.press('Control+Enter')
}

test('SQL: rows, more rows, and the plan beside them', async () => {
  const { page } = app
  await open('Open SQL canvas')
  await page.locator('.monaco-editor.focused').waitFor()
  await page.keyboard.press('Control+Enter')
  await page.getByText('200 rows of 400').waitFor()
  // Nothing was typed: the canvas opened with this statement. The index name stands in backticks
  // because its hyphen would otherwise read as a minus.
  expect(JSON.parse(cluster.lastAsked(/_sql$/)!.body).query).toBe(
    'SELECT * FROM `logs-2024` LIMIT 50',
  )
  await button('Load more').click()
  await page.getByText('400 rows', { exact: true }).waitFor()
  await expect.poll(() => button('Load more').count()).toBe(0)

  await button('Explain').click()
  await page.getByText('ProjectOperator').waitFor()
  await page.getByRole('tab', { name: 'Data' }).click()
  const table = page.getByRole('grid', { name: 'SQL results' })
  // The last row shows 399 only if the second page was put behind the first: 200 rows from 0, then
  // 200 from 200.
  await table.press('End')
  await page.getByRole('complementary', { name: 'Right sidebar' }).getByText('399').waitFor()

  await button('Copy rows as CSV').click()
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+v')
  await page.locator('.view-line', { hasText: /^info,399$/ }).waitFor()
})

test('SQL that writes is refused in safe mode, and asked about when it deletes', async () => {
  const { page } = app
  // The leading comment hides the verb from a check that looks just at the first word.
  const statement = '-- tidy up\nDELETE FROM logs'
  await page.locator('.monaco-editor .view-lines').click()
  await run(statement)
  await alert('only SELECT, SHOW, DESCRIBE and EXPLAIN can run')
  await app.page.getByRole('button', { name: 'Click to allow edits.' }).click()
  await page.locator('.monaco-editor .view-lines').click()
  // The refused statement is still in the editor, so it runs again as it is, now in edit mode.
  await page.keyboard.press('Control+Enter')
  await page.getByRole('dialog').getByText('Run a write statement?').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(cluster.asked.some(({ body }) => body.includes('DELETE'))).toBe(false)

  cluster.answers.unshift([/_sql$/, { json: { schema, datarows: [] }, stalls: true }])
  await page.locator('.monaco-editor.focused').waitFor()
  await run('SELECT 1')
  await button('Cancel').click()
  await alert('Request cancelled')
})

test('the console shows what came, digit for digit, and asks before it destroys', async () => {
  const { page } = app
  await open('Open console')
  const path = page.getByLabel('Request path')
  const response = page.getByRole('region', { name: 'Response' })
  await path.fill('/logs/_doc/1')
  await path.press('Enter')
  await response.getByText('"big": 12345678901234567890').waitFor()
  await expect.poll(() => response.textContent()).toContain('"f": 1.0')

  await path.fill('/logs/_search') // which comes in pieces
  await path.press('Enter')
  await response.getByText('"😀 no. 0"').waitFor()
  const shown = response.locator('pre').first().locator('..')
  // The box is scrolled to its end on each try, because the text grows as more arrives. A
  // character torn between two pieces would no longer match, and the count would stay below 9,000.
  await expect
    .poll(async () => {
      await shown.evaluate((box) => box.scrollTo(0, box.scrollHeight))
      return (await shown.textContent())?.match(/😀 no\. \d+"/g)?.length
    })
    .toBe(9_000)

  // Sent as /proxy although typed without the slash; the history further down keeps it as typed.
  await path.fill('proxy')
  await path.press('Enter')
  await response.getByText('<h1>Bad gateway</h1>').waitFor()
  await page.getByText('HTTP 502').waitFor()

  await button('Method GET').click()
  await page.getByRole('menuitemradio', { name: 'DELETE' }).click()
  await path.fill('/logs')
  await page.getByText('write', { exact: true }).waitFor()
  await path.press('Enter')
  await page.getByRole('dialog').getByText('DELETE /logs?').waitFor()
  expect(cluster.lastAsked(/^DELETE/)).toBeUndefined()
  // An Enter at once would be taken for one too many.
  for (const key of ['Shift+Tab', 'Tab', 'Enter']) await page.keyboard.press(key)
  await response.getByText('"acknowledged": true').waitFor()
  expect(cluster.lastAsked(/^DELETE/)!.path).toBe('/logs')

  // This DELETE reaches the cluster before it is cancelled, so it counts in the record, and the
  // message cannot promise that nothing happened.
  cluster.answers.unshift([/^DELETE/, { json: { acknowledged: true }, stalls: true }])
  await path.press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Send request' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' }) // the dialog has a Cancel button too
  await button('Cancel').click()
  await alert('Request cancelled. The cluster may still carry it out.')

  await button('Edit mode — writes enabled. Click to lock.').click()
  await path.press('Enter')
  await alert('Turn on edit mode')
  // One confirmed and one cancelled; the third was refused before it was sent.
  expect(cluster.asked.filter(({ method }) => method === 'DELETE')).toHaveLength(2)

  await button('Saved queries and history').click()
  const entry = (name: string) => page.getByRole('menuitem', { name, exact: true })
  await entry('Save current query…').click()
  await page.getByLabel('Query name').fill('Mine')
  await page.keyboard.press('Enter')
  await entry('Delete saved query Mine').click()
  await page.keyboard.press('Enter') // keeps it: the safe answer has the focus
  await entry('Delete saved query Mine').click()
  await entry('Delete').click()
  await page.getByText('No saved queries').waitFor()
  await entry('Clear').click()
  await page.getByText('Clear the history of every OpenSearch view?').waitFor()
  // Enter declines here too: the entry for GET proxy is still there to be picked.
  await page.keyboard.press('Enter')
  await page.getByRole('menuitem', { name: 'GET proxy' }).click()
  await expect.poll(() => path.inputValue()).toBe('proxy')
})
