// The layer above the page that holds everything the shell draws. No script of the page can look into it.
// While a dialog of the shell is open, the page is inert and receives no key.
import shellStyles from './shell.css?inline'
import tokens from '../../shared/design/tokens.css?inline'
import { element } from './element'
import { isBrowserKey } from './browser-keys'
import { isMac } from './shortcut'

interface Layer {
  readonly dialog: HTMLDialogElement
  readonly dismiss: () => void
}

/** True when nothing else should follow from the key. */
type HearKey = (event: KeyboardEvent) => boolean

const TYPING = [
  ...['keydown', 'keypress', 'keyup', 'beforeinput', 'input', 'copy', 'cut', 'paste'],
  ...['compositionstart', 'compositionupdate', 'compositionend'],
]

// These events stay inside. The page's own dialogs and menus would take a press, a wheel or the focus in
// ours for one outside them, and close.
const POINTING = [
  ...['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'dblclick', 'auxclick'],
  ...['pointerover', 'mouseover', 'wheel', 'touchstart', 'touchmove', 'focusin', 'focusout'],
]

const FOCUSABLE = 'button:not(:disabled), input, select, [tabindex]'

export class Ground {
  /** Carries the theme. */
  readonly floor = element('div', { class: 'floor palette-default' })
  readonly #root: ShadowRoot
  readonly #layers: Layer[] = []
  readonly #keys = new WeakMap<Element, HearKey>()
  readonly #typing = new WeakMap<Element, () => void>()

  constructor() {
    const host = element('ketrel-shell' as 'div')
    this.#root = host.attachShadow({ mode: 'closed' })
    // The design tokens are defined for `:root`. Here this element takes its place.
    this.#root.adoptedStyleSheets = [
      styleSheet(tokens.replaceAll(':root', '.palette-default')),
      styleSheet(shellStyles),
    ]
    this.#root.append(this.floor)
    for (const type of TYPING) {
      window.addEventListener(type, (event) => this.#keepFromPage(event), true)
    }
    for (const type of POINTING) {
      this.#root.addEventListener(type, (event) => event.stopPropagation())
    }
    const stopZoom = (event: Event) => (event as WheelEvent).ctrlKey && event.preventDefault()
    this.#root.addEventListener('wheel', stopZoom, { passive: false })
  }

  get isCovered(): boolean {
    return this.#layers.length > 0
  }

  get focused(): Element | null {
    return this.#root.activeElement
  }

  standOn(page: Element): void {
    page.append(this.#root.host)
  }

  /** Puts a dialog above everything else until `lower`. */
  raise(dialog: HTMLDialogElement, dismiss: () => void): void {
    dialog.showModal()
    this.#layers.push({ dialog, dismiss })
  }

  /** The focus goes back to where it was before. */
  lower(dialog: HTMLDialogElement): void {
    const place = this.#layers.findIndex((layer) => layer.dialog === dialog)
    if (place >= 0) this.#layers.splice(place, 1)
    dialog.close()
  }

  /**
   * Sets the handler for keys pressed in this element. Its own listeners never get them, since all key
   * events are stopped at the window.
   */
  onKey(place: Element, hear: HearKey): void {
    this.#keys.set(place, hear)
  }

  onTyping(field: HTMLInputElement, hear: () => void): void {
    this.#typing.set(field, hear)
  }

  #keepFromPage(event: Event): void {
    const top = this.#layers.at(-1)
    if (!top || !event.isTrusted) return
    event.stopImmediatePropagation()
    const { focused } = this
    const place = focused && top.dialog.contains(focused) ? focused : top.dialog
    if (event.type === 'input') this.#typing.get(place)?.()
    if (event.type === 'keydown') this.#hearKey(event as KeyboardEvent, place, top)
  }

  #hearKey(event: KeyboardEvent, place: Element, { dialog, dismiss }: Layer): void {
    if (event.isComposing) return
    for (let at: Element | null = place; at; at = at.parentElement) {
      if (!this.#keys.get(at)?.(event)) continue
      event.preventDefault()
      return
    }
    if (event.key === 'Escape' && !hasOpenList(dialog)) {
      event.preventDefault()
      dismiss()
    } else if (event.key === 'Tab') {
      this.#stayInside(event, dialog)
    } else if (isBrowserKey(event, isMac)) {
      event.preventDefault()
    }
  }

  /** After the last control comes the first; the browser would lead out of the page. */
  #stayInside(event: KeyboardEvent, dialog: HTMLDialogElement): void {
    const stops = [...dialog.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
      (stop) => stop.tabIndex >= 0 && stop.checkVisibility(),
    )
    const [end, start] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
    if (this.focused !== end && this.focused !== dialog) return
    event.preventDefault()
    start?.focus()
  }
}

/** Whether a select's list is open. Escape then closes only the list, which the browser does. */
function hasOpenList(dialog: HTMLDialogElement): boolean {
  const knowsOpen = CSS.supports('selector(:open)')
  return knowsOpen && dialog.querySelector('select:open') !== null
}

function styleSheet(text: string): CSSStyleSheet {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(text)
  return sheet
}
