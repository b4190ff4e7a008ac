/*
 * Sorts key presses, written as short texts, into those the browser would act on and those it
 * would not. The helper turns each text into the few event fields that isBrowserKey reads; the
 * first two tables run as on other systems, the last as on a Mac.
 */
import { expect, test } from 'vitest'
import { isBrowserKey } from './browser-keys'

/** "Ctrl+Shift+w", with the physical key after an "@" where the layout has another letter there. */
function press(keys: string) {
  const [held = '', code = ''] = keys.split('@')
  const modifiers = held.split('+')
  const key = modifiers.pop() ?? ''
  return {
    key,
    code: code || `Key${key.toUpperCase()}`,
    ctrlKey: modifiers.some((name) => name === 'Ctrl' || name === 'AltGr'),
    altKey: modifiers.some((name) => name === 'Alt' || name === 'AltGr'),
    shiftKey: modifiers.includes('Shift'),
    metaKey: modifiers.includes('Cmd'),
    // Ignores which modifier is asked for, as isBrowserKey asks for AltGraph alone.
    getModifierState: () => modifiers.includes('AltGr'),
  }
}

test.each([
  'Ctrl+w',
  'Ctrl+Shift+c',
  'Ctrl+Shift+Delete',
  'Ctrl+ц@KeyW',
  'Alt+ArrowLeft',
  'Alt+f',
  'F5',
])('%s would act on the browser', (keys) => expect(isBrowserKey(press(keys), false)).toBe(true))

test.each([
  'Ctrl+c',
  'Ctrl+Shift+z',
  'Ctrl+м@KeyV',
  'Ctrl+Shift+ArrowLeft',
  'AltGr+@KeyQ',
  'Alt+F4',
  'Shift+F10',
  'q',
])('%s writes, edits, or belongs to the desktop', (keys) =>
  expect(isBrowserKey(press(keys), false)).toBe(false),
)

test.each([
  ['Cmd+w', true],
  ['Cmd+Shift+h', true], // ours: the query history
  ['Ctrl+e', false],
  ['Alt+l', false],
  ['Cmd+h', false],
  ['Cmd+Alt+˙@KeyH', false],
  ['Cmd+m', false],
  ['Ctrl+Cmd+q', false],
  ['Ctrl+Cmd+f', false],
  ['Ctrl+Cmd+ @Space', false],
])('on a Mac %s would act on the browser: %s', (keys, expected) =>
  expect(isBrowserKey(press(keys), true)).toBe(expected),
)
