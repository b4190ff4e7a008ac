// How far is a tab's run: waiting, running, being cancelled, or how did it end? A pure state machine, so that
// a late answer to a run that has already ended cannot move the tab again.

import type { Loss } from '../../../shared/errors/loss'
import type { PgNotice } from '../../../shared/results/query-result'

export type BusyPhase = 'queued' | 'running' | 'cancelling'
export type SettledPhase = 'succeeded' | 'failed' | 'cancelled' | 'disconnected' | 'unknown' // the statement may or may not have taken effect
export type QueryPhase = 'idle' | BusyPhase | SettledPhase

export interface QueryLifecycle {
  readonly phase: QueryPhase
  readonly since: number // when this phase was entered
  readonly startedAt?: number // when execution began
  readonly elapsedMs?: number
  readonly message?: string
  readonly sql?: string // the statement whose outcome is unknown or lost
  readonly notices?: readonly PgNotice[] // which the server sent before the statement failed
  readonly cancelNote?: string // why the cancel was not confirmed
  readonly runsOn?: boolean // not even a disconnect would stop it
  readonly aux?: boolean // a read of the assistant: runs beside the primary session
}

export type LifecycleEvent = { readonly now: number } & (
  | { readonly type: 'begin' | 'cancel' | 'succeed' }
  | { readonly type: 'cancelFailed'; readonly message: string; readonly runsOn?: boolean }
  | {
      readonly type: 'fail'
      readonly message: string
      readonly loss?: Loss | undefined
      readonly isWrite?: boolean
      readonly commitLike?: boolean
      readonly sql?: string
    }
)

export interface FailureOutcome {
  readonly phase: SettledPhase
  readonly message: string
}

export const IDLE_LIFECYCLE: QueryLifecycle = { phase: 'idle', since: 0 }
export const CANCEL_STUCK_MS = 5_000
export const CANCELLED_NOTE = 'Cancelled before it finished.'

/** Applies an event. Returns the same record when the event does not fit the phase. */
export function reduceLifecycle(previous: QueryLifecycle, event: LifecycleEvent): QueryLifecycle {
  const { phase, startedAt } = previous
  switch (event.type) {
    case 'begin':
      if (phase === 'running' || phase === 'cancelling') return previous
      return { phase: 'running', since: event.now, startedAt: event.now }
    case 'cancel':
      return phase === 'running' ? { ...previous, phase: 'cancelling', since: event.now } : previous
    case 'cancelFailed':
      return phase === 'cancelling'
        ? { ...previous, cancelNote: event.message, ...(event.runsOn && { runsOn: true }) }
        : previous
    case 'succeed':
      if (!isBusyPhase(phase)) return previous
      return { phase: 'succeeded', since: event.now, ...executionTimes(startedAt, event.now) }
    case 'fail': {
      const isCorrection = phase === 'unknown' && event.loss === 'undone'
      if (!isBusyPhase(phase) && !isCorrection) return previous
      const outcome = classifyFailure(event.message, {
        ...event,
        wasCancelling: phase === 'cancelling',
      })
      const keepsSql = outcome.phase === 'unknown' || outcome.phase === 'disconnected'
      return {
        ...outcome,
        since: event.now,
        ...executionTimes(startedAt, event.now),
        ...(keepsSql && event.sql !== undefined && { sql: event.sql }),
      }
    }
  }
}

export function classifyFailure(
  message: string,
  options: {
    loss?: Loss | undefined
    isWrite?: boolean
    commitLike?: boolean
    wasCancelling?: boolean
  } = {},
): FailureOutcome {
  const { loss } = options
  if (loss === 'undone') return { phase: 'disconnected', message }
  if (loss && options.commitLike) {
    return {
      phase: 'unknown',
      message:
        'The connection dropped while this statement was committing. The transaction may or may not have been committed.',
    }
  }
  if (loss === 'maybe-applied') return { phase: 'unknown', message }
  if (loss && options.isWrite) {
    return {
      phase: 'unknown',
      message:
        'The connection dropped after this statement was sent. It may or may not have been applied.',
    }
  }
  if (loss) {
    return {
      phase: 'disconnected',
      message:
        'The connection dropped while this query was running. Nothing was changed by a read.',
    }
  }
  if (options.wasCancelling) return { phase: 'cancelled', message: CANCELLED_NOTE }
  return { phase: 'failed', message }
}

export function isBusyPhase(phase: QueryPhase): phase is BusyPhase {
  return phase === 'queued' || phase === 'running' || phase === 'cancelling'
}

/** Whether the run keeps other tabs from the connection's one primary session. */
export function holdsPrimary({ phase, aux }: QueryLifecycle): boolean {
  return (phase === 'running' || phase === 'cancelling') && !aux
}

export function cancelIsStuck({ phase, since }: QueryLifecycle, now: number): boolean {
  return phase === 'cancelling' && now - since >= CANCEL_STUCK_MS
}

const labels: Record<QueryPhase, string> = {
  idle: '',
  queued: 'Queued',
  running: 'Running',
  cancelling: 'Cancelling',
  succeeded: 'Done',
  failed: 'Failed',
  cancelled: 'Cancelled',
  disconnected: 'Disconnected',
  unknown: 'Outcome unknown',
}

export function phaseLabel(phase: QueryPhase): string {
  return labels[phase]
}

/** "12.3s", and from a minute on "1m 05s". */
export function formatElapsed(elapsedMs: number): string {
  const ms = Math.max(0, elapsedMs)
  if (ms < 60_000) return `${(ms / 1_000).toFixed(1)}s`
  const seconds = Math.floor(ms / 1_000)
  return `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`
}

function executionTimes(startedAt: number | undefined, now: number) {
  return startedAt === undefined ? {} : { startedAt, elapsedMs: now - startedAt }
}
