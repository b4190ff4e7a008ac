import { useEffect, useEffectEvent } from 'react'

const SETTLES_AFTER_MS = 200

/** Calls `onSettle` once the user pauses, so that a search runs once and not for every letter. */
export function useSettledText(text: string, onSettle: (text: string) => void): void {
  const settle = useEffectEvent(onSettle)
  useEffect(() => {
    const timer = setTimeout(() => settle(text), SETTLES_AFTER_MS)
    return () => clearTimeout(timer)
  }, [text])
}
