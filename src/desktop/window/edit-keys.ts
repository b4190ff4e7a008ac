// The keys that carry an item of the Edit menu to whatever has the focus. The code editor and the grid keep
// their own selection and history, and know these commands by their shortcuts only.

const SHORTCUTS: Readonly<Record<string, { letter: string; shift?: boolean }>> = {
  undo: { letter: 'Z' },
  redo: { letter: 'Z', shift: true },
  copy: { letter: 'C' },
  selectAll: { letter: 'A' },
}

const MOD = process.platform === 'darwin' ? 4 : 2 // Command or Ctrl, as the browser counts modifiers
const SHIFT = 8

/**
 * Returns the key for a command. Cut, paste and delete get a key without a meaning, since they arrive as
 * clipboard events.
 */
export function editKey(command: string): Record<string, string | number> {
  const shortcut = SHORTCUTS[command]
  if (!shortcut) return {}
  const { letter, shift } = shortcut
  return {
    key: shift ? letter : letter.toLowerCase(),
    code: `Key${letter}`,
    windowsVirtualKeyCode: letter.charCodeAt(0),
    modifiers: shift ? MOD | SHIFT : MOD,
  }
}
