// The newest statements of the open connection, as the sidebar lists them. They are read again when the search
// changes and when a run ends.

import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { HistoryEntry } from '../../../shared/history/query-history'
import { ipc } from '../../base/ipc'
import { errorText } from '../../../shared/errors/error-text'
import { safeRunPending } from '../../store/session/safe-run-state'
import { useSession } from '../../store/use-session'

const LIMIT = 200
const TYPING_PAUSE_MS = 200

/**
 * `entries` keeps the last good result when a later load fails, so it can be set together with
 * `error`.
 */
export interface RecentStatements {
  readonly entries: readonly HistoryEntry[] | undefined // undefined until they are read
  readonly error: string | null
  reload(): void
  drop(id: number): void
}

export function useRecentStatements(search: string): RecentStatements {
  const connectionId = useSession((session) => session.activeConfig?.id)
  // Covers all tabs, so when two queries overlap this turns false only after the last one has
  // ended.
  const isRunning = useSession(
    ({ tabs, safeRun }) =>
      safeRunPending(safeRun) || tabs.some(({ queryRunState }) => queryRunState === 'running'),
  )
  const [entries, setEntries] = useState<readonly HistoryEntry[]>()
  const [error, setError] = useState<string | null>(null)
  const newestLoad = useRef(0)

  async function load() {
    if (connectionId === undefined) return
    // Numbers the loads, as answers may come out of order. If load 1 answers after load 2 has
    // started, its result is dropped.
    const load = ++newestLoad.current
    const text = search.trim()
    try {
      const found = await ipc.history.list({
        limit: LIMIT,
        connectionId,
        ...(text && { search: text }),
      })
      if (load !== newestLoad.current) return
      setEntries(found)
      setError(null)
    } catch (cause) {
      console.error('[ketrel] sidebar history load failed', cause)
      if (load === newestLoad.current) setError(errorText(cause))
    }
  }

  // Reads the search and connection of the latest render without being a dependency of the effects
  // below.
  const loadLatest = useEffectEvent(load)
  useEffect(() => {
    // An empty search loads without the pause. Each further letter clears the timer before it, so
    // only the last one loads.
    const timer = setTimeout(() => void loadLatest(), search === '' ? 0 : TYPING_PAUSE_MS)
    return () => clearTimeout(timer)
  }, [search, connectionId])

  const wasRunning = useRef(isRunning)
  useEffect(() => {
    // Only the change from running to idle loads. The ref starts with the current value, so
    // mounting does not cause a second load here.
    if (wasRunning.current && !isRunning) void loadLatest()
    wasRunning.current = isRunning
  }, [isRunning])

  return {
    entries,
    error,
    reload: () => void load(),
    // Changes only the list in memory. Deleting the entry from the history is up to the caller.
    drop: (id) => setEntries((before) => before?.filter((entry) => entry.id !== id)),
  }
}
