import { useEffect, useState } from 'react'

/** Returns the time, renewed at this interval. Without one it stands still. */
export function useNow(intervalMs: number | null): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (intervalMs === null) return
    const renew = () => setNow(Date.now())
    const first = setTimeout(renew) // it may have stood still for long
    const timer = setInterval(renew, intervalMs)
    return () => {
      clearTimeout(first)
      clearInterval(timer)
    }
  }, [intervalMs])
  return now
}
