// How the staged edits of a grid run on a MySQL session.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { EditSession } from '../edit-batch'
import type { MysqlSession } from './session'

// Old servers do not know RETURNING, and it wants the right to read.
const RETURNING_REFUSED = [1064, 1142, 1143]

export function editSession(
  run: EditSession['run'],
  isCancelled: EditSession['isCancelled'],
): EditSession {
  return {
    isCancelled,
    // The session commits nothing by itself, so its transaction needs no beginning.
    run: async (sql, params) => (sql === 'BEGIN' ? { changed: 0, rows: [] } : run(sql, params)),

    async insertReturning(sql, params, columns) {
      try {
        const { rows } = await run(`${sql} RETURNING ${columns}`, params)
        return { rows, changed: rows.length }
      } catch (error) {
        if (!RETURNING_REFUSED.includes(errorInfoOf(error)?.errno ?? 0)) throw error
      }
      const result = await run(sql, params)
      const isCounted = !columns.includes(',') && result.insertId !== undefined
      return isCounted ? { ...result, rows: [[result.insertId]] } : result
    },

    async savesAtOnce({ schema, name }) {
      const { rows } = await run(SAVES_AT_ONCE, [schema, name])
      return rows.length > 0
    },
  }
}

const SAVES_AT_ONCE = `
  SELECT 1 FROM information_schema.tables t JOIN information_schema.engines e ON e.engine = t.engine
  WHERE t.table_schema = $1 AND t.table_name = $2 AND e.transactions = 'NO'`

/** Runs changes that end with a COMMIT or ROLLBACK. START TRANSACTION would end the user's LOCK TABLES. */
export async function keepingTableLocks<Outcome>(
  session: MysqlSession,
  change: () => Promise<Outcome>,
): Promise<Outcome> {
  const { rows } = await session.run('SELECT @@SESSION.autocommit')
  if (session.txnState === 'active' || Number(rows[0]?.[0]) === 0) return change()
  await session.run('SET SESSION autocommit = 0')
  try {
    return await change()
  } finally {
    await session.run('SET SESSION autocommit = 1').catch(() => {}) // the connection is lost, and this with it
  }
}
