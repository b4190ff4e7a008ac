// A shortcut as the code editor wants it: modifiers and key combined into one number.

import type { Chord } from '../../shared/keymap/keymap'

/** The editor's own tables, handed in so that this file does not load the editor. */
export interface EditorKeys {
  readonly KeyMod: { readonly CtrlCmd: number; readonly Shift: number; readonly Alt: number }
  readonly KeyCode: object // name → number
}

const CODE_NAMES: Readonly<Record<string, string>> = {
  Enter: 'Enter',
  Escape: 'Escape',
  '.': 'Period',
  '/': 'Slash',
  ',': 'Comma',
  '=': 'Equal',
  '-': 'Minus',
  '0': 'Digit0',
}

export function editorKeybinding({ KeyMod, KeyCode }: EditorKeys, chord: Chord): number {
  const { key, mod, shift, alt } = chord
  const modifiers = (mod ? KeyMod.CtrlCmd : 0) | (shift ? KeyMod.Shift : 0) | (alt ? KeyMod.Alt : 0)
  return modifiers | editorKeyCode(KeyCode, key)
}

export function editorKeyCode(codes: object, key: string): number {
  const name = CODE_NAMES[key] ?? (/^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : undefined)
  const code = name && (codes as Readonly<Record<string, number>>)[name]
  if (typeof code !== 'number') throw new Error(`The editor has no key code for "${key}".`)
  return code
}
