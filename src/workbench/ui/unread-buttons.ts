// Which presses reach a button that the user cannot have read yet? One question often follows another: the second
// click of a double click, or an Enter pressed once too often, would answer the next one. So a button that runs
// something takes no click for a second after it has come to lie under the resting pointer, and no key for a second
// after its dialog has given it the focus. Whoever moves the pointer or the focus need not wait. A button that has
// refused a press is dimmed until it takes one, so that nobody thinks it broken.

/** The buttons that run something. `Button` marks them. */
const RUNS = '[data-runs]'
const READING_MS = 1_000
const RESTING_PX = 5 // a hand moves the pointer that far during a double click

interface Arrival {
  readonly button: Element
  readonly at: number // in the time of events
}

let focused: Arrival | undefined

/** Focuses what a dialog opens with. If that runs something, a key must not press it before it was read. */
export function focusAnswer(element: HTMLElement): void {
  element.focus({ preventScroll: true })
  focused = { button: element, at: performance.now() }
}

/** Keeps presses from buttons that have just appeared. Returns a function that ends it. */
export function guardUnreadButtons(): () => void {
  let pointer = { x: -1, y: -1, at: -Infinity } // where it was last
  let pointed: (Arrival & { x: number; y: number }) | undefined

  function notePointer({ clientX: x, clientY: y, timeStamp: at }: PointerEvent) {
    pointer = { x, y, at }
    if (pointed && Math.hypot(x - pointed.x, y - pointed.y) > RESTING_PX) pointed = undefined
  }

  function noteButton({ target, relatedTarget, pointerType, timeStamp }: PointerEvent) {
    const button = runningButton(target)
    if (!button || (relatedTarget instanceof Node && button.contains(relatedTarget))) return
    // An open menu keeps the pointer from the whole page, and the button has been there all the time.
    if (relatedTarget === document.documentElement) return
    const { left, right, top, bottom } = button.getBoundingClientRect()
    const { x, y } = pointer
    const wasThere = x >= left && x <= right && y >= top && y <= bottom
    // A refused press doesn't start the time again, though a finger comes anew with each tap, and a dimmed button may
    // have let the pointer through.
    if (pointed?.button === button) return
    const at = pointerType === 'mouse' ? timeStamp : pointer.at
    pointed = wasThere ? { button, x, y, at } : undefined
  }

  function judgeClick(event: MouseEvent) {
    const isByPointer = event.detail > 0 // the click of a key has no count
    if (isByPointer && isUnread(event, pointed)) return refuse(event, pointed)
    if (isByPointer) pointed = undefined
    // A dialog may ask its next question with the same button.
    const button = runningButton(event.target)
    if (!button?.closest('[data-modal]')) return
    const at = event.timeStamp
    if (isByPointer) pointed = { button, x: pointer.x, y: pointer.y, at }
    else focused = { button, at }
  }

  function judgeKey(event: KeyboardEvent) {
    if (event.key === 'Tab') focused = undefined
    else if ((event.key === 'Enter' || event.key === ' ') && isUnread(event, focused)) {
      refuse(event, focused)
    }
  }

  const listeners = new AbortController()
  const capture = { capture: true, signal: listeners.signal }
  window.addEventListener('pointerover', noteButton, capture)
  window.addEventListener('pointermove', notePointer, capture)
  window.addEventListener('pointerdown', notePointer, capture)
  window.addEventListener('click', judgeClick, capture)
  window.addEventListener('keydown', judgeKey, capture)
  return () => listeners.abort()
}

function isUnread(press: Event, arrival: Arrival | undefined): arrival is Arrival {
  return (
    arrival !== undefined &&
    runningButton(press.target) === arrival.button &&
    press.timeStamp - arrival.at < READING_MS
  )
}

function runningButton(place: EventTarget | null): Element | undefined {
  return (place instanceof Element && place.closest(RUNS)) || undefined
}

function refuse(event: Event, { button, at }: Arrival): void {
  event.preventDefault()
  event.stopImmediatePropagation()
  button.setAttribute('aria-disabled', 'true')
  const readyMs = at + READING_MS - event.timeStamp
  setTimeout(() => button.removeAttribute('aria-disabled'), readyMs)
}
