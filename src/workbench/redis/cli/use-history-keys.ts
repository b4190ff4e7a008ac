import { useState, type KeyboardEvent } from 'react'
import { useRedisTabs } from '../../store/redis/use-redis-tabs'

/**
 * The arrow keys bring back earlier lines. Inside a text of several lines they move the caret first, and what was
 * typed into a line that was brought back does not end the search.
 */
export function useHistoryKeys(show: (line: string) => void) {
  const [place, setPlace] = useState<number | null>(null) // in the history, while browsing

  function browse(event: KeyboardEvent<HTMLTextAreaElement>): void {
    const { key, currentTarget, shiftKey, nativeEvent } = event
    if (shiftKey || nativeEvent.isComposing || (key !== 'ArrowUp' && key !== 'ArrowDown')) return
    const { value, selectionStart, selectionEnd } = currentTarget
    const isUp = key === 'ArrowUp'
    const beyond = isUp ? value.slice(0, selectionStart) : value.slice(selectionEnd)
    if (beyond.includes('\n')) return
    event.preventDefault()
    const { history } = useRedisTabs.getState()
    if (history.length === 0 || (!isUp && place === null)) return
    const next = isUp ? Math.max(0, (place ?? history.length) - 1) : place! + 1
    setPlace(next < history.length ? next : null)
    show(history[next] ?? '')
  }

  return { browse, stopBrowsing: () => setPlace(null) }
}
