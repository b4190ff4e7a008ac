/*
 * Tests the job follower without a dialog or a real program: events are passed straight to hear,
 * and the cancel call ends in a mock that is cleared after each test. Most tests use begin, which
 * leaves the request unanswered so that events can be placed before or after the answer.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { AdminJobEvent, AdminJobStart } from '../../../shared/admin/admin-jobs'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { createAdminJob, tellOutcome } from './admin-job'

const cancel = vi.fn()
vi.stubGlobal('ketrel', { admin: { cancel } })
afterEach(() => cancel.mockClear())

const log = (jobId: string, text: string): AdminJobEvent => ({ jobId, type: 'log', text })
const done = (jobId: string, message: string): AdminJobEvent => ({
  jobId,
  type: 'done',
  ok: false,
  canceled: false,
  exitCode: 1,
  message,
})

/** A job whose request is not answered yet. */
function begin() {
  const follower = createAdminJob().getState
  // The assertion holds because start calls the request before its first await, so answer is set
  // when begin returns.
  let answer!: (started: AdminJobStart) => void
  const started = follower().start(() => new Promise((resolve) => (answer = resolve)))
  return {
    follower,
    // Waiting for start as well means that the early events have been replayed when this resolves.
    answer: async () => {
      answer({ jobId: 'mine', command: 'psql' })
      await started
    },
  }
}

test('the end of another job is not taken for the own, also before that one has its id', async () => {
  const { follower, answer } = begin()
  follower().hear(done('other', 'theirs'))
  follower().hear(log('mine', 'one\ntwo'))
  await answer()
  expect(follower().job.state).toBe('running')
  follower().hear(log('other', 'not mine'))
  follower().hear(done('mine', 'own'))
  // No timer is needed here, since the end of a job first flushes the log lines still waiting.
  expect(follower()).toMatchObject({ log: ['one', 'two'], job: { end: { message: 'own' } } })
})

test('an end that comes before the answer counts', async () => {
  const { follower, answer } = begin()
  follower().hear(done('mine', 'at once'))
  await answer()
  expect(follower().job).toMatchObject({ state: 'ended', command: 'psql' })
})

test('a cancel before the job has begun stops it at the latest when it has; clearing does not', async () => {
  const { follower, answer } = begin()
  follower().cancel()
  follower().clear()
  // Without an id, as none is known yet; start repeats the cancel with the id after the answer.
  expect(cancel).toHaveBeenCalledExactlyOnceWith()
  await answer()
  expect(cancel).toHaveBeenLastCalledWith('mine')
})

test('behind another dialog, a refusal is told as well', async () => {
  const store = createAdminJob()
  tellOutcome(store, ({ message }) => message ?? 'Restore failed.')
  // The rejection is caught inside start, so this await does not throw.
  await store.getState().start(() => Promise.reject(new Error('The file is gone.')))
  expect(useUpdateToasts.getState().toasts).toMatchObject([
    { title: 'Restore failed.', detail: 'The file is gone.' },
  ])
})
