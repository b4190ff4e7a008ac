// What had the focus may be gone the next moment: a button of a form that closes, a filter that was just
// added. The keyboard then goes on in the tab.

import { useEffect } from 'react'
import { focusShownWork } from '../ui/focus-work'

export function useLostFocus(): void {
  useEffect(() => {
    // The shell lets its own losses not bubble.
    document.addEventListener('focusout', noteLoss, true)
    return () => document.removeEventListener('focusout', noteLoss, true)
  }, [])
}

function noteLoss({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget || !(target instanceof HTMLElement)) return
  // A dialog or a menu that closes gives the focus back itself, a moment later.
  requestAnimationFrame(() => {
    setTimeout(() => {
      // A file dialog goes back to the row of the menu that opened it, and that has closed meanwhile.
      const isGone = !target.checkVisibility() || target.matches(':disabled, ketrel-shell')
      const isHeld = document.querySelector('[data-modal][data-state="open"]') !== null
      if (!isGone || isHeld || document.activeElement !== document.body) return
      focusShownWork()
    })
  })
}
