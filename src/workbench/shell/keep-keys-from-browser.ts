// The window is a browser's, which would close, reload, save or zoom the page on a key that nobody took.
// This listener is the last to hear a key, and leaves it only what edits text.

import { isMac } from '../commands/shortcut'

const EDITING_LETTERS = ['a', 'c', 'v', 'x', 'y', 'z']
const EDITING_KEYS =
  /^(Arrow.+|Home|End|PageUp|PageDown|Backspace|Delete|Insert|Enter|Tab|Control|Shift|Alt|Meta)$/
const BROWSER_KEYS = ['F1', 'F3', 'F5', 'F6', 'F7'] // help, find, reload, address, caret

export function keepKeyFromBrowser(event: KeyboardEvent): void {
  if (!event.defaultPrevented && isBrowserKey(event)) event.preventDefault()
}

function isBrowserKey({ key, code, metaKey, ctrlKey, altKey }: KeyboardEvent): boolean {
  if (BROWSER_KEYS.includes(key)) return true
  const mod = isMac ? metaKey : ctrlKey // on macOS, Ctrl and a letter move the caret
  if (!mod) return altKey && ['ArrowLeft', 'ArrowRight', 'Home'].includes(key) && !isMac
  // A keyboard without Latin letters still edits with the keys where they would be.
  const letter = /^[a-z]$/i.test(key) ? key : code.replace('Key', '')
  return !EDITING_LETTERS.includes(letter.toLowerCase()) && !EDITING_KEYS.test(key)
}
