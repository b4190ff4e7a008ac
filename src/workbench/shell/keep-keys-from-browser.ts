// The window is a browser's, which would close, reload, save or zoom the page on a key that nobody took.
// This listener is the last to hear a key, and leaves it only what edits text.

import { isMac } from '../commands/shortcut'

const EDITING_LETTERS = 'acvxyz'
const SHIFTED_EDITING_LETTERS = 'vz' // the others inspect the page, or search the browser's tabs
const EDITING_KEYS = /^(Arrow.+|Home|End|Page.+|Backspace|Delete|Insert|Enter|Tab)$/
const BROWSER_KEYS = ['F1', 'F3', 'F5', 'F6', 'F7'] // help, find, reload, address, caret

export function keepKeyFromBrowser(event: KeyboardEvent): void {
  if (!event.defaultPrevented && isBrowserKey(event)) event.preventDefault()
}

function isBrowserKey(event: KeyboardEvent): boolean {
  const { key, metaKey, ctrlKey, shiftKey, altKey } = event
  if (BROWSER_KEYS.includes(key)) return true
  if (isMac ? metaKey : ctrlKey) {
    if (EDITING_KEYS.test(key)) return key === 'Delete' && shiftKey // clears what the page stored
    return !(shiftKey ? SHIFTED_EDITING_LETTERS : EDITING_LETTERS).includes(letterOf(event))
  }
  // Its menu, and the page before this one. On macOS, Option types letters.
  return altKey && !isMac && /^([a-z]|ArrowLeft|ArrowRight|Home)$/i.test(key)
}

/** A keyboard without Latin letters still edits with the keys where they would be. */
function letterOf({ key, code }: KeyboardEvent): string {
  return (/^[a-z]$/i.test(key) ? key : code.replace('Key', '')).toLowerCase()
}
