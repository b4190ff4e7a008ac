import { useEffect, useEffectEvent, type RefObject } from 'react'

/**
 * Tells an editor of a press in the window before anyone else hears of it. The press may bring another tab
 * or pane to the front, and a value is staged for the table in front. What floats above the page, such as
 * the list of a select, does not count.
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
