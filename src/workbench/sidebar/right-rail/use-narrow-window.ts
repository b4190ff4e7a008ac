import { useEffect } from 'react'
import type { RightPanelMode } from '../../store/session/ui'
import { useSession } from '../../store/use-session'

const NARROW_WINDOW_PX = 1200

let wasNarrow = false // a rail that is opened while the window is narrow stays open
let closed: RightPanelMode | null = null // the panel that opens again when there is room

/** Closes the rail once when the window has no room for it, until there is room again. */
export function useNarrowWindow(): void {
  const isOpen = useSession((session) => session.rightPanelMode !== null)
  useEffect(() => {
    if (isOpen) closed = null // the user's own choice from now on
  }, [isOpen])
  useEffect(() => {
    makeRoom()
    window.addEventListener('resize', makeRoom)
    return () => window.removeEventListener('resize', makeRoom)
  }, [])
}

export function makeRoom(): void {
  const { rightPanelMode, setRightPanelMode } = useSession.getState()
  const isNarrow = window.innerWidth < NARROW_WINDOW_PX
  if (isNarrow && !wasNarrow) {
    closed = rightPanelMode
    setRightPanelMode(null)
  } else if (!isNarrow && wasNarrow) {
    if (closed !== null && rightPanelMode === null) setRightPanelMode(closed)
    closed = null
  }
  wasNarrow = isNarrow
}
