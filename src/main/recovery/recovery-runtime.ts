// Unsaved work on its way through a crash: the page's journal is written while the page lives, set aside
// when it is gone, and handed to the next page, until the user has the work back or does not want it.

import { rmSync } from 'node:fs'
import type { LaunchRecoveryInfo } from '../../shared/recovery/recovery-journal'
import { JournalWriter } from './journal-writer'
import {
  keepAsRestored,
  liveJournalFile,
  liveJournalHasEdits,
  markOffered,
  readPending,
  removeRemains,
  removePending,
  stageJournal,
} from './pending-journals'
import { judgePreviousExit, removeMarker, writeMarker, type PreviousExit } from './session-marker'

export interface RunStart {
  readonly version: string
  readonly pid: number
  readonly now: number
  readonly updateRestart: boolean
}

export class RecoveryRuntime {
  #cause: LaunchRecoveryInfo['cause'] = null
  /** Whether the page died, or was closed over work that nobody was asked about. */
  #isPageLost = false
  #wasClosedUnasked = false
  #hasEnded = false
  /** The connections whose work is back in the page, but not yet in the journal that the page writes. */
  readonly #restoredUnwritten = new Set<string>()
  readonly #writer: JournalWriter

  constructor(
    private readonly dataFolder: string,
    private readonly log: (message: string) => void,
  ) {
    this.#writer = new JournalWriter(liveJournalFile(dataFolder), {
      log,
      written: (connectionId) => {
        if (this.#restoredUnwritten.delete(connectionId)) this.resolve(connectionId)
      },
    })
  }

  /**
   * Begins this run, and returns how the last one ended. Called once, by the process that holds the data folder.
   * Nothing that fails here stops the start.
   */
  start({ updateRestart, now, ...run }: RunStart): PreviousExit {
    const previous = judgePreviousExit(this.dataFolder, { updateRestart })
    if (previous.kind === 'unclean') this.#cause = 'exit'
    this.#try('mark the beginning of this run', () =>
      writeMarker(this.dataFolder, { ...run, startedAt: now }),
    )
    this.#try('clean up after previous runs', () => removeRemains(this.dataFolder, Date.now()))
    this.#setAside()
    return previous
  }

  /** Writes the page's journal. Null deletes it: the user has left on purpose. */
  save(snapshot: unknown, { durable = false }: { durable?: boolean } = {}): Promise<boolean> {
    return this.#writer.save(snapshot, durable)
  }

  pageDied(): void {
    this.#cause = 'renderer'
    this.#isPageLost = true
  }

  windowClosed({ wasAgreed, losesWork }: { wasAgreed: boolean; losesWork: boolean }): void {
    if (losesWork) this.#isPageLost = true
    this.#wasClosedUnasked = !wasAgreed
    if (wasAgreed && !this.#isPageLost) void this.save(null)
  }

  /** Returns the unsaved work for a page that begins. Any journal that is there now was left by a page that is gone. */
  async launchInfo({ hasLog }: { hasLog: boolean }): Promise<LaunchRecoveryInfo> {
    await this.#writer.settled()
    this.#setAside()
    this.#isPageLost = false
    this.#restoredUnwritten.clear()
    const journals = readPending(this.dataFolder, Date.now())
    const unclean = this.#cause !== null
    const announced = journals.filter(({ offered }) => unclean || !offered)
    for (const journal of announced) markOffered(this.dataFolder, journal, true)
    const announce = announced.map(({ connectionId }) => connectionId)
    return { unclean, cause: this.#cause, journals, announce, hasLog }
  }

  /** Forgets the work of one connection, or all of it, because it is restored or not wanted any more. */
  resolve(connectionId?: string): void {
    if (this.#hasEnded) return // what is set aside by now is newer than what the page meant
    removePending(this.dataFolder, connectionId)
    if (readPending(this.dataFolder, Date.now()).length === 0) this.#cause = null
  }

  /** Forgets restored work later: the old copy stays until the page has written a new one. */
  resolveOnceWritten(connectionId: string): void {
    this.#restoredUnwritten.add(connectionId)
  }

  /** Ends this run cleanly. Nothing is written after it. */
  async end(): Promise<void> {
    if (this.#isPageLost || this.#wasClosedUnasked) await this.#writer.settled()
    // The page's last report of what it would lose may not have reached us in time.
    if (this.#wasClosedUnasked && liveJournalHasEdits(this.dataFolder)) this.#isPageLost = true
    this.#hasEnded = true
    if (this.#isPageLost) {
      this.#setAside()
      this.#try('offer lost work again', () => this.#forgetOffers())
    }
    await this.#writer.close()
    if (!this.#isPageLost) {
      for (const connectionId of this.#restoredUnwritten) {
        keepAsRestored(this.dataFolder, connectionId, Date.now())
      }
    }
    rmSync(liveJournalFile(this.dataFolder), { force: true })
    removeMarker(this.dataFolder)
  }

  /** Marks all work as not offered yet: a page that died may have been handed work that the user never saw. */
  #forgetOffers(): void {
    for (const journal of readPending(this.dataFolder, Date.now())) {
      markOffered(this.dataFolder, journal, false)
    }
  }

  #setAside(): void {
    this.#try('set the recovery snapshot aside', () => stageJournal(this.dataFolder))
  }

  #try(purpose: string, act: () => void): void {
    try {
      act()
    } catch (error) {
      this.log(`could not ${purpose}: ${(error as Error).message}`)
    }
  }
}
