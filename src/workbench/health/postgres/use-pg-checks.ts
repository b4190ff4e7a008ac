// Runs PostgreSQL's checks, one query at a time to spare the server, and shows each result as it arrives.

import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { CheckResults } from '../result/health-result'
import { readStatements } from '../statements/read-statements'
import { PG_CHECKS } from './checks/pg-checks'
import { beginChecks, readForCheck } from './pg-check'
import type { StatementsOutcome } from './pg-panels'
import { withoutConflicts } from './without-conflicts'

export interface PgChecks {
  readonly results: CheckResults // by check; those of the last run until new ones arrive
  readonly statements: StatementsOutcome | undefined
  readonly isRunning: boolean
  readonly readAt: Date | undefined // when the last complete run began
  readonly start: () => void // ends a run that is under way
  readonly stop: () => void
}

export function usePgChecks(): PgChecks {
  const newestRun = useRef(0)
  const isShown = useRef(false)
  const [results, setResults] = useState<CheckResults>({})
  const [statements, setStatements] = useState<StatementsOutcome>()
  const [isRunning, setRunning] = useState(false)
  const [readAt, setReadAt] = useState<Date>()

  const shown = useMemo(() => withoutConflicts(results), [results])

  const stop = useCallback(() => {
    newestRun.current++
    setRunning(false)
  }, [])

  const start = useCallback(() => {
    if (!isShown.current) return // a fix may end after the screen was left
    const run = ++newestRun.current
    const isNewest = () => run === newestRun.current
    setRunning(true)
    const begunAt = new Date()
    const runCheck = beginChecks()
    void (async () => {
      for (const check of PG_CHECKS) {
        const result = await runCheck(check)
        if (!isNewest()) return
        setResults((before) => ({ ...before, [check.id]: result }))
      }
      const outcome = await readStatements(readForCheck)
      if (!isNewest()) return
      setStatements(outcome)
      setReadAt(begunAt)
      setRunning(false)
    })()
  }, [])

  useEffect(() => {
    isShown.current = true
    start()
    return () => {
      isShown.current = false
      stop()
    }
  }, [start, stop])

  return { results: shown, statements, isRunning, readAt, start, stop }
}
