// Runs a command from the application menu or the palette, or by one of the few keys that work above a
// dialog. A dialog hides the tab that a command works on and the screen that it opens, so some commands do
// not run then, or close it first.

import type { CommandId } from '../../shared/keymap/command-id'
import { useWorkbench, type Overlay } from '../store/use-workbench'
import { commandFacts } from './command-facts'
import { keepsChangedDialog } from './keeps-changed-dialog'
import { offersCommand, runCommand } from './run-command'

// These close without a question: they keep what was typed in them, or hold nothing that took long to type.
const QUIET: readonly Overlay[] = ['notebook', 'schemaDiff', 'codegen', 'dbSearch', 'cheatSheet']

export function chooseCommand(id: CommandId): boolean {
  const { dialog } = commandFacts[id]
  if (dialog === 'hidesTab' && isDialogOpen()) return false
  if (mayReplaceDialog(id) && offersCommand(id) && keepsChangedDialog()) return false
  if (dialog === 'closesIfQuiet' && offersCommand(id)) leaveQuietOverlay()
  return runCommand(id)
}

function mayReplaceDialog(id: CommandId): boolean {
  // The cheat sheet opens above a dialog, but takes the place of another overlay.
  if (id === 'cheatSheet') return useWorkbench.getState().overlay !== null
  return commandFacts[id].dialog !== 'stays'
}

function isDialogOpen(): boolean {
  return document.querySelector('[data-modal][data-state="open"]') !== null
}

/** Closes such an overlay, so that what opens next can be seen. */
export function leaveQuietOverlay(): void {
  const { overlay, setOverlay } = useWorkbench.getState()
  if (overlay && QUIET.includes(overlay)) setOverlay(null)
}
