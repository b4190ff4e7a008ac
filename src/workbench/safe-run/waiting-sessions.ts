// Who waits for the rows that an undecided Safe Run has locked? Whatever changes one of them stands still meanwhile, and
// so does whatever waits for that in turn.

import { useEffect, useState } from 'react'
import { counted, plural } from '../../shared/plural'
import { ipc } from '../base/ipc'

const POLL_MS = 3_000
const READ_LIMIT = { timeoutMs: 8_000, lockTimeoutMs: 1_000 }

/**
 * Returns the count of the sessions that wait, and for how many seconds the longest does, which is null where this
 * account may not see it. Of several that wait for one row, only the first names the holder; the others name each other.
 */
export const WAITING_SQL = `
WITH RECURSIVE waits AS (
  SELECT pid, pg_blocking_pids(pid) AS blockers
  FROM (SELECT DISTINCT pid FROM pg_locks WHERE NOT granted OFFSET 0) waiting
), behind AS (
  SELECT pid FROM waits WHERE $1::int = ANY (blockers)
  UNION
  SELECT waits.pid FROM waits JOIN behind ON behind.pid = ANY (waits.blockers)
)
SELECT count(*)::int,
  (max(extract(epoch FROM clock_timestamp() - greatest(waiter.query_start, holder.xact_start)))
    FILTER (WHERE waiter.query_start IS NOT NULL))::int
FROM behind
LEFT JOIN pg_stat_activity waiter ON waiter.pid = behind.pid
LEFT JOIN pg_stat_activity holder ON holder.pid = $1::int`

export function waitingText([count, seconds]: readonly unknown[]): string | undefined {
  const sessions = Number(count)
  if (!sessions) return undefined
  const who = `${counted(sessions, 'session')} ${plural(sessions, 'waits', 'wait')} for you`
  if (typeof seconds !== 'number') return `${who}.`
  return sessions === 1 ? `${who}, for ${seconds} s now.` : `${who}, the longest for ${seconds} s.`
}

/** Asks every few seconds beside the user's session; undefined while nobody waits. */
export function useWaitingSessions(pid: number | undefined): string | undefined {
  const [text, setText] = useState<string>()
  useEffect(() => {
    if (pid === undefined) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    const ask = async () => {
      const answer = await ipc.query.sideband(WAITING_SQL, [pid], READ_LIMIT).catch(() => undefined)
      if (isOver) return
      setText(waitingText(answer?.rows[0] ?? []))
      timer = setTimeout(() => void ask(), POLL_MS)
    }
    void ask()
    return () => {
      isOver = true
      clearTimeout(timer)
      setText(undefined)
    }
  }, [pid])
  return text
}
