import { useEffect, useEffectEvent } from 'react'

const SETTLES_AFTER_MS = 200

/** Tells what was typed once the user pauses, so that a search asks once and not for every letter. */
export function useSettledText(text: string, onSettle: (text: string) => void): void {
  const settle = useEffectEvent(onSettle)
  useEffect(() => {
    const timer = setTimeout(() => settle(text), SETTLES_AFTER_MS)
    return () => clearTimeout(timer)
  }, [text])
}
