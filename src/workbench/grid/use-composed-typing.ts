// Lets a cell's editor open with a composed letter, such as é from two keys or 你 from an input method. The
// browser composes letters only where text is expected, so the grid accepts text while a cell is selected.

import { useEffect, useEffectEvent, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import type { GridModel } from './grid-model'

export function useComposedTyping(area: RefObject<HTMLElement | null>, grid: GridModel): void {
  const { anchor, writable } = grid
  const takesText = writable && anchor !== null
  const tell = useEffectEvent((typed: string, isComposing: boolean) => {
    if (anchor) grid.run('editCell', anchor, { typed, isComposing })
  })
  /** Where the input method shows its proposals. */
  const placeOfCell = useEffectEvent(
    () => (anchor && grid.elementOf(anchor))?.getBoundingClientRect() ?? new DOMRect(),
  )

  useEffect(() => {
    const element = area.current as EditableElement | null
    if (!takesText || !element || !('EditContext' in window)) return
    const context = new (window as unknown as WithEditContext).EditContext()
    const listeners = new AbortController()
    const { signal } = listeners
    let isComposing = false
    /** Passes the letter on at once: the next key belongs to the editor. */
    const finish = () => {
      const { text } = context
      context.updateText(0, text.length, '')
      context.updateSelection(0, 0)
      flushSync(() => tell(text, false))
    }
    const listen = (event: string, listener: () => void) =>
      context.addEventListener(event, listener, { signal })
    listen('compositionstart', () => {
      isComposing = true
      context.updateControlBounds(placeOfCell())
      context.updateSelectionBounds(placeOfCell())
    })
    listen('characterboundsupdate', () => context.updateCharacterBounds(0, [placeOfCell()]))
    listen('textupdate', () => {
      if (isComposing) tell(context.text, true)
      else finish()
    })
    listen('compositionend', () => {
      isComposing = false
      finish()
    })
    element.editContext = context
    return () => {
      element.editContext = null
      // The browser keeps a context that has listeners, and with it the table. A text as the reason has no stack,
      // which would do the same.
      listeners.abort('closed')
    }
  }, [area, takesText])
}

// TypeScript's types for the browser do not have these yet.
interface EditContext extends EventTarget {
  readonly text: string
  updateText(start: number, end: number, text: string): void
  updateSelection(start: number, end: number): void
  updateControlBounds(place: DOMRect): void
  updateSelectionBounds(place: DOMRect): void
  updateCharacterBounds(start: number, places: DOMRect[]): void
}

type EditableElement = HTMLElement & { editContext: EditContext | null }

interface WithEditContext {
  readonly EditContext: new () => EditContext
}
