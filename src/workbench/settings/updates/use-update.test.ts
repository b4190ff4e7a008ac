/*
 * Checks how reported update states reach the store, the toasts and the words shown for them.
 * Before each test the two globals are replaced, so the test plays the application: `tell` pushes
 * a status to the listener, and `answer` settles the question asked at the start. The stores live
 * as long as the module, and nothing here resets them between tests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdateStatus } from '../../../shared/updates/update-status'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { describeUpdate } from './describe-update'
import { followUpdates, useUpdate } from './use-update'

let tell: (status: UpdateStatus) => void
let answer: (status: UpdateStatus) => void

beforeEach(() => {
  const on = (_channel: string, listener: typeof tell) => {
    tell = listener
    return () => {}
  }
  vi.stubGlobal('ketrelEvents', { on })
  const status = () => new Promise<UpdateStatus>((resolve) => (answer = resolve))
  vi.stubGlobal('ketrel', { update: { status } })
  followUpdates()
})
afterEach(() => void vi.unstubAllGlobals())

test('what the application tells outruns the answer to the first question', async () => {
  tell({ kind: 'checking' })
  answer({ kind: 'idle' })
  // Gives promise callbacks a turn, since an answer is never handled within the call that resolves
  // it.
  await Promise.resolve()
  expect(useUpdate.getState().status.kind).toBe('checking')
  tell({ kind: 'not-available', version: '3.1.0', checkedAt: 5 })
  expect(useUpdate.getState().lastCheckedAt).toBe(5)
})

test('a version that waits for a restart is announced once', () => {
  const { dismiss } = useUpdateToasts.getState()
  const titles = () => useUpdateToasts.getState().toasts.map(({ title }) => title)
  tell({ kind: 'downloaded', version: '3.2.0' })
  expect(titles()).toEqual(['Ketrel 3.2.0 is ready'])
  // With the toast gone, a second announcement would show up as a title in the last check.
  dismiss('ready-3.2.0')
  tell({ kind: 'error', message: 'Could not restart to update' })
  tell({ kind: 'downloaded', version: '3.2.0' })
  expect(titles()).toEqual([])
})

// 3.0.9 is older than the running 3.1.0. 1536.2 bytes are 1.5 times 1024, and 42.4 loses its
// fraction.
test.each<[string, UpdateStatus]>([
  ['feed is behind', { kind: 'not-available', version: '3.0.9', checkedAt: 0 }],
  ['on the latest version (v3.1.0)', { kind: 'not-available', version: '3.1.0', checkedAt: 0 }],
  [
    '42% (1.5 KB/s)',
    { kind: 'downloading', percent: 42.4, bytesPerSecond: 1536.2, transferred: 0, total: 0 },
  ],
])('it says: %s', (words, status) => {
  expect(describeUpdate(status, '3.1.0')).toContain(words)
})
