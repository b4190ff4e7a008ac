// How the staged edits of a grid run on a MySQL session.

import { beforeSending, ConnectionLostError } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import type { RowLookup } from '../../shared/edits/edit-batch'
import type { GridEdit } from '../driver'
import type { EditSession } from '../edit-batch'
import { EditsTogether, withReturning } from './edits-together'
import type { MysqlSession } from './session'
import { isStrict, strictRun, withStrictMode } from './strict-edits'

const UNKNOWN_SYNTAX = 1064
// Old servers do not know RETURNING, it wants the right to read, and somebody may have dropped a column.
const RETURNING_REFUSED = [UNKNOWN_SYNTAX, 1142, 1143, 1054]

/**
 * Saves edits on a session whose settings are changed for that. On a distant server each statement is felt, so the one
 * that restores them also commits.
 */
export async function savingEdits<Outcome>(
  session: MysqlSession,
  all: readonly GridEdit[],
  save: (edits: EditSession) => Promise<Outcome>,
): Promise<Outcome> {
  const mode = session.sqlMode ?? (await beforeSending(() => readMode(session)))
  // START TRANSACTION would end the user's LOCK TABLES.
  const { txnState } = session
  const isOwnTransaction = txnState === 'none' && session.savesAtOnce
  const changes = [
    ...(isStrict(mode) ? [] : ['sql_mode = $1']),
    ...(isOwnTransaction ? ['autocommit = $2'] : []),
  ]
  let isChanged = false
  const change = async (sqlMode: string, autocommit: 0 | 1) => {
    if (changes.length > 0) {
      await session.run(`SET SESSION ${changes.join(', ')}`, [sqlMode, autocommit])
    }
    isChanged = autocommit === 0
  }
  const restore = async () => {
    await change(mode, 1)
    if (session.serverSide) session.sqlMode = mode // behind a proxy, the next statement may have another session
  }
  const undoRest = async () => {
    if (isOwnTransaction && session.txnState === 'active') await session.run('ROLLBACK')
  }
  await beforeSending(() => change(withStrictMode(mode), 0))
  const together = new EditsTogether(session, all)
  const runStrictly = strictRun(session, mode, together.run)
  try {
    return await save(
      editSession(session, together, async (sql, params) => {
        if (sql === 'BEGIN') return nothing
        if (sql !== 'COMMIT' || !isOwnTransaction) return runStrictly(sql, params)
        await restore() // this commits
        return nothing
      }),
    )
  } finally {
    if (isChanged)
      await undoRest()
        .then(restore)
        .catch(() => {}) // a lost connection took them with it
  }
}

async function readMode(session: MysqlSession): Promise<string> {
  const { rows } = await session.run('SELECT @@SESSION.sql_mode')
  return String(rows[0]?.[0] ?? '')
}

const nothing = { changed: 0, rows: [] }

function editSession(
  session: MysqlSession,
  together: EditsTogether,
  run: EditSession['run'],
): EditSession {
  /** Reading it fails where the account may not, which is no reason to undo the edits. */
  const read = async ({ sql, params }: RowLookup) => {
    try {
      return (await run(sql, params)).rows
    } catch (error) {
      if (error instanceof ConnectionLostError) throw error
      return []
    }
  }
  return {
    run,
    // What has run before the cancel comes first: some tables keep it.
    isCancelled: () => session.isCancelled && !together.hasAnswers,
    readChanged: read,

    async insertReturning({ sql, params, returning, newRow }) {
      if (session.knowsReturning) {
        try {
          const { rows } = await run(withReturning(sql, returning), params)
          return { rows, changed: rows.length }
        } catch (error) {
          const errno = errorInfoOf(error)?.errno ?? 0
          if (!RETURNING_REFUSED.includes(errno)) throw error
          session.knowsReturning = errno !== UNKNOWN_SYNTAX
        }
      }
      const { changed } = await run(sql, params)
      return { changed, rows: newRow ? await read(newRow) : [] }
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
