// Does a dialog hold typed work? Code that would remove the screen below the dialog asks here first.

import { useEffect } from 'react'

const openWork = new Set<symbol>()

export function hasOpenWork(): boolean {
  return openWork.size > 0
}

export function useOpenWork(isChanged: boolean): void {
  useEffect(() => {
    if (!isChanged) return
    const work = Symbol('work')
    openWork.add(work)
    return () => {
      openWork.delete(work)
    }
  }, [isChanged])
}
