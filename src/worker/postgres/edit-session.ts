// How the staged edits of a grid run on a PostgreSQL session.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { GridEdit } from '../driver'
import { ReturningRefusedError, type EditSession } from '../edit-batch'
import type { PostgresSession } from './session'

// Of a row that its policy hides at once, and of a table whose rule puts the row elsewhere.
const RETURNING_REFUSED = ['42501', '0A000']

export function editSession(session: PostgresSession, edits: readonly GridEdit[]): EditSession {
  // A watched edit names its row by the key alone, so a change of somebody else must end the transaction.
  const isWatched = edits.some(({ watch }) => watch)
  const begin = isWatched ? 'BEGIN ISOLATION LEVEL REPEATABLE READ' : 'BEGIN'
  const run: EditSession['run'] = async (sql, params) => {
    const { rows, rowCount } = await session.run(sql === 'BEGIN' ? begin : sql, params)
    return { rows, changed: rowCount }
  }
  return {
    run,
    async insertReturning(sql, params, columns) {
      try {
        return await run(`${sql} RETURNING ${columns}`, params)
      } catch (error) {
        const isRefused = RETURNING_REFUSED.includes(errorInfoOf(error)?.code ?? '')
        throw isRefused ? new ReturningRefusedError('no row back', { cause: error }) : error
      }
    },
  }
}
