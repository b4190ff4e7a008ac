// How does a statement of PostgreSQL stop that was cancelled, and has the server heard of it? Cancels, and the
// question whether a session still works, take a connection of their own, since the session's may be dead.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer } from '../../shared/errors/server-answer'
import { CancelFailedError } from '../driver'
import { settledWithin } from '../settled-within'
import { hungUp } from '../statement-refusals'
import { dial, requestCancel } from './dial'
import type { PostgresSession } from './session'
import type { Statement } from './statement'

/** What cancelling needs of the connection, which changes with every connect. */
export interface CancelledConnection {
  config(): ConnectionConfig
  /** Undefined when the connection is closed. */
  usesTls(): boolean | undefined
  cancelTimeoutMs(): number
  closeTimeoutMs(): number
  /** The session is dead. */
  lose(session: PostgresSession, reason: string): void
}

export class Cancelling {
  constructor(private readonly connection: CancelledConnection) {}

  /** Until the server has taken the cancel, the session sends nothing that it could hit by mistake. */
  cancel(target: PostgresSession): Promise<void> {
    const cancel = this.#sendCancel(target)
    target.awaitCancel(cancel)
    return cancel
  }

  /**
   * Whether a session lives until the work ends. It does as long as the server works for it, or bytes arrive: of a large
   * answer, much is still on its way when the server has long sent the last of it.
   */
  async livesUntil(session: PostgresSession, work: Promise<unknown>): Promise<boolean> {
    for (;;) {
      const { bytesRead } = session
      const isSilent = () => session.bytesRead === bytesRead
      if (await settledWithin(this.connection.closeTimeoutMs(), work)) return true
      // The answer may also come while we ask.
      if (isSilent() && !(await this.#isWorking(session)) && isSilent()) return false
    }
  }

  /** Whether the server still works for a session that does not answer. Asked in a session of its own. */
  async #isWorking({ backend, isPooled, dialed }: PostgresSession): Promise<boolean> {
    const allowTls = this.connection.usesTls()
    if (allowTls === undefined) return false
    const ask = async () => {
      const sameServer = { allowTls, address: dialed.address }
      const { client } = await dial(this.connection.config(), 'ketrel-aux', sameServer)
      try {
        const { rows } = await client.query(IS_WORKING, [backend?.pid])
        return isPooled || rows.length > 0 // behind a pooler, nobody knows the process
      } finally {
        void client.end().catch(() => {})
      }
    }
    const answer = ask().catch((error: unknown) => isServerAnswer(errorInfoOf(error)))
    return (await settledWithin(this.connection.cancelTimeoutMs(), answer)) && answer
  }

  async #sendCancel(target: PostgresSession): Promise<void> {
    const { connection } = this
    const statements = target.openStatements
    const { bytesRead } = target
    try {
      await requestCancel(connection.config(), target.dialed, connection.cancelTimeoutMs())
      for (const statement of statements) statement.cancel()
      void this.#expectEnd(target, statements)
    } catch (error) {
      const isUnanswered = error instanceof DOMException && error.name === 'TimeoutError'
      const isSilent = target.bytesRead === bytesRead
      if (isUnanswered && isSilent) this.#hangUp(target, connection.cancelTimeoutMs())
      console.error(`[ketrel] postgres cancel (${target.role}) failed:`, error)
      throw new CancelFailedError(errorText(error), { cause: error })
    }
  }

  /**
   * Watches whether the cancelled statements end. The cancel goes over a connection of its own, so the
   * session's may be dead, and its end would never be heard.
   */
  async #expectEnd(target: PostgresSession, cancelled: readonly Statement[]): Promise<void> {
    const isRunning = () => target.openStatements.some((statement) => cancelled.includes(statement))
    if ((await this.livesUntil(target, target.whenIdle())) || !isRunning()) return
    this.#hangUp(target, this.connection.closeTimeoutMs())
  }

  #hangUp(target: PostgresSession, silentMs: number): void {
    if (!target.holdsTransaction) this.connection.lose(target, hungUp(silentMs))
  }
}

// On a session that nothing has prepared, so that every name says by itself that the server's own is meant.
const IS_WORKING = `SELECT FROM pg_catalog.pg_stat_activity
  WHERE pid OPERATOR(pg_catalog.=) $1::pg_catalog.int4
    AND pg_catalog.left(state, 4) OPERATOR(pg_catalog.<>) 'idle'::pg_catalog.text`
