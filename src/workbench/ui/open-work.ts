// Does a dialog hold typed work? Code that would remove the screen below the dialog asks here first.

import { useEffect } from 'react'

const openWork = new Set<symbol>()
const listeners = new Set<() => void>()

export function hasOpenWork(): boolean {
  return openWork.size > 0
}

/** Calls the listener whenever the last dialog that held typed work has closed. */
export function onWorkClosed(listener: () => void): void {
  listeners.add(listener)
}

export function useOpenWork(isChanged: boolean): void {
  useEffect(() => {
    if (!isChanged) return
    const work = Symbol('work')
    openWork.add(work)
    return () => {
      openWork.delete(work)
      // Later, since a screen that is drawn again may open the same dialog at once.
      setTimeout(() => {
        if (!hasOpenWork()) for (const listener of listeners) listener()
      })
    }
  }, [isChanged])
}
