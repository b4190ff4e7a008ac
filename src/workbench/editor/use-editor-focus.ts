// When does an editor take the focus by itself? The plain field and the code editor that follows it do so alike.

import { useEffectEvent, useLayoutEffect, type RefObject } from 'react'
import { useSession } from '../store/use-session'
import { onceTypingRests, takeIdleFocus } from '../ui/focus-work'

export interface EditorPlace {
  readonly box: RefObject<HTMLElement | null>
  readonly tabId: string | undefined
  /** A number that is raised to focus the editor, perhaps before it is there. */
  readonly focusNonce: number
}

let answeredNonce = 0 // by any editor

/** `focus` may be called a moment after the editor has gone. */
export function useEditorFocus({ box, tabId, focusNonce }: EditorPlace, focus: () => void): void {
  const focusEditor = useEffectEvent(focus)

  useLayoutEffect(() => {
    const isActive = tabId !== undefined && useSession.getState().activeTabId === tabId
    if (isActive) takeIdleFocus({ focus: () => focusEditor() })
  }, [tabId])

  useLayoutEffect(() => {
    // A dialog that opened before its editor was there has kept the focus itself.
    const dialog = box.current!.closest('[data-modal]')
    if (dialog) onceTypingRests(() => dialog === document.activeElement && focusEditor())
  }, [box])

  useLayoutEffect(() => {
    if (focusNonce === 0 || focusNonce === answeredNonce) return
    answeredNonce = focusNonce
    focusEditor()
  }, [focusNonce])
}
