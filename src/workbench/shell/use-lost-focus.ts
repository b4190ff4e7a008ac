// Keeps the keyboard in place when the focused element disappears or is disabled: a button of a form that
// closes, a filter that was just added, the button that sends a question. The focus stays in the same panel,
// dialog or popover; only without one does it go to the tab.

import { useEffect } from 'react'
import { focusShownWork, handOnKey, restFocus } from '../ui/focus-work'

export function useLostFocus(): void {
  useEffect(() => {
    // Captured, since the shell stops these events of its own elements from bubbling.
    document.addEventListener('focusout', noteLoss, true)
    window.addEventListener('keydown', keepKey, true)
    return () => {
      document.removeEventListener('focusout', noteLoss, true)
      window.removeEventListener('keydown', keepKey, true)
    }
  }, [])
}

let settleForKey: (() => void) | undefined // for as long as a loss is not settled

function noteLoss({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget || !(target instanceof HTMLElement)) return
  const around = elementsAround(target) // read now, since the element may soon be removed
  const wasDisabled = target.matches(':disabled')
  const layer = target.closest('[data-modal], [data-popover], #root')

  const settle = () => {
    // A file dialog returns the focus to the menu row that opened it, but the menu has closed meanwhile.
    const isGone = !target.checkVisibility() || target.matches(':disabled, ketrel-shell')
    if (!(isGone || wasDisabled) || document.activeElement !== document.body) return
    if (!isGone) return restFocus(target) // it is enabled again
    const panel = around.at(-1)
    if (panel?.matches(':not([data-state="closed"])') && panel.checkVisibility()) {
      restFocus(placeToType(around) ?? panel)
    } else if (!document.querySelector('[data-modal][data-state="open"]')) focusShownWork()
  }

  // A disabled field may soon be enabled again, and what closes gives the focus back itself, a moment later.
  const settleSooner = () => {
    const isOpen = layer?.isConnected && !layer.matches('[data-state="closed"]')
    if (isOpen && !target.checkVisibility()) settle()
  }
  settleForKey = settleSooner
  requestAnimationFrame(() => {
    setTimeout(() => {
      if (settleForKey === settleSooner) settleForKey = undefined
      settle()
    })
  })
}

/** Settles a loss before the next key is handled, which would be lost as well. */
function keepKey(event: KeyboardEvent): void {
  if (!settleForKey || document.activeElement !== document.body) return
  settleForKey()
  handOnKey(event)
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
