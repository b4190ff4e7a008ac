// Changes that are kept together or undone together. They get a transaction of their own or, when the user
// has one open, a savepoint within it: then the user's transaction stays open, with them or without them.

import { errorInfoOf } from '../../shared/errors/error-info'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { PostgresSession } from './session'
import type { InnerStatement, Outcome } from './statement'

const UNDO_ATTEMPTS = 3

export class AtomicChange {
  /** A COMMIT is on its way, or the connection broke before it was answered. */
  mayBeCommitted = false

  private constructor(
    private readonly session: PostgresSession,
    private readonly savepoint: string | undefined,
    readonly outcomesAlong: readonly Outcome[],
  ) {}

  /** What is to run first `along` with it goes in the same message. */
  static async begin(
    session: PostgresSession,
    savepoint: string,
    along: readonly InnerStatement[] = [],
  ): Promise<AtomicChange> {
    const isNested = session.txnState !== 'none'
    const sql = isNested ? `SAVEPOINT ${savepoint}` : 'BEGIN'
    const { outcomes, error } = await session.runAll([{ sql }, ...along])
    const change = new AtomicChange(session, isNested ? savepoint : undefined, outcomes.slice(1))
    if (error === undefined) return change
    if (outcomes.length > 0) await change.undoQuietly()
    throw error
  }

  /** Within a transaction that was open before. */
  get isNested(): boolean {
    return this.savepoint !== undefined
  }

  /** When it fails, the change is still to be undone. */
  async keep(): Promise<void> {
    if (this.savepoint !== undefined) {
      await this.session.run(`RELEASE SAVEPOINT ${this.savepoint}`)
      return
    }
    this.mayBeCommitted = true
    try {
      await commit(this.session)
      this.mayBeCommitted = false
    } catch (error) {
      this.mayBeCommitted = !isServerAnswer(errorInfoOf(error))
      throw error
    }
  }

  async undo(): Promise<void> {
    await insistently(async () => {
      if (this.savepoint !== undefined) {
        await this.session.run(`ROLLBACK TO SAVEPOINT ${this.savepoint}`)
        await this.session.run(`RELEASE SAVEPOINT ${this.savepoint}`)
      } else if (this.session.txnState !== 'none') await this.session.run('ROLLBACK')
    })
  }

  /**
   * Undoes the changes after another failure, which is the one to report. An error here means a dead
   * connection, and that undoes them too.
   */
  async undoQuietly(): Promise<void> {
    await this.undo().catch(() => {})
  }
}

/** Repeats an undo that fails: a late cancel of the statement before may have hit it. */
export async function insistently(undo: () => Promise<unknown>): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      await undo()
      return
    } catch (error) {
      if (attempt === UNDO_ATTEMPTS || !isServerAnswer(errorInfoOf(error))) throw error
    }
  }
}

/** The server answers the COMMIT of a failed transaction with a rollback, and not with an error. */
export async function commit(session: PostgresSession): Promise<void> {
  const { command } = await session.run('COMMIT')
  if (command === 'ROLLBACK') throw new NothingCommittedError()
}

class NothingCommittedError extends Error {
  readonly code = '25P02' // what the server answers to anything else in such a transaction
  constructor() {
    super('the transaction had failed before, so the server rolled it back and committed nothing')
  }
}
