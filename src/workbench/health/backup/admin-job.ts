// Follows one backup or restore from its request to its end. Its first events may arrive before the answer
// that contains its id, mixed with those of other jobs.

import { useEffect, useState } from 'react'
import { createStore, useStore } from 'zustand'
import type { AdminJobEvent, AdminJobStart } from '../../../shared/admin/admin-jobs'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { tellElsewhere } from '../../store/tell-elsewhere'

export type JobEnd = Extract<AdminJobEvent, { type: 'done' }>

export type AdminJob =
  | { readonly state: 'idle' }
  | { readonly state: 'starting' } // the application may read a long script first
  | ({ readonly state: 'running' } & AdminJobStart)
  | { readonly state: 'ended'; readonly command: string; readonly end: JobEnd }
  | { readonly state: 'refused'; readonly message: string } // nothing ran

interface AdminJobFollower {
  readonly job: AdminJob
  readonly log: readonly string[] // the last lines
  readonly isCancelling: boolean
  start(request: () => Promise<AdminJobStart>): Promise<void>
  /** Works before the job has begun, too: a restore then never begins, and a backup is stopped once it has. */
  cancel(): void
  /** Clears the log and the outcome of the last job. Does nothing while one is running. */
  clear(): void
  hear(event: AdminJobEvent): void
}

const LOG_LINES = 5_000
const LOG_EVERY_MS = 100 // a program may say thousands of things in a second

export function createAdminJob() {
  const early = new Map<string, AdminJobEvent[]>()
  let unshown: string[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  return createStore<AdminJobFollower>((set, get) => {
    function showLog(): void {
      clearTimeout(timer)
      timer = undefined
      const lines = unshown
      unshown = []
      if (lines.length > 0) set(({ log }) => ({ log: [...log, ...lines].slice(-LOG_LINES) }))
    }

    return {
      job: { state: 'idle' },
      log: [],
      isCancelling: false,

      async start(request) {
        early.clear()
        set({ job: { state: 'starting' }, log: [], isCancelling: false })
        try {
          const started = await request()
          set({ job: { state: 'running', ...started } })
          for (const event of early.get(started.jobId) ?? []) get().hear(event)
          if (get().isCancelling) get().cancel()
        } catch (error) {
          set({ job: { state: 'refused', message: errorText(error) } })
        }
      },

      cancel() {
        const { job } = get()
        set({ isCancelling: true })
        if (job.state === 'running') void ipc.admin.cancel(job.jobId)
        else if (job.state === 'starting') void ipc.admin.cancel()
      },

      clear() {
        if (!isBusy(get().job)) set({ job: { state: 'idle' }, log: [] })
      },

      hear(event) {
        const { job } = get()
        const { jobId } = event
        if (job.state === 'starting') early.set(jobId, [...(early.get(jobId) ?? []), event])
        if (job.state !== 'running' || job.jobId !== jobId) return
        if (event.type === 'log') {
          unshown.push(...event.text.split('\n'))
          timer ??= setTimeout(showLog, LOG_EVERY_MS)
        } else {
          showLog()
          set({ job: { state: 'ended', command: job.command, end: event } })
        }
      },
    }
  })
}

export function isBusy({ state }: AdminJob): boolean {
  return state === 'starting' || state === 'running'
}

/**
 * Follows the job of a dialog that stays mounted. Clears an ended job when the dialog closes; the end of a
 * running one is then shown as a notice.
 */
export function useAdminJob(open: boolean, describeEnd: (end: JobEnd) => string): AdminJobFollower {
  const [store] = useState(createAdminJob)
  useEffect(() => ketrelEvents.on('ketrel:admin:jobEvent', store.getState().hear), [store])
  useEffect(() => {
    if (!open) return tellOutcome(store, describeEnd)
  }, [open, store, describeEnd])
  useEffect(() => {
    if (!open) store.getState().clear()
  }, [open, store])
  return useStore(store)
}

/** Shows the end of the job as a notice, while another dialog is in place of its own. Returns a function to stop. */
export function tellOutcome(
  store: ReturnType<typeof createAdminJob>,
  describeEnd: (end: JobEnd) => string,
): () => void {
  return store.subscribe(({ job }, before) => {
    if (!isBusy(before.job)) return
    if (job.state === 'ended') {
      tellElsewhere({ title: describeEnd(job.end), failed: !job.end.ok })
    } else if (job.state === 'refused') {
      tellElsewhere({ title: describeEnd(NOTHING_RAN), detail: job.message, failed: true })
    }
  })
}

const NOTHING_RAN: JobEnd = {
  jobId: '',
  type: 'done',
  ok: false,
  canceled: false,
  exitCode: null,
  message: null,
}
