// Sets the user's role again after a rollback, which undoes SET ROLE too. The page still names that role,
// and the next statement may already be waiting here, so the session does it before it runs anything.

import { errorText } from '../../shared/errors/error-text'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import type { PostgresSession } from './session'

export class KeptRole {
  #setRoleSql: string | undefined // while a rollback may still undo it
  #mayBeUndone = false

  constructor(private readonly session: Pick<PostgresSession, 'run' | 'txnState'>) {}

  noteTaken(setRoleSql: string): void {
    this.#setRoleSql = this.session.txnState === 'none' ? undefined : setRoleSql
    this.#mayBeUndone = false
  }

  /** After ROLLBACK TO and … AND CHAIN a transaction is open as before, so its state tells nothing. */
  noteStatement(sql: string): void {
    if (this.#setRoleSql === undefined) return
    this.#mayBeUndone ||= /^(?:rollback|abort|commit|end)$/.test(leadingKeyword(sql))
  }

  /**
   * Sets the role again if it may be gone. Every statement fails until that succeeds or the user takes
   * another role, so that nothing runs with rights that nobody chose.
   */
  async restore(): Promise<void> {
    const sql = this.#setRoleSql
    const { txnState } = this.session
    if (sql === undefined || txnState === 'error') return
    if (txnState === 'active' && !this.#mayBeUndone) return
    try {
      await this.session.run(sql)
    } catch (cause) {
      const why = errorText(cause)
      throw new Error(`The statement was not sent: ${sql} could not be restored (${why}).`, {
        cause,
      })
    }
    this.noteTaken(sql)
  }
}
