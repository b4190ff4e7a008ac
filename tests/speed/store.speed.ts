// A history and an audit log of years. The store works on the thread that also carries every query, so
// beside the time that a request takes there counts the longest that anyone else had to wait.

import { dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { beforeAll, describe, expect, test } from 'vitest'
import type { AuditListOpts } from '../../src/shared/audit/audit-log'
import { changeByte, fillAuditLog } from '../support/long-audit-log'
import { holdTo, sample } from '../support/measure'
import { openTestStore } from '../support/store'

const DAY_MS = 86_400_000
const LONGEST_WAIT_MS = 50

describe('a history of 200,000 rows', () => {
  // Both tests of this kind of store work on one database and build on each other's rows, so their
  // steps can't be reordered.
  const { database, history } = openTestStore()
  const record = () =>
    history.recordHistory({
      connectionId: 'c1',
      sql: 'SELECT 1',
      rowCount: 1,
      durationMs: 1,
      error: null,
      executedAt: Date.now(),
    })
  const count = () => database.prepare('SELECT count(*) FROM query_history').pluck().get()

  test('is listed, filtered and pruned', async () => {
    // The counter i also becomes the time, so these rows lie within minutes of 1970 and are older
    // than what record adds. The remainder of i by 3 spreads them evenly over c0, c1 and c2. The
    // checkpoint empties the write-ahead log before anything is timed.
    database.exec(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 200000)
       INSERT INTO query_history (connection_id, sql, row_count, duration_ms, executed_at)
       SELECT 'c' || (i % 3), 'SELECT * FROM orders WHERE id = ' || i, 1, i % 2000, i FROM n;
       PRAGMA wal_checkpoint(TRUNCATE)`,
    )
    // Everything, a third of the rows, and a text that none of the rows contains.
    for (const options of [{}, { connectionId: 'c1' }, { search: 'nowhere' }]) {
      await hold(`history ${JSON.stringify(options)}`, 50, 5, () => history.listHistory(options))
    }
    await hold('history pruned to 5,000', 2_000, 1, async () => {
      record()
      // One new statement sets off the pruning, and the count is asked for once in each turn of
      // the event loop until exactly 5,000 rows are left. Any other end would keep the loop going
      // until the test times out.
      while (count() !== 5_000) await setImmediate()
    })
    // Comes after the pruning, since it is meant for a history that is already at its limit.
    await hold('a statement recorded in the full history', 0.5, 101, record)
  })
})

describe('an audit log of a million rows', () => {
  const ROWS = 1_000_000
  // Not a constant, because the test that changes a byte closes this store and puts a reopened one
  // in its place for the test after it.
  let store = openTestStore()
  // Taken once for the rows and the filters alike, so that the ranges fall where the rows are.
  const now = Date.now()
  // The ids are spread evenly over 80 days: id 1,000,000 is from now, id 500,000 from 40 days ago
  // and id 1 from almost 80.
  beforeAll(() => fillAuditLog(store.database, ROWS, (id) => now - 80 * DAY_MS * (1 - id / ROWS)))

  test.each<[string, Partial<AuditListOpts>, number]>([
    ['the newest', {}, 50],
    ['of the usual connection', { connectionId: 'c1' }, 50],
    ['of the last month', { from: now - 30 * DAY_MS, to: now }, 50],
    ['of a rare connection', { connectionId: 'rare' }, 100],
    ['of a week long ago', { from: now - 77 * DAY_MS, to: now - 70 * DAY_MS }, 300],
    ['that failed, of which there are none', { outcome: 'error' }, 500],
    ['with a text that is nowhere', { text: 'nowhere' }, 1_000],
  ])('lists rows: %s', async (what, filter, goal) => {
    await hold(`audit rows ${what}`, goal, 3, () =>
      store.audit.listAudit({ limit: 500, offset: 0, ...filter }),
    )
  })

  test('is exported', async () => {
    const path = join(dirname(store.file), 'audit.csv')
    const exported = (filter: object) => store.audit.exportAudit(path, { format: 'csv', filter })
    await hold('export of few', 1_000, 1, async () => {
      // No other id up to 1,000,000 begins with these digits, so the text can fit one row only.
      expect(await exported({ text: 'id = 777777' })).toBe(1)
    })
    await hold('export of all', 15_000, 1, async () => expect(await exported({})).toBe(ROWS))
  })

  test('verifies, and fails after one changed byte', async () => {
    await hold('verifying', 10_000, 1, async () => {
      expect(await store.audit.verifyAudit()).toMatchObject({ ok: true, checked: ROWS })
    })
    // The file is changed behind the store's back, so the store is closed first and then opened
    // again in the same folder.
    store.close()
    changeByte(store.file, 'id = 987654')
    store = openTestStore({ folder: dirname(store.file) })
    expect(await store.audit.verifyAudit()).toMatchObject({ ok: false, badId: 987_654 })
  })

  test('takes the rows of a large edit, and is pruned', async () => {
    const { audit, settings } = store
    await hold('retention with nothing to remove', 50, 3, audit.runAuditRetention)
    const origin = { connectionId: 'c1', connectionName: 'Prod', user: 'app' }
    const edit = {
      sql: 'UPDATE orders SET state = $1 WHERE id = $2',
      source: 'grid-commit',
    } as const
    // Three runs add 3,000 new rows, which the pruning below has to leave alone.
    await hold('1,000 statements recorded', 50, 3, () =>
      audit.recordAuditStatements(
        { ...origin, engine: 'postgres', tag: 'prod' },
        Array.from({ length: 1_000 }, () => edit),
      ),
    )
    settings.setSetting('auditRetentionDays', 40)
    await hold('half of the log pruned', 10_000, 1, async () => {
      // Rows older than 40 days are those up to id 500,000, which is half. The clock has moved on
      // since the log was filled, so a few more may have come of age, hence "at least".
      expect(await audit.runAuditRetention()).toBeGreaterThanOrEqual(ROWS / 2)
    })
  })
})

/**
 * Times the work and, beside it, the longest gap between two turns of the event loop. Each gap is
 * what another request on this thread would have had to wait.
 */
async function hold(what: string, goal: number, runs: number, work: () => unknown): Promise<void> {
  const waits: number[] = []
  const times = await sample(runs, async () => {
    const start = performance.now()
    let end: number | undefined
    // The work starts at once, and its part before the first await holds the thread. That counts
    // as a wait too, since the first gap is measured from start. The async wrapper turns a direct
    // throw into a rejection, and finally sets the end either way, so the loop below can't run on
    // after a failure.
    const done = (async () => work())().finally(() => (end = performance.now()))
    let longest = 0
    for (let turn = start; end === undefined;) {
      await setImmediate()
      longest = Math.max(longest, performance.now() - turn)
      turn = performance.now()
    }
    // Throws here if the work failed, before its time is counted.
    await done
    waits.push(longest)
    return end - start
  })
  holdTo(what, times, goal)
  // Where the goal is 50 ms or less, the time of the whole work already sets the bound for the
  // wait.
  if (goal > LONGEST_WAIT_MS) holdTo('  longest wait of others', waits, LONGEST_WAIT_MS)
}
