// When may the handler of a request start? Each database session takes one statement at a time, and what
// was meant for one connection must never run on the next.

import type { WorkerRequestKind } from '../shared/protocol/worker-request'

type Lane = 'lifecycle' | 'primary' | 'aux'

const lanes: Partial<Record<WorkerRequestKind, Lane>> = {
  connect: 'lifecycle',
  disconnect: 'lifecycle',
  setStatementTimeout: 'lifecycle',

  query: 'primary',
  commitEditBatch: 'primary',
  applyDdl: 'primary',
  importRun: 'primary',
  explain: 'primary',
  beginTxn: 'primary',
  commitTxn: 'primary',
  rollbackTxn: 'primary',
  safeRunStart: 'primary',
  safeRunFinish: 'primary',
  safeRunUndoLast: 'primary',
  exportQuery: 'primary',

  sidebandQuery: 'aux',
  aiQuery: 'aux',
}

// These start at once: they act on what already runs, or use sessions of their own.
const immediate: ReadonlySet<WorkerRequestKind> = new Set<WorkerRequestKind>([
  'cancel',
  'connectCancel',
  'ping',
  'testConnect',
  'compareQuery',
  'compareSchema',
  'compareCancel',
])

export function runsOnPrimary(kind: WorkerRequestKind): boolean {
  return lanes[kind] === 'primary'
}

export class StaleRequestError extends Error {
  override readonly name = 'StaleRequestError'

  constructor(kind: WorkerRequestKind) {
    super(`${kind} was not run: the connection changed before it started`)
  }
}

export class RequestScheduler {
  // For each lane, a promise that settles when all that was queued on it has ended. It never fails.
  readonly #tails: Record<Lane, Promise<unknown>> = {
    lifecycle: Promise.resolve(),
    primary: Promise.resolve(),
    aux: Promise.resolve(),
  }
  #epoch = 0 // counts the connects and disconnects that were queued

  /**
   * Runs the handler in its turn and returns its outcome. Fails with a StaleRequestError when the
   * connection changed before that.
   */
  async run<Outcome>(kind: WorkerRequestKind, handler: () => Promise<Outcome>): Promise<Outcome> {
    if (immediate.has(kind)) return handler()
    const lane = lanes[kind]
    if (lane === 'lifecycle') {
      if (kind !== 'setStatementTimeout') this.#epoch++
      return this.#queue(lane, handler)
    }
    const epoch = this.#epoch
    const connectionChanges = this.#tails.lifecycle // only those that were queued before
    const start = async () => {
      await connectionChanges
      if (epoch !== this.#epoch) throw new StaleRequestError(kind)
      return handler()
    }
    return lane ? this.#queue(lane, start) : start()
  }

  #queue<Outcome>(lane: Lane, step: () => Promise<Outcome>): Promise<Outcome> {
    const outcome = this.#tails[lane].then(step)
    this.#tails[lane] = outcome.catch(() => {})
    return outcome
  }
}
