import type { ServerSession } from './server-session'

export interface SessionFilter {
  readonly search: string // looked for in the query, the user, the application, the address and the pid
  readonly database: string | null // null for all
  readonly showsIdle: boolean // a session that is idle within a transaction is shown always
  readonly showsCurrent: boolean
}

export function filterSessions(
  sessions: readonly ServerSession[],
  { search, database, showsIdle, showsCurrent }: SessionFilter,
): ServerSession[] {
  const wanted = search.trim().toLowerCase()
  return sessions.filter(
    (session) =>
      (showsCurrent || !session.isCurrent) &&
      (showsIdle || session.state !== 'idle') &&
      (database === null || session.database === database) &&
      [session.query, session.user, session.application, session.address, String(session.pid)].some(
        (text) => text?.toLowerCase().includes(wanted),
      ),
  )
}
