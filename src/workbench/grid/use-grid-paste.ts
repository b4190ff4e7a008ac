import { useEffect, useEffectEvent, type RefObject } from 'react'
import type { GridModel } from './grid-model'

/** What is pasted while the grid has the focus. The browser tells the document: there is no field. */
export function useGridPaste(area: RefObject<HTMLElement | null>, grid: GridModel): void {
  const paste = useEffectEvent((event: ClipboardEvent) => {
    const { anchor } = grid
    if (!anchor || document.activeElement !== area.current) return
    const text = event.clipboardData?.getData('text/plain')
    if (text && grid.run('paste', anchor, { text })) event.preventDefault()
  })
  useEffect(() => {
    const pasted = (event: ClipboardEvent) => paste(event)
    document.addEventListener('paste', pasted)
    return () => document.removeEventListener('paste', pasted)
  }, [])
}
