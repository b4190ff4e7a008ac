// How long a worker request may stay unanswered, what stops it then, and when the worker has to be
// replaced because it holds up everything behind it.

import { MAX_TIMEOUT_MS } from '../max-timeout'
import { requestFacts } from './request-facts'
import type { WorkerRequestInput, WorkerRequestKind } from './worker-request'

/** Lets an OpenSearch request fail by its own timeout before we give it up. */
export const OS_DEADLINE_SLACK_MS = 10_000

const DEFAULT_DEADLINE_MS = 120_000

/**
 * Returns how long a request may stay unanswered, in milliseconds; null when it may run for ever. `timeoutMs`: after
 * which it fails by itself.
 */
export function ipcDeadlineMs(
  kind: WorkerRequestKind,
  request?: { readonly timeoutMs?: number | undefined },
): number | null {
  if (kind === 'osRequest' || kind === 'osSearch' || kind === 'osSql') {
    const ownTimeout = request?.timeoutMs ?? 0
    if (ownTimeout <= 0) return DEFAULT_DEADLINE_MS
    return Math.min(ownTimeout + OS_DEADLINE_SLACK_MS, MAX_TIMEOUT_MS)
  }
  const { deadlineMs = DEFAULT_DEADLINE_MS } = requestFacts[kind]
  if (deadlineMs !== null && (kind === 'connect' || kind === 'testConnect')) {
    return deadlineMs + (request?.timeoutMs ?? 0)
  }
  return deadlineMs
}

/** The request that stops another one, to be sent under the given id; null when nothing does. */
export function cancelRequestFor(
  request: WorkerRequestInput,
  id: string,
): WorkerRequestInput | null {
  switch (request.kind) {
    case 'connect':
      return { kind: 'connectCancel', id }
    case 'query':
    case 'explain':
    case 'commitEditBatch':
    case 'applyDdl':
    case 'safeRunStart':
    case 'commitTxn':
    case 'safeRunFinish':
      return { kind: 'cancel', id }
    case 'introspect':
    case 'sidebandQuery':
      return { kind: 'cancelAux', id }
    case 'aiQuery':
      return { kind: 'cancelAux', id, runId: request.runId }
    case 'compareQuery':
      return { kind: 'compareCancel', id, runId: request.runId }
    case 'importRun':
      return { kind: 'importCancel', id, jobId: request.job.jobId }
    case 'osRequest':
    case 'osSearch':
    case 'osSql':
      return request.requestId ? { kind: 'osCancel', id, requestId: request.requestId } : null
    // A scan or a command of Redis is missing here: a cancel would not stop it, but whatever else runs there.
    case 'redisAnalyze':
    case 'redisDeleteByPattern':
    case 'redisBulkDelete':
      return { kind: 'redisCancel', id }
    default:
      return null
  }
}

/** Whether a request of this kind that hangs blocks all that wait behind it in the worker, which is then replaced. */
export function holdsExclusiveLane(kind: WorkerRequestKind): boolean {
  const { starts, sparesWorker } = requestFacts[kind]
  return starts !== 'beside' && starts !== 'atOnce' && !sparesWorker
}

/** How long to wait before the worker is started again, after a wait of `currentMs` (0 at first). */
export function nextBackoffMs(currentMs: number, baseMs = 250, maxMs = 10_000): number {
  return Math.min(currentMs === 0 ? baseMs : currentMs * 2, maxMs)
}
