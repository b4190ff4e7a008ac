// Reads the sessions of the server every few seconds, but only while the list is visible.

import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { readForCheck } from '../postgres/pg-check'
import { ACTIVITY_SQL } from './activity-sql'
import { readSession, type ServerSession } from './server-session'

const POLL_MS = 2_000
const READ_LIMIT_MS = 8_000

export interface ActivityOptions {
  readonly isShown: boolean
  readonly isHeld: boolean // paused by the user, or while a dialog asks about a session
}

export function useActivity({ isShown, isHeld }: ActivityOptions) {
  const [sessions, setSessions] = useState<readonly ServerSession[]>([])
  const [readAt, setReadAt] = useState<Date>()
  const [error, setError] = useState<string | null>(null)
  const reading = useRef<Promise<void>>(undefined)
  const isVisible = useSyncExternalStore(watchVisibility, () => !document.hidden)

  const read = useCallback((): Promise<void> => {
    reading.current ??= readForCheck(ACTIVITY_SQL, [], READ_LIMIT_MS)
      .then(
        (rows) => {
          setSessions(rows.map(readSession))
          setReadAt(new Date())
          setError(null)
        },
        (failure: unknown) => setError(errorText(failure)),
      )
      .finally(() => (reading.current = undefined))
    return reading.current
  }, [])

  /** Reads again after a read that is under way, since that one may return what was true before a change. */
  const refresh = useCallback(async () => {
    await reading.current
    await read()
  }, [read])

  useEffect(() => {
    if (!isShown || !isVisible) return
    void read()
    if (isHeld) return
    const timer = setInterval(() => void read(), POLL_MS)
    return () => clearInterval(timer)
  }, [isShown, isVisible, isHeld, read])

  return { sessions, readAt, error, refresh, dismissError: () => setError(null) }
}

function watchVisibility(onChange: () => void): () => void {
  document.addEventListener('visibilitychange', onChange)
  return () => document.removeEventListener('visibilitychange', onChange)
}
