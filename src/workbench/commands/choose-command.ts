// Runs what was chosen in the application menu or in the palette. Both can be used above a dialog, which
// hides the tab that a command works on, and the screen that it opens. So do the few keys that work there.

import type { CommandId } from '../../shared/keymap/command-id'
import { useWorkbench, type Overlay } from '../store/use-workbench'
import { keepsChangedDialog } from './keeps-changed-dialog'
import { offersCommand, runCommand } from './run-command'

// Nobody wants to run SQL, or to close a tab, that they cannot see.
const WORKS_ON_TAB: readonly CommandId[] = [
  ...(['runQuery', 'runQueryAll', 'safeRun', 'cancelQuery', 'formatSql'] as const),
  ...(['exportCsv', 'exportJson', 'commitEdits', 'saveFileAs', 'closeTab', 'closePane'] as const),
]

const OPENS_SCREEN: readonly CommandId[] = [
  ...(['newTab', 'openFile', 'erDiagram', 'pgListen', 'redisKeyspace', 'compareResults'] as const),
  ...(['settings', 'history', 'monitor', 'newConnection', 'splitPane', 'openDataFile'] as const),
]

// All others open something, for which a dialog may have to go.
const LEAVES_DIALOGS: readonly CommandId[] = [
  ...(['palette', 'presentationMode', 'toggleTheme', 'disconnect', 'refresh', 'wordWrap'] as const),
  ...(['toggleSidebar', 'toggleRightSidebar', 'toggleEditor', 'toggleAi', 'askAi'] as const),
  ...(['fontBigger', 'fontSmaller', 'fontReset', 'checkMigration', 'supportBundle'] as const),
]

// They keep what was typed in them, or hold nothing that took long to type.
const QUIET: readonly Overlay[] = ['notebook', 'schemaDiff', 'codegen', 'dbSearch', 'cheatSheet']

export function chooseCommand(id: CommandId): boolean {
  if (WORKS_ON_TAB.includes(id) && isDialogOpen()) return false
  if (mayReplaceDialog(id) && offersCommand(id) && keepsChangedDialog()) return false
  if (OPENS_SCREEN.includes(id) && offersCommand(id)) leaveQuietOverlay()
  return runCommand(id)
}

function mayReplaceDialog(id: CommandId): boolean {
  // The cheat sheet opens above a dialog, unless that has its place.
  if (id === 'cheatSheet') return useWorkbench.getState().overlay !== null
  return !LEAVES_DIALOGS.includes(id)
}

function isDialogOpen(): boolean {
  return document.querySelector('[data-modal][data-state="open"]') !== null
}

/** So that what opens next can be seen. */
export function leaveQuietOverlay(): void {
  const { overlay, setOverlay } = useWorkbench.getState()
  if (overlay && QUIET.includes(overlay)) setOverlay(null)
}
