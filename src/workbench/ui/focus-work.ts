// Where the keyboard goes when nothing has it: to the text or the rows that are in sight, so that whoever
// works without a mouse goes on there, and not at the top of the window.

import { flushSync } from 'react-dom'

const WORK =
  '.monaco-editor textarea, .monaco-editor .native-edit-context, [role="grid"], [data-work]'

/** The text, the rows or what is marked `data-work`, whichever comes first and can be seen. */
export function focusWork(within: ParentNode | null): void {
  const places = [...(within?.querySelectorAll<HTMLElement>(WORK) ?? [])]
  places.find((place) => place.checkVisibility())?.focus({ preventScroll: true })
}

/** In the dialog that is open, in the pane that the user works in, or in the page that lies over the panes. */
export function focusShownWork(): void {
  const dialog = openDialog()
  if (dialog) return dialog.focus({ preventScroll: true })
  const pane = document.querySelector('[data-focused]')
  focusWork(pane?.checkVisibility() ? pane : document.querySelector('main'))
}

/**
 * Opens something and moves the keyboard there. Rows that are still on their way take it when they come, since
 * nothing else has it then.
 */
export function openWithKeys(open: () => unknown): void {
  flushSync(open)
  focusShownWork()
  const holder = document.activeElement as HTMLElement | null
  if (!holder || openDialog()) return
  if (!holder.closest('main') || !holder.checkVisibility()) holder.blur()
}

let restsOn: Element | undefined // until the user does something there

/** For a focus that was lost: nobody has chosen this place, so a question that comes up may still take it. */
export function restFocus(place: HTMLElement): void {
  place.focus({ preventScroll: true })
  restsOn = place
  const settle = () => (restsOn = undefined)
  for (const event of ['keydown', 'pointerdown', 'focusout']) {
    place.addEventListener(event, settle, { once: true })
  }
}

const OF_A_MENU = '[role^="menuitem"], [aria-haspopup]'

/** For a view that has just come up: the keyboard goes to what it shows, or waits at its top for the rows. */
export function enterView(top: HTMLElement): void {
  const { activeElement } = document
  // The menu that opened it is about to close, or has just given the focus back to its button.
  if (activeElement instanceof HTMLElement && activeElement.matches(OF_A_MENU)) activeElement.blur()
  takeIdleFocus({ focus: focusShownWork })
  if (document.activeElement === document.body) top.focus({ preventScroll: true })
}

/** For rows or a text that come later than the view they belong to. */
export function takeWaitingFocus(work: HTMLElement): void {
  const { activeElement } = document
  if (!waitsForRows(activeElement) || !activeElement?.parentElement?.contains(work)) return
  const around = work.parentElement?.closest<HTMLElement>('[data-work]') // read from its top
  ;(around ?? work).focus({ preventScroll: true })
}

function waitsForRows(place: Element | null): boolean {
  return place?.matches('[data-view-top]') ?? false
}

/** For what has just come up. Behind a dialog it must not take what is typed. */
export function takeIdleFocus(
  work: { focus(options?: FocusOptions): void } | null,
  { isQuestion = false } = {},
): void {
  const { activeElement } = document
  const isIdle = activeElement === document.body || waitsForRows(activeElement)
  if (!isIdle && !(isQuestion && activeElement === restsOn)) return
  const dialog = openDialog()
  const isHidden = dialog && !(work instanceof Node && dialog.contains(work))
  const place = isHidden ? dialog : work
  place?.focus({ preventScroll: true })
}

function openDialog(): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>('[data-modal][data-state="open"]')].at(-1)
}
