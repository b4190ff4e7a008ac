// How long may a program work on one answer? The clock stands still while it waits for the user, who may be at
// lunch.

export class WorkingTime {
  readonly #over = new AbortController()
  #leftMs: number
  #since = 0
  #timer: NodeJS.Timeout | undefined
  #pauses = 0

  constructor(limitMs: number) {
    this.#leftMs = limitMs
    this.#run()
  }

  /** Fires once the time is used up. */
  get isOver(): AbortSignal {
    return this.#over.signal
  }

  async pauseDuring<T>(wait: () => Promise<T>): Promise<T> {
    this.stop()
    try {
      return await wait()
    } finally {
      if (--this.#pauses === 0) this.#run()
    }
  }

  /** Stops the clock for good, once the program has ended. */
  stop(): void {
    if (this.#pauses++ > 0) return
    clearTimeout(this.#timer)
    this.#leftMs -= performance.now() - this.#since
  }

  #run(): void {
    this.#since = performance.now()
    this.#timer = setTimeout(() => this.#over.abort(), this.#leftMs)
    this.#timer.unref()
  }
}
