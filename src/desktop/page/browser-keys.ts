// Which keys does the browser take for itself? It would close, reload, save, print or zoom the page, or
// open windows of its own; what edits text stays with it.

import { latinLetter } from '../../shared/keymap/latin-letter'

type Press = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'getModifierState'
>

const PLAIN = /^(F1|F3|F5|F6|F7|F10|F12|Browser.+)$/ // help, find, reload, address, caret, menu, tools
const EDITING = /^(Arrow.+|Home|End|PageUp|PageDown|Backspace|Enter|Tab|Control|Shift|Alt|Meta)$/

export function isBrowserKey(press: Press, isMac: boolean): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = press
  if (key === 'F10' && shiftKey) return false // asks for the menu of what has the focus, as a right click does
  if (PLAIN.test(key)) return true
  if (press.getModifierState('AltGraph')) return false // it writes characters such as @ and €
  if (key === 'Escape') return shiftKey // the browser's task manager
  if (isMac && metaKey && isSystemKey(press)) return false
  if (isMac ? metaKey : ctrlKey) {
    if (EDITING.test(key)) return false
    if (key === 'Delete' || key === 'Insert') return shiftKey
    return !(shiftKey ? 'vz' : 'acvxyz').includes(latinLetter(press))
  }
  // With Alt alone: back, forward, the start page, and the browser's menus by their letters.
  return altKey && !isMac && (/^(Arrow(Left|Right)|Home)$/.test(key) || key.length === 1)
}

/** Hide, minimise, lock the screen, fill it, choose a character: macOS itself has keys for these. */
function isSystemKey(press: Press): boolean {
  if (press.ctrlKey) return true
  // With Option the H key says "˙".
  const letter = press.altKey ? press.code.replace('Key', '').toLowerCase() : latinLetter(press)
  return !press.shiftKey && ['h', 'm'].includes(letter)
}
