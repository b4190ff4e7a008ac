// How long is a silent session waited for that holds the user's transaction? Without a limit: the line may only have
// stalled, and hanging up would throw the transaction away.

import { CANCELLED_BY_USER, stoppedError } from './statement-refusals'

export class PatientWait {
  #giveUp: (() => void) | undefined

  /** Ends with the answer, with the socket, which fails it, or with a cancel. Nothing else is sent before that. */
  async until(answer: Promise<unknown>): Promise<void> {
    const cancelled = new Promise<never>((_resolve, reject) => {
      this.#giveUp = () => reject(stoppedError(CANCELLED_BY_USER))
    })
    try {
      await Promise.race([answer, cancelled])
    } finally {
      this.#giveUp = undefined
    }
  }

  /** False when nobody waits. */
  cancel(): boolean {
    const giveUp = this.#giveUp
    giveUp?.()
    return giveUp !== undefined
  }
}
