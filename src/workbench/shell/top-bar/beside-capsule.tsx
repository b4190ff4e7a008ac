import { useLayoutEffect, useRef, type ReactNode } from 'react'

/**
 * Places the capsule between buttons that come and go on both sides. It stays in the middle, so that its own
 * buttons do not move away under the pointer.
 */
export function BesideCapsule({
  before,
  behind,
  children,
}: {
  before: ReactNode
  behind: ReactNode
  children: ReactNode // leaves as much room free on each side as `--before` and `--behind` take on the other
}) {
  const room = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = room.current
    if (!element) return
    const [first, last] = [element.firstElementChild!, element.lastElementChild!]
    // The observer runs between layout and painting, so that nothing is seen to move.
    const observer = new ResizeObserver(() => {
      const width = (side: Element) => `${side.getBoundingClientRect().width}px`
      element.style.setProperty('--before', width(first))
      element.style.setProperty('--behind', width(last))
    })
    observer.observe(first)
    observer.observe(last)
    return () => observer.disconnect()
  }, [])
  return (
    <div ref={room} className="flex min-w-0 flex-1 items-center">
      <div className="flex shrink-0 items-center *:not-empty:mr-2">{before}</div>
      {children}
      <div className="flex shrink-0 items-center *:not-empty:ml-2">{behind}</div>
    </div>
  )
}
