// How shortcuts are written: with glyphs on macOS (⌘⇧K), with names elsewhere (Ctrl+Shift+K).

import { binding, type BindingId, type Chord } from './keymap'

const MAC_KEYS: Readonly<Record<string, string>> = {
  Enter: '⏎',
  Escape: 'Esc',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
}

const OTHER_KEYS: Readonly<Record<string, string>> = { ...MAC_KEYS, Enter: 'Enter', '⏎': 'Enter' }

// In the order in which the names are written.
const MODIFIERS = [
  ['⌃', 'Ctrl'],
  ['⌘', 'Ctrl'],
  ['⌥', 'Alt'],
  ['⇧', 'Shift'],
] as const

export function formatBinding(id: BindingId, isMac: boolean): string {
  const { keys, chord } = binding(id)
  return keys === undefined ? formatChord(chord, isMac) : formatKeys(keys, isMac)
}

export function formatChord({ key, mod, alt, shift }: Chord, isMac: boolean): string {
  const shown = displayKey(key, isMac)
  if (isMac) return [mod && '⌘', alt && '⌥', shift && '⇧', shown].filter(Boolean).join('')
  return [mod && 'Ctrl', alt && 'Alt', shift && 'Shift', shown].filter(Boolean).join('+')
}

export function displayKey(key: string, isMac = true): string {
  return (isMac ? MAC_KEYS : OTHER_KEYS)[key] ?? (/^[a-z]$/.test(key) ? key.toUpperCase() : key)
}

/** Translates a text in macOS glyphs, which may name several keys: "Tab / ⇧Tab". */
export function formatKeys(keys: string, isMac: boolean): string {
  if (isMac) return keys
  return keys
    .split(/(\s+(?:\/\s+)?)/)
    .map((part) => (part.trim() === '' || part.trim() === '/' ? part : formatKeyToken(part)))
    .join('')
}

/** "⇧⌘K" → "Ctrl+Shift+K". The last character is always the key, a lone ⇧ included. */
export function formatKeyToken(token: string): string {
  const characters = [...token]
  const isModifier = (character: string) => MODIFIERS.some(([glyph]) => glyph === character)
  let taken = 0
  while (taken < characters.length - 1 && isModifier(characters[taken] ?? '')) taken++
  const held = characters.slice(0, taken)
  const key = characters.slice(taken).join('')
  const names = MODIFIERS.filter(([glyph]) => held.includes(glyph)).map(([, name]) => name)
  return [...new Set<string>(names), OTHER_KEYS[key] ?? key].join('+')
}
