// Keeps the newest journal of the page on disk. One write at a time; what arrives meanwhile replaces what
// waits, so that a slow disk never piles up copies of the user's work.

import { rm } from 'node:fs/promises'
import { ingestJournal } from './ingest-journal'
import { writeFileAtomicAsync } from '../files/write-file-atomic'

interface Job {
  readonly snapshot: unknown // null deletes the journal
  readonly durable: boolean
  readonly waiting: readonly ((isWritten: boolean) => void)[]
}

interface Listeners {
  log(message: string): void
  written(connectionId: string): void
}

export class JournalWriter {
  #next: Job | undefined
  #writing: Promise<void> | undefined
  #isClosed = false

  constructor(
    private readonly file: string,
    private readonly listeners: Listeners,
  ) {}

  /** Whether this snapshot, or one that replaced it, is on disk. */
  save(snapshot: unknown, durable: boolean): Promise<boolean> {
    if (this.#isClosed) return Promise.resolve(false)
    return new Promise((resolve) => {
      const { durable: isUrgent = false, waiting = [] } = this.#next ?? {}
      this.#next = { snapshot, durable: durable || isUrgent, waiting: [...waiting, resolve] }
      this.#writing ??= this.#writeAll()
    })
  }

  /** Resolves when all snapshots received so far are written. */
  async settled(): Promise<void> {
    await this.#writing
  }

  async close(): Promise<void> {
    this.#isClosed = true
    for (const answer of this.#next?.waiting ?? []) answer(false)
    this.#next = undefined
    await this.#writing
  }

  async #writeAll(): Promise<void> {
    while (this.#next) {
      const job = this.#next
      this.#next = undefined
      const isWritten = await this.#write(job).catch((error: Error) => {
        this.listeners.log(`could not write the recovery snapshot: ${error.message}`)
        return false
      })
      for (const answer of job.waiting) answer(isWritten)
    }
    this.#writing = undefined
  }

  async #write({ snapshot, durable }: Job): Promise<boolean> {
    if (snapshot === null) {
      await rm(this.file, { force: true })
      return true
    }
    const ingested = ingestJournal(snapshot)
    if (!ingested) {
      this.listeners.log(
        'refused a recovery snapshot that is not a journal; the previous one stays',
      )
      return false
    }
    const { journal, text, notes } = ingested
    if (notes.length > 0) {
      this.listeners.log(`recovery snapshot saved without: ${notes.join('; ')}`)
    }
    await writeFileAtomicAsync(this.file, text, { durable })
    this.listeners.written(journal.connectionId)
    return true
  }
}
