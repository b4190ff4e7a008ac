// Connecting and disconnecting happen one at a time, in the order asked for, and every other request
// waits until none of them is left.

export class SessionGate {
  #chain: Promise<unknown> = Promise.resolve()
  #inFlight = 0

  /** Runs the change after the earlier ones, whether those succeeded or not. */
  serialize<Outcome>(change: () => Promise<Outcome>): Promise<Outcome> {
    this.#inFlight++
    const outcome = this.#chain.then(change)
    const finished = () => {
      this.#inFlight--
    }
    this.#chain = outcome.then(finished, finished)
    return outcome
  }

  get isSettled(): boolean {
    return this.#inFlight === 0
  }

  /** What met a lost connection is sent again before those who wait here: it was asked for earlier. */
  async settled(): Promise<void> {
    while (!this.isSettled) {
      await this.#chain
      await new Promise(setImmediate)
    }
  }
}
