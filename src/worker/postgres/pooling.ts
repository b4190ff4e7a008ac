// Does a pooler stand before the server, and what does that rule out? Whatever stays behind on a session of
// the pool changes what other programs may do and see, even after we are gone.

import type { Pooling } from '../../shared/connections/pooling'
import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import type { PostgresSession } from './session'

const ROUNDS = 3

/**
 * A session that got another process than it was promised has a pooler before it. That one pools by
 * transaction when a session changes its process, or shares it with another open one.
 */
export async function findPooling(
  sessions: readonly PostgresSession[],
): Promise<Pooling | undefined> {
  if (!sessions.some(({ isPooled }) => isPooled)) return undefined
  const owners = new Map(sessions.map((session) => [session, session.backend?.pid]))
  for (let round = 0; round < ROUNDS; round++) {
    for (const session of sessions) {
      const { rows } = await session.run('SELECT pg_backend_pid()')
      const pid = rows[0]?.[0] as number
      const others = [...owners].filter(([other]) => other !== session)
      if (owners.get(session) !== pid || others.some(([, taken]) => taken === pid)) {
        return 'transaction'
      }
    }
  }
  return 'session'
}

/** Fails for a statement that would change a session which the next transaction may not get. */
export function refuseSessionStatement(sql: string): void {
  const word = NEEDS_SESSION.exec(sqlSkeleton(sql))?.[0].toUpperCase()
  if (word === undefined) return
  const instead =
    word === 'SET'
      ? ' SET LOCAL works within a transaction.'
      : ' Connect to the server itself for it.'
  throw new Error(
    `${word} was not sent. A pooler gives this connection another server session for each transaction, so ` +
      `it would not last, and would change what other programs get.${instead}`,
  )
}

const NEEDS_SESSION = /^(?:set(?! (?:local|transaction|constraints)\b)|listen)\b/
