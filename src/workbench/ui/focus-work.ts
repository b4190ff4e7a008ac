// Where does the focus go when nothing has it? To the text or the rows in sight, so that whoever works
// without a mouse goes on there, and not at the top of the window.

import { flushSync } from 'react-dom'

const WORK =
  '.monaco-editor textarea, .monaco-editor .native-edit-context, [role="grid"], [data-work]'

/** Focuses the text, the rows or what is marked `data-work`, whichever comes first and can be seen. */
export function focusWork(within: ParentNode | null): void {
  const places = [...(within?.querySelectorAll<HTMLElement>(WORK) ?? [])]
  places.find((place) => place.checkVisibility())?.focus({ preventScroll: true })
}

/**
 * Focuses the open dialog, or the work in the pane that the user works in, or in the page that lies over the panes.
 * Within a dialog, the focus stays where it is.
 */
export function focusShownWork(): void {
  const dialog = openDialog()
  if (dialog?.contains(document.activeElement)) return
  if (dialog) return dialog.focus({ preventScroll: true })
  const pane = document.querySelector('[data-focused]')
  focusWork(pane?.checkVisibility() ? pane : document.querySelector('main'))
}

/**
 * Opens something and moves the focus there. Rows that are still loading take the focus when they come, since
 * nothing else has it then.
 */
export function openWithKeys(open: () => unknown): void {
  flushSync(open)
  focusShownWork()
  const holder = document.activeElement as HTMLElement | null
  if (!holder || openDialog()) return
  if (!holder.closest('main') || !holder.checkVisibility()) holder.blur()
}

let leaving: Element | undefined // until the user does something there

/** Opens a view, or shows it again. It takes the focus from whatever has it, even if it is still loading. */
export function openViewWithKeys(open: () => unknown): void {
  const { activeElement } = document
  if (activeElement && !openDialog()) {
    leaving = activeElement
    onceUsed(activeElement, () => (leaving = undefined))
  }
  flushSync(open)
  if (document.activeElement === leaving) focusShownWork() // the view was there already
}

function onceUsed(place: Element, settle: () => void): void {
  for (const event of ['keydown', 'pointerdown', 'focusout']) {
    place.addEventListener(event, settle, { once: true })
  }
}

let restsOn: Element | undefined // until the user does something there

/**
 * Focuses a place after the focus was lost. The user has not chosen it, so a question that comes up
 * may still take the focus.
 */
export function restFocus(place: HTMLElement): void {
  place.focus({ preventScroll: true })
  restsOn = place
  onceUsed(place, () => (restsOn = undefined))
}

/**
 * Hands a key to the element that has taken the focus since it was pressed. What the key types arrives there by
 * itself.
 */
export function handOnKey(event: KeyboardEvent): void {
  const { activeElement } = document
  if (!activeElement || activeElement === document.body) return
  const isUnused = activeElement.dispatchEvent(new KeyboardEvent(event.type, event))
  if (isUnused) return // the browser and the application menu may still use it
  event.preventDefault()
  event.stopImmediatePropagation()
}

const OF_A_MENU = '[role^="menuitem"], [aria-haspopup]'

/** Focuses what a new view shows, or else its top, where the focus waits for the rows. */
export function enterView(top: HTMLElement): void {
  const { activeElement } = document
  // The menu that opened it is about to close, or has just given the focus back to its button.
  if (activeElement instanceof HTMLElement) {
    if (activeElement.matches(OF_A_MENU) || activeElement === leaving) activeElement.blur()
  }
  takeIdleFocus({ focus: focusShownWork })
  if (document.activeElement === document.body) top.focus({ preventScroll: true })
}

const WORD_MS = 1_000
let lostLetterAt = -Infinity // when a letter was typed that nothing took, as long as no other key has followed

if (typeof document !== 'undefined') {
  document.addEventListener('keydown', ({ key, ctrlKey, metaKey, timeStamp }) => {
    const isLost = document.activeElement?.matches('body, [data-view-top], [data-modal]')
    lostLetterAt = isLost && key.length === 1 && !ctrlKey && !metaKey ? timeStamp : -Infinity
  })
}

/**
 * Calls a function that moves the focus to what comes late. If the user is typing meanwhile, it waits: the rest of a word
 * of which the beginning was lost must not get into a cell or a document.
 */
export function onceTypingRests(takeFocus: () => void): void {
  const waitMs = lostLetterAt + WORD_MS - performance.now()
  if (waitMs > 0) setTimeout(() => onceTypingRests(takeFocus), waitMs)
  else takeFocus()
}

/** Focuses rows or a text that come later than their view, if the focus waits for them. */
export function takeWaitingFocus(work: HTMLElement): void {
  onceTypingRests(() => focusWaitedFor(work))
}

function focusWaitedFor(work: HTMLElement): void {
  const { activeElement } = document
  if (!waitsForRows(activeElement) || !activeElement?.parentElement?.contains(work)) return
  const around = work.parentElement?.closest<HTMLElement>('[data-work]') // read from its top
  ;(around ?? work).focus({ preventScroll: true })
}

function waitsForRows(place: Element | null): boolean {
  return place?.matches('[data-view-top]') ?? false
}

/** Focuses something that has just come up, if the focus is idle. Behind a dialog it must not take what is typed. */
export function takeIdleFocus(work: Focusable | null, { isQuestion = false } = {}): void {
  onceTypingRests(() => focusIfIdle(work, isQuestion))
}

interface Focusable {
  focus(options?: FocusOptions): void
}

function focusIfIdle(work: Focusable | null, isQuestion: boolean): void {
  const { activeElement } = document
  const isIdle =
    activeElement === document.body || activeElement === leaving || waitsForRows(activeElement)
  if (!isIdle && !(isQuestion && activeElement === restsOn)) return
  const dialog = openDialog()
  const isHidden = dialog && !(work instanceof Node && dialog.contains(work))
  const place = isHidden ? dialog : work
  place?.focus({ preventScroll: true })
}

function openDialog(): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>('[data-modal][data-state="open"]')].at(-1)
}
