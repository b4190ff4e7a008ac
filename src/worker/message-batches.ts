// Hands on the messages of a channel in batches. A channel may be faster than anyone can read, so a batch has
// a limit, and says how many messages it left out.

const FLUSH_MS = 50
const BATCH_MAX = 200

export class MessageBatches<Message> {
  listener: ((message: Message) => void) | undefined
  #waiting: Message[] = []
  #dropped = 0
  #flushTimer: NodeJS.Timeout | undefined

  /** `droppedNotice` makes the message that says how many were left out. */
  constructor(private readonly droppedNotice: (count: string) => Message) {}

  add(message: Message): void {
    if (this.#waiting.length < BATCH_MAX) this.#waiting.push(message)
    else this.#dropped++
    this.#flushSoon()
  }

  /** One that is never left out. */
  addNotice(notice: Message): void {
    this.#waiting.push(notice)
    this.#flushSoon()
  }

  /** Drops the waiting messages, for which nobody listens any more. */
  clear(): void {
    clearTimeout(this.#flushTimer)
    this.#flushTimer = undefined
    this.#waiting = []
    this.#dropped = 0
  }

  #flushSoon(): void {
    this.#flushTimer ??= setTimeout(() => this.#flush(), FLUSH_MS).unref()
  }

  #flush(): void {
    const messages = this.#waiting
    if (this.#dropped > 0) messages.push(this.droppedNotice(this.#dropped.toLocaleString('en-US')))
    this.clear()
    for (const message of messages) this.listener?.(message)
  }
}
