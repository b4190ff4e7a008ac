import { useEffect } from 'react'
import { useSession } from '../../store/use-session'

const NARROW_WINDOW_PX = 1200

let hasClosed = false // since the window became narrow; who opens the rail again keeps it

/** Closes the rail once when the window has no room for it. */
export function useNarrowWindow(): void {
  useEffect(() => {
    makeRoom()
    window.addEventListener('resize', makeRoom)
    return () => window.removeEventListener('resize', makeRoom)
  }, [])
}

export function makeRoom(): void {
  const isNarrow = window.innerWidth < NARROW_WINDOW_PX
  if (isNarrow && !hasClosed) useSession.getState().setRightPanelMode(null)
  hasClosed = isNarrow
}
