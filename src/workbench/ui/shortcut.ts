// Shortcuts as this machine writes them, for hints beside buttons and entries.

import { formatBinding, formatKeys } from '../../shared/keymap/format-binding'
import type { BindingId } from '../../shared/keymap/keymap'
import { bridgePlatform } from '../base/page-platform'

export const isMac = bridgePlatform() === 'darwin'

/** In front of a key: `${MOD}K`, or better `kbd('K')`. */
export const MOD = isMac ? '⌘' : 'Ctrl'

const BARE_KEYS = ['Esc', 'Escape', 'Enter', 'Space', 'Tab', 'F2']

export function shortcut(id: BindingId): string {
  return formatBinding(id, isMac)
}

/** A key with the primary modifier, written in glyphs: `kbd('⇧F')` returns ⌘⇧F or Ctrl+Shift+F. */
export function kbd(key: string): string {
  if (key === 'Escape') return 'Esc'
  return formatKeys(BARE_KEYS.includes(key) ? key : `⌘${key}`, isMac)
}
