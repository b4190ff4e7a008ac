// Does a key press mean this shortcut? Layouts and held modifiers change what a key says, so some keys are
// told by their place on the keyboard.

import { latinLetter } from './latin-letter'
import {
  binding,
  KEYMAP,
  type Binding,
  type BindingId,
  type Chord,
  type GlobalBindingId,
} from './keymap'
import { runsOnMac } from './runs-on-mac'

/** The fields of the browser's key event that count. */
export interface KeyPress {
  readonly key: string
  readonly code: string // the physical key; may be empty
  readonly metaKey: boolean
  readonly ctrlKey: boolean
  readonly shiftKey: boolean
  readonly altKey: boolean
}

/** The first global binding that these keys mean. */
export function matchGlobalBinding(press: KeyPress, isMac = runsOnMac): GlobalBinding | undefined {
  return KEYMAP.filter(isGlobal).find(({ id }) => matchesBinding(press, id, isMac))
}

type GlobalBinding = Binding & { readonly id: GlobalBindingId }

function isGlobal(binding: Binding): binding is GlobalBinding {
  return binding.scope === 'global'
}

export function matchesBinding(press: KeyPress, id: BindingId, isMac = runsOnMac): boolean {
  const { chord, altChords = [] } = binding(id)
  return [chord, ...altChords].some((candidate) => matchesChord(press, candidate, isMac))
}

export function matchesChord(press: KeyPress, chord: Chord, isMac = runsOnMac): boolean {
  const { key, mod = false, shift = false, alt = false } = chord
  if (isModHeld(press, isMac) !== mod || press.shiftKey !== shift || press.altKey !== alt)
    return false

  const code = codeFor(key, alt)
  if (code && press.code) return press.code === code
  if (key === '=' && (press.key === '+' || ['Equal', 'NumpadAdd'].includes(press.code))) return true
  if (key === '-' && ['Minus', 'NumpadSubtract'].includes(press.code)) return true
  return normalizeKey(press.key) === normalizeKey(key) || latinLetter(press) === key
}

/** Undefined for a press that is none of ours: on a Mac, Control edits text, and with Command it belongs to the system. */
function isModHeld({ metaKey, ctrlKey }: KeyPress, isMac: boolean): boolean | undefined {
  if (!isMac) return metaKey || ctrlKey
  return ctrlKey ? undefined : metaKey
}

function keyCode(letter: string): string | undefined {
  return /^[a-z]$/i.test(letter) ? `Key${letter.toUpperCase()}` : undefined
}

/** The tab that Mod+1 … Mod+9 asks for, from 0; 8 stands for the last one. */
export function selectTabIndex(press: KeyPress, isMac = runsOnMac): number | undefined {
  if (!isModHeld(press, isMac) || press.shiftKey || press.altKey) return undefined
  const digit = press.code.startsWith('Digit') ? press.code.slice('Digit'.length) : press.key
  return /^[1-9]$/.test(digit) ? Number(digit) - 1 : undefined
}

export function normalizeKey(key: string): string {
  if (key === 'Return') return 'enter'
  return key === ' ' ? 'space' : key.toLowerCase()
}

/**
 * Returns the place of a key whose character cannot be compared: Shift turns brackets into braces,
 * and Option turns letters into other characters.
 */
function codeFor(key: string, alt: boolean): string | undefined {
  if (key === '[') return 'BracketLeft'
  if (key === ']') return 'BracketRight'
  return alt ? keyCode(key) : undefined
}
