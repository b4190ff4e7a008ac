// Is a session still what it was when the user read about it? A number of a process tells little: its application
// goes on in the same session, and the server gives the number to others.

const MOMENTS = ['backend_start', 'xact_start', 'state_change'] as const

export type SessionMoments = Readonly<Record<(typeof MOMENTS)[number], string | null>>

/** Columns for a query on pg_stat_activity, exact and in no zone or style of the session. */
export const MOMENT_COLUMNS = MOMENTS.map(
  (name) => `to_char(${name} AT TIME ZONE 'UTC', 'YYYY-MM-DD HH24:MI:SS.US"+00"') AS ${name}`,
).join(', ')

export function momentsOf(row: Readonly<Record<string, unknown>>): SessionMoments {
  const moment = (name: string) => (typeof row[name] === 'string' ? row[name] : null)
  return {
    backend_start: moment('backend_start'),
    xact_start: moment('xact_start'),
    state_change: moment('state_change'),
  }
}

const HASTY_MS = 1_000

/**
 * What has to be the same when a listed session is ended. One that changes faster than anybody can click is
 * terminated as the session that it is, whatever it does by then.
 */
export function momentsToKeep(
  mode: 'cancel' | 'terminate',
  { moments, stateMs }: { readonly moments: SessionMoments; readonly stateMs: number | null },
): Partial<SessionMoments> {
  const { backend_start, xact_start, state_change } = moments
  if (mode === 'cancel') return { state_change }
  return { backend_start, ...((stateMs ?? 0) >= HASTY_MS && { xact_start }) }
}

const EQUALS = 'OPERATOR(pg_catalog.=)' // whatever operators the session's path leads to

/** Cancels or terminates the session in the statement that also looks whether these moments are the same. */
export function endingSql(
  mode: 'cancel' | 'terminate',
  pid: number,
  moments: Partial<SessionMoments>,
): string {
  // Some roles do not see the moments of others, and read no value both times.
  const same = Object.entries(moments).map(
    ([name, at]) => `\n  AND ${name} ${at === null ? 'IS NULL' : `${EQUALS} '${at}'`}`,
  )
  return `SELECT pg_catalog.pg_${mode}_backend(pid) FROM pg_catalog.pg_stat_activity\nWHERE pid ${EQUALS} ${pid}${same.join('')}`
}
