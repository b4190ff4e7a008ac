import { useEffect, useEffectEvent, type RefObject } from 'react'

/**
 * Calls `leave` when the user presses outside the editor, before any other listener runs: the press may bring
 * another tab or pane to the front, and a value is staged for the table in front. Presses on popovers, such as
 * the list of a select, do not count.
 */
export function usePressElsewhere(editor: RefObject<Element | null>, leave: () => void): void {
  const pressed = useEffectEvent(({ target }: PointerEvent) => {
    const isInPage = target instanceof Element && target.closest('#root') !== null
    if (isInPage && !editor.current?.contains(target)) leave()
  })
  useEffect(() => {
    const listener = (event: PointerEvent) => pressed(event)
    window.addEventListener('pointerdown', listener, true)
    return () => window.removeEventListener('pointerdown', listener, true)
  }, [])
}
