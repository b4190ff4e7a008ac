// What had the focus may be gone or disabled the next moment: a button of a form that closes, a filter that was just
// added, the button that sends a question. The keyboard stays in the panel, dialog or popover where it was, and only
// else goes on in the tab.

import { useEffect } from 'react'
import { focusShownWork, restFocus } from '../ui/focus-work'

export function useLostFocus(): void {
  useEffect(() => {
    // The shell lets its own losses not bubble.
    document.addEventListener('focusout', noteLoss, true)
    return () => document.removeEventListener('focusout', noteLoss, true)
  }, [])
}

function noteLoss({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget || !(target instanceof HTMLElement)) return
  const around = elementsAround(target) // soon it may stand nowhere
  const wasDisabled = target.matches(':disabled')
  // A dialog or a menu that closes gives the focus back itself, a moment later.
  requestAnimationFrame(() => {
    setTimeout(() => {
      // A file dialog goes back to the row of the menu that opened it, and that has closed meanwhile.
      const isGone = !target.checkVisibility() || target.matches(':disabled, ketrel-shell')
      if (!(isGone || wasDisabled) || document.activeElement !== document.body) return
      if (!isGone) return restFocus(target) // what it started has ended already
      const panel = around.at(-1)
      if (panel?.matches(':not([data-state="closed"])') && panel.checkVisibility()) {
        restFocus(placeToType(around) ?? panel)
      } else if (!document.querySelector('[data-modal][data-state="open"]')) focusShownWork()
    })
  })
}

const PANEL = '[data-modal], [data-popover], [data-panel]'

/** From the nearest to the panel, dialog or popover; empty for what stands in none. */
function elementsAround(lost: HTMLElement): HTMLElement[] {
  const panel = lost.parentElement?.closest<HTMLElement>(PANEL)
  const around: HTMLElement[] = []
  for (let place = panel && lost.parentElement; place; place = place.parentElement) {
    around.push(place)
    if (place === panel) break
  }
  return around
}

/** Where letters go anyway. Another field or button would take them for a change or a click. */
function placeToType(around: readonly HTMLElement[]): HTMLElement | undefined {
  for (const places of ['[data-typing]:enabled', '[type="search"]:enabled']) {
    for (const element of around) {
      const fields = [...element.querySelectorAll<HTMLElement>(places)]
      const field = fields.find((found) => found.checkVisibility())
      if (field) return field
    }
  }
  return undefined
}
