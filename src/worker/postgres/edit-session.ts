// How the staged edits of a grid run on a PostgreSQL session.

import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import type { GridEdit } from '../driver'
import { ReturningRefusedError, type EditSession, type RunResult } from '../edit-batch'
import type { PostgresSession } from './session'
import type { InnerStatement } from './statement'

// The codes when a row policy hides the new row, when a rule puts it elsewhere, when somebody has dropped one of its
// columns, and on servers that only speak like PostgreSQL.
const RETURNING_REFUSED = ['42501', '0A000', '42703', '42601']

export function editSession(session: PostgresSession, edits: readonly GridEdit[]): EditSession {
  // A watched edit names its row by the key alone, so a change of somebody else must end the transaction.
  const isWatched = edits.some(({ watch }) => watch)
  const begin = isWatched ? 'BEGIN ISOLATION LEVEL REPEATABLE READ' : 'BEGIN'
  let givesBack = true
  let ahead: SentAhead | undefined

  const run: EditSession['run'] = async (sql, params) => {
    const text = sql === 'BEGIN' ? begin : sql
    if (!isWatched && /^(?:BEGIN|SAVEPOINT)\b/.test(text)) {
      const all = edits.map(({ sql, params, returning }) => ({
        sql: returning && givesBack ? withReturning(sql, returning) : sql,
        params,
      }))
      const lookups = edits.flatMap(({ changedRows }) => (givesBack && changedRows) || [])
      ahead = await sendAhead(session, [{ sql: text }, ...all, ...lookups])
    }
    if (ahead?.isNext(text)) return ahead.answer()
    const { rows, rowCount } = await session.run(text, params)
    return { rows, changed: rowCount }
  }
  const refuse = (cause: unknown) => {
    givesBack = false
    return new ReturningRefusedError('no row back', { cause })
  }
  return {
    run,
    isCancelled: () => session.isCancelled,
    async insertReturning({ sql, params, returning }) {
      try {
        return await run(withReturning(sql, returning), params)
      } catch (error) {
        const isRefused = RETURNING_REFUSED.includes(errorInfoOf(error)?.code ?? '')
        throw isRefused ? refuse(error) : error
      }
    },
    async readChanged({ sql, params }) {
      try {
        return (await run(sql, params)).rows
      } catch (error) {
        const isStopped = session.isCancelled || error instanceof ConnectionLostError
        throw isStopped ? error : refuse(error) // it has ended the transaction
      }
    },
  }
}

function withReturning(sql: string, columns: string): string {
  return `${sql} RETURNING ${columns}`
}

interface SentAhead {
  /** Whether this is the statement whose answer comes next. */
  isNext(sql: string): boolean
  answer(): RunResult
}

/**
 * Sends all statements at once. One by one, the rows on a distant server would stay locked for as many
 * round trips.
 */
async function sendAhead(
  session: PostgresSession,
  statements: readonly InnerStatement[],
): Promise<SentAhead> {
  const { outcomes, error } = await session.runAll(statements)
  let next = 0
  return {
    isNext: (sql) => statements[next]?.sql === sql,
    answer() {
      const outcome = outcomes[next++]
      if (!outcome) throw error
      return { rows: outcome.rows, changed: outcome.rowCount }
    },
  }
}
