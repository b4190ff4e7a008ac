// Does a pooler stand before the server, and what does that rule out? Whatever stays behind on a session of
// the pool changes what other programs may do and see, even after we are gone.

import type { Pooling } from '../../shared/connections/pooling'
import { errorText } from '../../shared/errors/error-text'
import { heldInSession } from '../../shared/sql/held-in-session'
import { SET_CONFIG_LASTS } from '../../shared/sql/set-config-lasts'
import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import type { PostgresSession } from './session'

const ROUNDS = 3

/**
 * Returns how the pooler works; undefined without one. It pools by transaction when a session changes its
 * server process, or shares it with another open session.
 */
export async function findPooling(
  sessions: readonly PostgresSession[],
): Promise<Pooling | undefined> {
  if (!sessions.some(({ isPooled }) => isPooled)) return undefined
  const owners = new Map(sessions.map((session) => [session, session.backend?.pid]))
  for (let round = 0; round < ROUNDS; round++) {
    for (const session of sessions) {
      const { rows } = await session.ask('SELECT pg_backend_pid()')
      const pid = rows[0]?.[0] as number
      const others = [...owners].filter(([other]) => other !== session)
      if (owners.get(session) !== pid || others.some(([, taken]) => taken === pid)) {
        return 'transaction'
      }
    }
  }
  return 'session'
}

/** Fails when the pooler lends its sessions for single statements: nothing that belongs together could be saved. */
export async function assertKeepsTransactions(session: PostgresSession): Promise<void> {
  try {
    await session.run('BEGIN')
    await session.run('ROLLBACK')
  } catch (cause) {
    throw new Error(
      `The pooler refuses transactions, and Ketrel cannot work without them: ${errorText(cause)}. ` +
        'Connect to the server itself, or let the pooler pool by transaction or session.',
      { cause },
    )
  }
}

/** Fails for a statement that would leave something in a session which the next transaction may not get. */
export function refuseSessionStatement(sql: string): void {
  const skeleton = sqlSkeleton(sql)
  const found = LEAVES_BEHIND.find(({ finds }) => finds.test(skeleton))
  const holds = heldInSession(sql, 'postgres').some(({ isReleased }) => !isReleased)
  const { what, instead = 'Connect to the server itself for it.' } = found ?? (holds ? HELD : {})
  if (what === undefined) return
  throw new Error(
    `${what} was not sent. A pooler gives this connection another server session for each transaction, so ` +
      `it would not last, and would change what other programs get. ${instead}`,
  )
}

interface LeftBehind {
  readonly what: string
  readonly instead?: string
}

const SET_LOCAL = 'SET LOCAL works within a transaction.'
const HELD: LeftBehind = {
  what: 'What makes a temporary table or a lasting lock',
  instead: 'Within a transaction, ON COMMIT DROP and pg_advisory_xact_lock work.',
}
const LEAVES_BEHIND: readonly (LeftBehind & { readonly finds: RegExp })[] = [
  { what: 'SET', finds: /^set(?! (?:local|transaction|constraints)\b)/, instead: SET_LOCAL },
  {
    what: 'set_config()',
    finds: new RegExp(String.raw`\b${SET_CONFIG_LASTS}`),
    instead: SET_LOCAL,
  },
  { what: 'LISTEN', finds: /^listen\b/ },
  { what: 'RESET', finds: /^reset\b/ },
  { what: 'DISCARD', finds: /^discard\b/ },
  { what: 'PREPARE', finds: /^prepare (?!transaction\b)/ },
  { what: 'A cursor WITH HOLD', finds: /^declare\b.*\bwith hold\b/ },
]
