// Ends the session that a broken connection left at the server. Its transaction would keep its locks for
// hours, and the user's own next change would wait for them. The next connect does it.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorInfoOf } from '../../shared/errors/error-info'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { Row } from '../../shared/results/query-result'
import type { MysqlSession } from './session'

const END_CHECKS = 20
const END_CHECK_MS = 50

/**
 * How the server lists a session. After a restart another session may have the same id, but hardly the same
 * address.
 */
export interface ServerSide {
  readonly id: number
  readonly address: string
}

export class LeftoverSession {
  #left: (ServerSide & { readonly of: ConnectionConfig; readonly mayCommit: boolean }) | undefined

  /** To be called before the session is given up. */
  note(of: ConnectionConfig, at: ServerSide | undefined, mayCommit: boolean): void {
    this.#left = at && { ...at, of, mayCommit }
  }

  /**
   * Never fails: the server may have noticed by itself, or forbid it. What may be a commit is left to
   * finish.
   */
  async end(config: ConnectionConfig, on: MysqlSession): Promise<void> {
    const left = this.#left
    this.#left = undefined
    if (!left || !isSameLogin(left.of, config)) return
    const idle = left.mayCommit ? ` AND command = 'Sleep'` : ''
    try {
      for (let check = 0; check < END_CHECKS; check++) {
        const { rows } = await on.run(
          `SELECT id FROM information_schema.processlist WHERE id = $1 AND host = $2${idle}`,
          [left.id, left.address],
        )
        if (rows.length === 0) return
        if (check === 0) await on.run(`KILL ${left.id}`)
        await new Promise((resolve) => setTimeout(resolve, END_CHECK_MS)) // it undoes its changes
      }
    } catch {
      // The server frees the locks when it notices the broken connection.
    }
  }
}

function isSameLogin(one: ConnectionConfig, other: ConnectionConfig): boolean {
  // Behind a tunnel, host and port are new each time.
  return one.id === other.id && one.user === other.user && one.database === other.database
}

/**
 * Asks for the version, which every connect needs, and notes the SQL mode of this session and how the server lists
 * it. Some servers that only speak like MySQL have no such list.
 */
export async function whoAnswers(session: MysqlSession): Promise<Row> {
  const { rows } = await session.run(WHO_ANSWERS).catch((error: unknown) => {
    if (!isServerAnswer(errorInfoOf(error))) throw error
    return session.run('SELECT VERSION()')
  })
  const [answer = []] = rows
  const [, id, address, sqlMode] = answer
  // Behind a proxy the numbers differ, and it may have given the server's session to somebody else by now.
  const isDirect = Number(id) === session.threadId && typeof address === 'string'
  session.serverSide = isDirect ? { id: session.threadId, address } : undefined
  session.sqlMode = isDirect && typeof sqlMode === 'string' ? sqlMode : undefined
  return answer
}

const WHO_ANSWERS = `
  SELECT VERSION(), CONNECTION_ID(),
    (SELECT host FROM information_schema.processlist WHERE id = CONNECTION_ID()),
    @@SESSION.sql_mode`
