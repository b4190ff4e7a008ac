// Shortcuts as the shell's menu wants them: "CmdOrCtrl+Shift+Return".

import { binding, type BindingId } from '../../shared/keymap/keymap'

export function accelerator(id: BindingId): string {
  const { mod, alt, shift, key } = binding(id).chord
  // Unset modifiers are falsy and drop out before the join.
  return [mod && 'CmdOrCtrl', alt && 'Alt', shift && 'Shift', acceleratorKeyName(key)]
    .filter(Boolean)
    .join('+')
}

export function acceleratorKeyName(key: string): string {
  if (key === 'Enter') return 'Return'
  if (key === '=') return 'Plus'
  // Names longer than one character lose only a leading "Arrow": "ArrowUp" gives "Up" and "F11"
  // stays as it is, while "e" gives "E".
  return key.length === 1 ? key.toUpperCase() : key.replace(/^Arrow/, '')
}
