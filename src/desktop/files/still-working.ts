// Signs of life of a file process. Whoever waits for it gives it up when it says nothing for a while, so what
// takes many calls of the disk says between them that the disk still answers.

/** How long one call of the disk may take before its drive counts as silent, also on a busy machine. */
export const ANSWER_WITHIN_MS = 5_000

/** Writing down what the system has only in memory takes long on a slow drive that works. */
export const FLUSH_WITHIN_MS = 30_000

const TELL_EVERY_MS = 100

export interface Working {
  readonly kind: 'working'
  readonly withinMs: number // the next sign comes within this time, or never
  readonly mayBeDone?: boolean // what comes now takes effect even if nobody waits for it any more
}

/** Milliseconds that all processes of the machine count alike, whatever its clock says. */
export function sharedClock(): number {
  return Number(process.hrtime.bigint() / 1_000_000n)
}

let tell: ((sign: Working) => void) | undefined
let lastAt = 0
let toldAt = 0
let toldWithinMs = ANSWER_WITHIN_MS

/** Begins a piece of work. Outside of a file process nobody listens, and nothing is given up. */
export function beginWork(listener: (sign: Working) => void): void {
  tell = listener
  lastAt = performance.now()
  sign(ANSWER_WITHIN_MS)
}

/**
 * Says that the disk has answered, and how long its next call may take. Throws when it took too long: the user
 * has then been told that nothing was done.
 */
export function stillWorking(withinMs = ANSWER_WITHIN_MS): void {
  if (!tell) return
  const now = performance.now()
  if (now - lastAt > toldWithinMs) throw new SilentError()
  lastAt = now
  if (withinMs !== toldWithinMs || now - toldAt > TELL_EVERY_MS) sign(withinMs)
}

/** The same before the step that puts a file into its place, after which nothing can be taken back. */
export function beforeLastStep(): void {
  stillWorking()
  sign(FLUSH_WITHIN_MS, true)
}

function sign(withinMs: number, mayBeDone = false): void {
  toldAt = lastAt
  toldWithinMs = withinMs
  tell?.({ kind: 'working', withinMs, ...(mayBeDone && { mayBeDone }) })
}

/** The drive that a path lies on doesn't answer. */
export class SilentError extends Error {
  readonly code = 'ESILENT'

  constructor(
    path = 'The drive',
    readonly mayBeDone = false,
  ) {
    const after = mayBeDone ? ' It was being saved, and may hold the new text or the old one.' : ''
    super(
      `${path} doesn't answer. It may lie on a drive or network share that is disconnected.${after}`,
    )
  }
}
