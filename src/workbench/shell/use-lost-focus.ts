// Keeps the keyboard in place when the focused element disappears or is disabled: a button of a form that
// closes, a filter that was just added, the button that sends a question. The focus stays in the same panel,
// dialog or popover; only without one does it go to the tab.

import { useEffect } from 'react'
import { focusShownWork, restFocus } from '../ui/focus-work'

export function useLostFocus(): void {
  useEffect(() => {
    // Captured, since the shell stops these events of its own elements from bubbling.
    document.addEventListener('focusout', noteLoss, true)
    return () => document.removeEventListener('focusout', noteLoss, true)
  }, [])
}

function noteLoss({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget || !(target instanceof HTMLElement)) return
  const around = elementsAround(target) // read now, since the element may soon be removed
  const wasDisabled = target.matches(':disabled')
  // A dialog or a menu that closes gives the focus back itself, a moment later.
  requestAnimationFrame(() => {
    setTimeout(() => {
      // A file dialog returns the focus to the menu row that opened it, but the menu has closed meanwhile.
      const isGone = !target.checkVisibility() || target.matches(':disabled, ketrel-shell')
      if (!(isGone || wasDisabled) || document.activeElement !== document.body) return
      if (!isGone) return restFocus(target) // it is enabled again
      const panel = around.at(-1)
      if (panel?.matches(':not([data-state="closed"])') && panel.checkVisibility()) {
        restFocus(placeToType(around) ?? panel)
      } else if (!document.querySelector('[data-modal][data-state="open"]')) focusShownWork()
    })
  })
}

const PANEL = '[data-modal], [data-popover], [data-panel]'

/** The elements around the lost one, from the nearest to its panel, dialog or popover; none outside of these. */
function elementsAround(lost: HTMLElement): HTMLElement[] {
  const panel = lost.parentElement?.closest<HTMLElement>(PANEL)
  const around: HTMLElement[] = []
  for (let place = panel && lost.parentElement; place; place = place.parentElement) {
    around.push(place)
    if (place === panel) break
  }
  return around
}

/** Finds a field that is meant for typing. Any other field or button would take the keys for a change. */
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
