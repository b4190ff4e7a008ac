// Decides when a tooltip shows, for every control of the page at once. Controls only carry a `title`,
// an `aria-label` or a `data-tooltip`.

import { PARKED_TITLE, tooltipText } from './tooltip-text'

export interface Tip {
  anchor: Element
  text: string
}

const SHOW_DELAY_MS = 450
const WARM_MS = 400 // after one tip, its neighbour's shows at once
const SWEEP_MS = 250

const TARGETS = [
  'button',
  'a[href]',
  '[role="button"]',
  '[role="tab"]',
  '[role="menuitem"]',
  '[role="switch"]',
  '[data-tooltip]',
].join()

/** Calls `show` with each tip, and with null when it goes. Returns a function that ends the watch. */
export function watchTooltips(show: (tip: Tip | null) => void): () => void {
  let current: Element | null = null // hovered or focused, its tip waiting or shown
  let pressed: Element | null = null // shows no tip until the pointer has left it
  let timer: ReturnType<typeof setTimeout> | undefined
  let visible = false
  let hiddenAt = -Infinity
  let sweep: ReturnType<typeof setInterval> | undefined // only while there is a control that could vanish

  // A label may change while its tip is shown, as when "Run" becomes "Cancel".
  const labelChanges = new MutationObserver(() => {
    if (current) showTip(current)
  })

  function enter(element: Element) {
    if (element === current) return
    leave()
    if (element === pressed) return
    pressed = null
    if (!tooltipText(element)) return
    current = element
    sweep = setInterval(() => {
      if (!element.isConnected) leave()
    }, SWEEP_MS)
    const warm = performance.now() - hiddenAt < WARM_MS
    timer = setTimeout(() => showTip(element), warm ? 0 : SHOW_DELAY_MS)
  }

  function showTip(anchor: Element) {
    const text = tooltipText(anchor)
    if (!text || !anchor.isConnected) return hide()
    labelChanges.disconnect()
    const title = anchor.getAttribute('title')
    if (title !== null) {
      anchor.setAttribute(PARKED_TITLE, title)
      anchor.removeAttribute('title')
    }
    labelChanges.observe(anchor, { attributeFilter: ['title', 'aria-label', 'data-tooltip'] })
    visible = true
    show(isInSight(anchor, text) ? null : { anchor, text })
  }

  function hide() {
    clearTimeout(timer)
    labelChanges.disconnect()
    if (!visible) return
    visible = false
    hiddenAt = performance.now()
    show(null)
  }

  function leave() {
    hide()
    clearInterval(sweep)
    const parked = current?.getAttribute(PARKED_TITLE)
    if (current && parked != null) {
      current.removeAttribute(PARKED_TITLE)
      if (!current.hasAttribute('title')) current.setAttribute('title', parked)
    }
    current = null
  }

  const listeners = new AbortController()
  const { signal } = listeners
  const capture = { capture: true, signal }

  document.addEventListener(
    'pointerover',
    (event) => {
      const target = event.pointerType === 'touch' ? null : targetOf(event.target)
      if (target) enter(target)
    },
    capture,
  )
  document.addEventListener(
    'pointerout',
    (event) => {
      const from = targetOf(event.target)
      const to = targetOf(event.relatedTarget)
      if (from === to) return
      if (from === pressed) pressed = null
      if (!to && current) leave()
    },
    capture,
  )
  document.addEventListener(
    'pointerdown',
    () => {
      pressed = current
      leave()
    },
    capture,
  )
  document.addEventListener(
    'focusin',
    (event) => {
      const target = targetOf(event.target)
      if (target?.matches(':focus-visible')) enter(target)
    },
    capture,
  )
  document.addEventListener(
    'focusout',
    () => {
      if (current && !current.matches(':hover')) leave()
    },
    capture,
  )
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Tab' && event.key !== 'Shift') hide()
    },
    capture,
  )
  document.addEventListener('wheel', hide, { ...capture, passive: true })
  window.addEventListener('scroll', hide, capture)
  window.addEventListener('blur', leave, { signal })

  return () => {
    listeners.abort()
    leave()
  }
}

/** Whether the element shows its whole text already. A cell or a row needs a tip only where it is cut off. */
function isInSight(element: Element, text: string): boolean {
  if (element.textContent?.trim() !== text) return false
  const parts = [element, ...element.querySelectorAll('*')]
  return parts.every(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)
}

function targetOf(place: EventTarget | null): Element | null {
  return place instanceof Element ? place.closest(TARGETS) : null
}
