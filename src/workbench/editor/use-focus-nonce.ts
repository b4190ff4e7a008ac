import { useEffectEvent, useLayoutEffect } from 'react'

let answeredNonce = 0 // by any editor

/** Focuses the editor each time that the number is raised, also if that was before the editor was there. */
export function useFocusNonce(nonce: number, focus: () => void): void {
  const focusEditor = useEffectEvent(focus)
  useLayoutEffect(() => {
    if (nonce === 0 || nonce === answeredNonce) return
    answeredNonce = nonce
    focusEditor()
  }, [nonce])
}
