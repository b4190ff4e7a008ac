// How many rows of a long table are rendered? More as the user scrolls towards the end. A row full of fields
// is expensive, and since their heights differ, the rows in view cannot be computed.

import { useCallback, useState } from 'react'

const ROW_PX = 24

export function useGrowingRows<Item>(items: readonly Item[], { atOnce = 60 } = {}) {
  const [limit, setLimit] = useState(atOnce)
  const missing = Math.max(0, items.length - limit)
  // Another function after each step, so that React observes the space anew: it may still be in view.
  const spaceRef = useCallback(
    (space: HTMLElement | null) => {
      if (!space) return
      const observer = new IntersectionObserver(
        ([entry]) => entry?.isIntersecting && setLimit(limit + atOnce),
        { rootMargin: '600px' },
      )
      observer.observe(space)
      return () => observer.disconnect()
    },
    [limit, atOnce],
  )
  return { drawn: items.slice(0, limit), spacePx: missing * ROW_PX, spaceRef }
}
