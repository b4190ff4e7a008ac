// The shortcuts of menu items: the menu writes them as accelerators ("CmdOrCtrl+Shift+Return"), the
// user reads and presses them like any other shortcut of the application.
import { formatChord } from '../../shared/keymap/format-binding'
import type { Chord } from '../../shared/keymap/keymap'
import { runsOnMac } from '../../shared/keymap/runs-on-mac'

export const isMac = runsOnMac

const KEYS: Readonly<Record<string, string>> = {
  Return: 'Enter',
  Plus: '=',
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
}

export function acceleratorChord(accelerator: string): Chord {
  const modifiers = accelerator.split('+')
  const key = modifiers.pop() ?? ''
  return {
    key: KEYS[key] ?? (key.length === 1 ? key.toLowerCase() : key),
    mod: modifiers.some((name) => /^(CmdOrCtrl|Cmd|Ctrl)$/.test(name)),
    shift: modifiers.includes('Shift'),
    alt: modifiers.includes('Alt'),
  }
}

export function shownShortcut(accelerator: string): string {
  return formatChord(acceleratorChord(accelerator), isMac)
}
