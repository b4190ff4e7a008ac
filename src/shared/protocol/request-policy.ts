// How long a worker request may stay unanswered, what stops it then, and when the worker has to be
// replaced because it holds up everything behind it.

import { MAX_TIMEOUT_MS } from '../max-timeout'
import type { WorkerRequestInput, WorkerRequestKind } from './worker-request'

/** Lets an OpenSearch request fail by its own timeout before we give it up. */
export const OS_DEADLINE_SLACK_MS = 10_000

const DEFAULT_DEADLINE_MS = 120_000

const deadlines: Partial<Record<WorkerRequestKind, number | null>> = {
  // As long as the user lets them run:
  query: null,
  sidebandQuery: null,
  explain: null,
  commitEditBatch: null,
  safeRunStart: null,
  // A COMMIT waits for deferred constraints and for a standby, and what is sent after it waits behind it:
  beginTxn: null,
  commitTxn: null,
  rollbackTxn: null,
  safeRunFinish: null,
  safeRunUndoLast: null,
  applyDdl: null,
  importRun: null,
  exportQuery: null,
  exportRows: null,
  sqliteBackup: null,
  redisBulkDelete: null,
  redisDeleteByPattern: null,
  redisAnalyze: null,

  ping: 5_000,
  disconnect: 15_000,
  cancel: 15_000,
  setStatementTimeout: 15_000,
  connect: 60_000,
  compareQuery: 90_000,
  introspect: 180_000,
}

// When one of these requests hangs, it blocks all that wait behind it in the worker. The Safe Run
// kinds are left out: replacing the worker would throw away the changes that the user is reviewing.
const exclusiveKinds: ReadonlySet<string> = new Set<WorkerRequestKind>([
  'query',
  'explain',
  'commitEditBatch',
  'applyDdl',
  'importRun',
  'exportQuery',
  'beginTxn',
  'commitTxn',
  'rollbackTxn',
  'sidebandQuery',
  'aiQuery',
  'connect',
  'disconnect',
])

/** Returns how long a request may stay unanswered, in milliseconds; null when it may run for ever. */
export function ipcDeadlineMs(
  kind: string,
  request?: { readonly timeoutMs?: number | undefined },
): number | null {
  if (kind === 'osRequest' || kind === 'osSearch' || kind === 'osSql') {
    const ownTimeout = request?.timeoutMs ?? 0
    if (ownTimeout <= 0) return DEFAULT_DEADLINE_MS
    return Math.min(ownTimeout + OS_DEADLINE_SLACK_MS, MAX_TIMEOUT_MS)
  }
  const deadline = Object.hasOwn(deadlines, kind) ? deadlines[kind as WorkerRequestKind] : undefined
  return deadline === undefined ? DEFAULT_DEADLINE_MS : deadline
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

export function holdsExclusiveLane(kind: string): boolean {
  return exclusiveKinds.has(kind)
}

/** How long to wait before the worker is started again, after a wait of `currentMs` (0 at first). */
export function nextBackoffMs(currentMs: number, baseMs = 250, maxMs = 10_000): number {
  return Math.min(currentMs === 0 ? baseMs : currentMs * 2, maxMs)
}
