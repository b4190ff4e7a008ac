// Stops one read beside the user's statements by its id, and nothing else that runs or waits there. A read counts
// from the moment its request arrives, so that one which still waits for its turn never starts.

import type { WorkerRequest } from '../shared/protocol/worker-request'
import { CANCELLED_BY_USER } from './statement-refusals'

const CANCEL_AGAIN_MS = 100

export class SideReads {
  readonly #stops = new Map<string, AbortController>()

  arrive(request: WorkerRequest): void {
    if (request.kind !== 'aiQuery' || request.runId === undefined) return
    this.#stops.set(request.runId, new AbortController())
  }

  leave(request: WorkerRequest): void {
    if (request.kind === 'aiQuery' && request.runId !== undefined) this.#stops.delete(request.runId)
  }

  signalOf(runId: string | undefined): AbortSignal | undefined {
    return runId === undefined ? undefined : this.#stops.get(runId)?.signal
  }

  /** False when there is no such read any more. */
  stop(runId: string): boolean {
    const stop = this.#stops.get(runId)
    stop?.abort(new Error(CANCELLED_BY_USER))
    return stop !== undefined
  }
}

/**
 * Runs a read that the signal can stop. `cancel` is called until the read has ended, since between two
 * steps of the read there is nothing to stop.
 */
export async function untilStopped<Outcome>(
  signal: AbortSignal | undefined,
  cancel: () => Promise<unknown>,
  read: () => Promise<Outcome>,
): Promise<Outcome> {
  if (!signal) return read()
  signal.throwIfAborted()
  let isOver = false
  const stop = async () => {
    while (!isOver) {
      await cancel().catch(() => {}) // tried again
      await new Promise((resolve) => setTimeout(resolve, CANCEL_AGAIN_MS))
    }
  }
  const onAbort = () => void stop()
  signal.addEventListener('abort', onAbort)
  try {
    return await read()
  } finally {
    isOver = true
    signal.removeEventListener('abort', onAbort)
  }
}
