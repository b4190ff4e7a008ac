import { useEffect, useEffectEvent, type RefObject } from 'react'
import type { GridModel } from './grid-model'

/** Pastes into the selected cell while the grid has the focus. Without a field, the event goes to the document. */
export function useGridPaste(area: RefObject<HTMLElement | null>, grid: GridModel): void {
  const paste = useEffectEvent((event: ClipboardEvent) => {
    const { anchor } = grid
    if (!anchor || document.activeElement !== area.current) return
    const text = event.clipboardData?.getData('text/plain')
    if (text && grid.run('paste', anchor, { text })) event.preventDefault()
  })
  useEffect(() => {
    // On Linux the middle button pastes what is marked anywhere. It would go to the selected cell, and not to
    // the one under the pointer.
    let isByMiddleButton = false
    const pressed = (event: PointerEvent) => (isByMiddleButton = event.button === MIDDLE)
    const typed = () => (isByMiddleButton = false)
    const pasted = (event: ClipboardEvent) => {
      if (!isByMiddleButton) paste(event)
    }
    window.addEventListener('pointerdown', pressed, true)
    window.addEventListener('keydown', typed, true)
    document.addEventListener('paste', pasted)
    return () => {
      window.removeEventListener('pointerdown', pressed, true)
      window.removeEventListener('keydown', typed, true)
      document.removeEventListener('paste', pasted)
    }
  }, [])
}

const MIDDLE = 1
