// Where does the focus go when a dialog closes? To the element that had it when the dialog opened. A menu row
// that opened the dialog is gone by then, so each popover remembers from where it was opened itself.

import { focusShownWork } from './focus-work'

const openers = new WeakMap<Element, Element | null>()

/** To be called before the popover takes the focus. */
export function rememberOpener(popover: Element): void {
  openers.set(popover, document.activeElement)
}

export function focusReturn(): () => void {
  const homes: Element[] = []
  let place = document.activeElement
  while (place && !homes.includes(place)) {
    homes.push(place)
    const popover = place.closest('[data-popover]')
    place = popover && (openers.get(popover) ?? null)
  }
  return () => {
    if (document.activeElement !== document.body) return // what the dialog opened has taken the focus
    const home = homes.find((element) => element.isConnected && element !== document.body)
    if (home instanceof HTMLElement) home.focus({ preventScroll: true })
    if (document.activeElement === document.body) focusShownWork() // the opener is disabled, or out of sight
  }
}
