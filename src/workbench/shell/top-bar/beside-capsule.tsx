import { useLayoutEffect, useRef, type ReactNode } from 'react'

/**
 * The capsule, between what comes and goes on its two sides. Its own buttons stay in the middle of all that
 * room, or a click on its way to one of them would land on another.
 */
export function BesideCapsule({
  before,
  behind,
  children,
}: {
  before: ReactNode
  behind: ReactNode
  children: ReactNode // keeps the room free that `--before` and `--behind` take on the other side
}) {
  const room = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = room.current
    if (!element) return
    const [first, last] = [element.firstElementChild!, element.lastElementChild!]
    // Reports between the frame's layout and its painting, so that nothing is seen to move.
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
