/*
 * Drives loadMoreRows through a bridge that holds each request until the test answers or fails it.
 */
import { expect, test } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

test('a cursor is used once: the server moves on with each use, and rows would be missed', async () => {
  const { bridge } = await openSessionStore()
  const { useOsStore, sqlTab } = await import('../../store/opensearch/use-os-store')
  const { loadMoreRows } = await import('./run-sql')
  const columns = [{ name: 'n', type: 'long' }]
  const result = { columns, rows: [[1]], total: 9, durationMs: 1, cursor: 'c' }
  useOsStore.getState().patchSql('tab', { result })
  const rows = () => sqlTab('tab').result!.rows

  // The second call finds the cursor already in use and returns at once, so a single answer
  // settles both and [2] is added once.
  const loading = [loadMoreRows('tab'), loadMoreRows('tab')]
  ;(await bridge.held('os.sql')).answer({ ...result, rows: [[2]] }) // with the same cursor
  await Promise.all(loading)
  expect(rows()).toEqual([[1], [2]])

  const failing = loadMoreRows('tab')
  ;(await bridge.held('os.sql')).fail('request timed out after 30 s')
  await failing
  expect(sqlTab('tab')).toMatchObject({
    error: 'request timed out after 30 s',
    loadingCursor: null,
  })
  // The failure has set the cursor to null, so this call ends without a request and the rows stay.
  await loadMoreRows('tab')
  expect(rows()).toEqual([[1], [2]])
})
