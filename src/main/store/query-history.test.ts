import { statSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { openTestStore } from '../../../tests/support/store'
import type { HistoryEntry, HistoryListOpts } from '../../shared/history/query-history'

let store: ReturnType<typeof openTestStore>

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue()
  store = openTestStore()
})
afterEach(() => {
  store.close()
  vi.restoreAllMocks()
})

const run = (entry: Partial<HistoryEntry>) =>
  store.history.recordHistory({
    connectionId: 'a',
    sql: 'SELECT 1',
    rowCount: 1,
    durationMs: 1,
    error: null,
    executedAt: 0,
    ...entry,
  })

test('lists what is asked for, newest first, without secrets', () => {
  run({ executedAt: 1, sql: "ALTER ROLE a PASSWORD 'hunter2'", durationMs: 99.6 })
  run({ executedAt: 2, sql: 'SELECT 50% AS a_b', durationMs: 1_000 })
  run({ executedAt: 3, sql: 'SELECT 500 AS axb', durationMs: 1_001, connectionId: 'b' })
  const error = 'Key (a)=(secret) already exists.'
  run({ executedAt: 4, error, durationMs: null, rowCount: null })

  const times = (options: HistoryListOpts) =>
    store.history.listHistory(options).map((entry) => entry.executedAt)
  expect(times({})).toEqual([4, 3, 2, 1])
  expect(times({ search: ' 50% ' })).toEqual([2])
  expect(times({ search: 'a_b', status: 'ok' })).toEqual([2])
  expect(times({ search: ' ', limit: 2 })).toEqual([4, 3])
  expect(times({ duration: 'fast' })).toEqual([])
  expect(times({ duration: 'medium' })).toEqual([2, 1])
  expect(times({ duration: 'slow', connectionId: 'b' })).toEqual([3])
  expect(store.history.listHistory({ status: 'error' })).toMatchObject([
    { error: 'Key (a)=(***) already exists.', durationMs: null, rowCount: null },
  ])
  expect(JSON.stringify(store.history.listHistory())).not.toContain('hunter2')
})

test('hidden secrets come back marked, and stars that the user wrote as they were', () => {
  const own = "UPDATE log SET url = 'https://bob:***@host', note = '***'"
  const alter = "ALTER ROLE a PASSWORD '***'"
  run({ executedAt: 1, sql: alter })
  store.database.exec('UPDATE query_history SET hides_secrets = NULL') // by an earlier version
  run({ executedAt: 2, sql: "ALTER ROLE a PASSWORD 'hunter2'" })
  run({ executedAt: 3, sql: own })
  const marked = "ALTER ROLE a PASSWORD '***FILL-IN***'"
  expect(store.history.listHistory().map(({ sql }) => sql)).toEqual([own, marked, marked])
})

test('a script of quick statements is listed backwards too', () => {
  for (const sql of ['first', 'second', 'third']) run({ sql, executedAt: 1 })
  expect(store.history.listHistory().map(({ sql }) => sql)).toEqual(['third', 'second', 'first'])
})

test('the latest entry is the newest that succeeded, if any did', () => {
  run({ executedAt: 1, sql: 'good' })
  run({ executedAt: 2, sql: 'bad', error: 'no' })
  run({ executedAt: 3, sql: 'only', error: 'no', connectionId: 'b' })
  const { latestHistory, deleteHistoryEntry, clearHistory } = store.history
  expect([latestHistory()?.sql, latestHistory('b')?.sql, latestHistory('c')]).toEqual([
    ...['good', 'only', null],
  ])
  expect(deleteHistoryEntry(latestHistory('a')!.id)).toBe(true)
  expect(deleteHistoryEntry(1.5)).toBe(false)
  expect(latestHistory('a')?.sql).toBe('bad')
  clearHistory()
  expect(latestHistory()).toBeNull()
})

test('100,000 entries of an older version are listed at once, and cut to 5,000 after the next one', async () => {
  store.database.exec(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000)
     INSERT INTO query_history (connection_id, sql, row_count, duration_ms, executed_at)
     SELECT 'c' || (i % 3), 'SELECT * FROM orders WHERE id = ' || i, 1, i % 2000, i FROM n`,
  )
  const spent = processorTime()
  expect(store.history.listHistory({ connectionId: 'c1' })).toHaveLength(500)
  expect(store.history.listHistory({ search: 'nowhere' })).toHaveLength(0)
  expect(spent()).toBeLessThan(150)
  run({ executedAt: 1e6 })
  const count = store.database.prepare('SELECT count(*) FROM query_history').pluck()
  await expect.poll(() => count.get()).toBe(5_000)
  const kept = store.history.listHistory({ limit: 5_000 })
  expect([kept[0]?.executedAt, kept.at(-1)?.executedAt]).toEqual([1e6, 95_002])
})

test('a list has the beginning of a long statement, and its secrets are marked in the whole', () => {
  const rows = `${'(1), '.repeat(300_000)}(2)`
  run({ sql: `ALTER ROLE a PASSWORD 'hunter2'; INSERT INTO t VALUES ${rows}` })
  const marked = `ALTER ROLE a PASSWORD '***FILL-IN***'; INSERT INTO t VALUES ${rows}`
  const [entry] = store.history.listHistory()
  expect(entry?.isCut).toBe(true)
  expect(entry!.sql.length).toBeLessThan(3_000)
  expect(marked.startsWith(entry!.sql)).toBe(true)
  expect(store.history.historyText(entry!.id)).toBe(marked)
  expect(store.history.historyText(entry!.id + 1)).toBeNull()
})

test('dumps push out older dumps, not what was written by hand, and clearing shrinks the file', async () => {
  store.database.exec(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 12)
     INSERT INTO query_history (sql, executed_at)
     SELECT hex(zeroblob(iif(i = 12, 17, 1) * 1000000)), i FROM n`,
  )
  run({ sql: 'by hand' })
  expect(store.history.listHistory().map(({ executedAt }) => executedAt)).toEqual([12, 0])
  store.history.clearHistory()
  await expect.poll(() => statSync(store.file).size).toBeLessThan(1024 * 1024)
  expect(store.history.listHistory()).toEqual([])
})
