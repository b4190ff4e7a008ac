/*
 * Plays several starts of the application on one data folder while the clock jumps ahead and back,
 * and checks that an audit entry and a saved journal survive until the clock has been steady for a
 * week. The order of the starts counts, since each one is judged by what the earlier ones left on
 * disk.
 */
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { openTestStore } from '../../../tests/support/store'
import { RecoveryRuntime } from '../recovery/recovery-runtime'

const DAY_MS = 24 * 60 * 60 * 1_000

test('a clock that was wrong for one start takes neither the audit log nor unsaved work', async () => {
  const today = Date.now()
  // Only Date is faked; real timers keep running for the asynchronous work.
  vi.useFakeTimers({ toFake: ['Date'], now: today })
  atEnd(() => vi.useRealTimers())
  const store = openTestStore()
  const dataFolder = dirname(store.file)
  store.audit.appendAudit({
    connectionId: 'c',
    connectionName: 'C',
    dbUser: 'u',
    statement: 'SELECT 1',
    source: 'editor',
  })
  // Days count from the first start, not the previous one, so a smaller number turns the clock
  // back.
  const startAfter = async (days: number) => {
    vi.setSystemTime(today + days * DAY_MS)
    const recovery = new RecoveryRuntime(dataFolder, () => {})
    recovery.start({ version: '1', pid: process.pid, now: Date.now(), updateRestart: false })
    const { journals } = await recovery.launchInfo({ hasLog: false })
    return { recovery, journals: journals.length, removed: await store.audit.runAuditRetention() }
  }
  const { recovery } = await startAfter(0)
  const tab = { kind: 'sql', title: 't', sql: 'select 1' }
  await recovery.save({
    v: 1,
    savedAt: today,
    connectionId: 'c',
    txnActive: false,
    edits: [],
    strip: { v: 1, activeIndex: 0, tabs: [tab] },
  })

  const nothingLost = { journals: 1, removed: 0 }
  expect(await startAfter(1)).toMatchObject(nothingLost) // the work is offered, and not yet taken
  // From day 1 to 200 is a jump of 199 days, more than 31, so removal waits until day 207.
  expect(await startAfter(200)).toMatchObject(nothingLost)
  expect(await startAfter(2)).toMatchObject(nothingLost)
  expect(await startAfter(200)).toMatchObject(nothingLost)
  // Eight days after day 200 is no jump, and day 208 is past day 207.
  expect(await startAfter(208)).toMatchObject({ journals: 0, removed: 1 }) // by now the clock is right
})
