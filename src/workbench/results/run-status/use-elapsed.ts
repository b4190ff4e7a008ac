import { useEffect, useState } from 'react'

const TICK_MS = 100

/** The milliseconds since a moment, counting on while it is given. */
export function useElapsed(since: number | undefined): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (since === undefined) return
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [since])
  return since === undefined ? 0 : Math.max(0, now - since)
}
