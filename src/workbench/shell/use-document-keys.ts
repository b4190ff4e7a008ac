// Which keys of the whole window are commands?

import { useEffect } from 'react'
import {
  matchesBinding,
  matchesChord,
  matchGlobalBinding,
  selectTabIndex,
} from '../../shared/keymap/match-chord'
import { chooseCommand } from '../commands/choose-command'
import { runCommand } from '../commands/run-command'
import { selectTabAt } from '../commands/visible-tabs'
import { finishOpenEditor } from '../store/edits/open-editor'
import { useSession } from '../store/use-session'

export function useDocumentKeys(): void {
  useEffect(() => {
    document.addEventListener('keydown', giveCommand)
    window.addEventListener('keydown', stopRepeated, true)
    window.addEventListener('keydown', comeLast, true)
    return () => {
      window.removeEventListener('keydown', stopRepeated, true)
      document.removeEventListener('keydown', giveCommand)
      window.removeEventListener('keydown', comeLast, true)
      window.removeEventListener('keydown', claimShortcut)
    }
  }, [])
}

/**
 * A key that is held goes on moving and typing, and starts nothing again: no statement, no save, no close.
 * Heard before anything else, the editor and the application menu included.
 */
function stopRepeated(event: KeyboardEvent): void {
  if (!event.repeat || !startsSomething(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

const MOVES = ['nextTab', 'prevTab', 'nextPane', 'prevPane', 'selectTab']

function startsSomething(event: KeyboardEvent): boolean {
  const id = matchGlobalBinding(event)?.id
  if (id !== undefined) return !MOVES.includes(id)
  if (matchesBinding(event, 'askAi') || matchesBinding(event, 'formatSql')) return true
  if (event.key === 'Escape') return isInDialog() // what lies under the closed one stays
  return event.key === 'Enter' && (event.target as Element).closest(PRESSED) !== null
}

// Enter presses these, and a question that the first press opened would be answered by the next.
const PRESSED = 'button, a, summary, form input, [role="menuitem"]'

/** Screens listen at the window too, and later ones come after earlier ones: so this is added at each key. */
function comeLast(): void {
  window.removeEventListener('keydown', claimShortcut)
  window.addEventListener('keydown', claimShortcut)
}

/** What does nothing here must not reach the application menu, which would do it behind a dialog. */
function claimShortcut(event: KeyboardEvent): void {
  if (matchGlobalBinding(event) || selectTabIndex(event) !== undefined) event.preventDefault()
}

// In a text field these keys belong to the field.
const FIELD_COMMANDS = ['runQuery', 'runQueryAll', 'safeRun', 'cancelQuery', 'exportCsv']

// A dialog holds everything behind it: nobody wants to run SQL, or to close a tab, that they cannot see.
const DIALOG_COMMANDS = ['palette', 'cheatSheet', 'presentationMode']

function giveCommand(event: KeyboardEvent): void {
  const target = event.target as Element
  // The code editor hands on what it does not use itself.
  if (event.defaultPrevented || target.closest('.monaco-editor')) return
  const typing = isTextField(target)
  if (!typing && isUndoOrRedo(event)) {
    event.preventDefault()
    return
  }
  if (event.key === 'Escape' && !event.repeat && !typing && closeFullPage()) {
    event.preventDefault()
    return
  }

  const inDialog = isInDialog()
  const tabIndex = selectTabIndex(event)
  if (tabIndex !== undefined) {
    if (inDialog || useSession.getState().connectionState !== 'connected') return
    event.preventDefault()
    finishOpenEditor()
    selectTabAt(tabIndex)
    return
  }

  const id = matchGlobalBinding(event)?.id
  if (id === undefined) return
  if (typing && FIELD_COMMANDS.includes(id)) return
  if (inDialog && !DIALOG_COMMANDS.includes(id)) return
  if (inDialog ? chooseCommand(id) : runCommand(id)) event.preventDefault()
}

/** Outside a text field the browser would undo the last typing anywhere, as in the sidebar's search. */
function isUndoOrRedo(press: KeyboardEvent): boolean {
  return ['z', 'y'].some((key) => matchesChord(press, { key, mod: true, shift: press.shiftKey }))
}

function isInDialog(): boolean {
  return document.querySelector('[data-modal][data-state="open"]') !== null
}

function isTextField(element: Element): boolean {
  return (
    element.matches('input, textarea, select') ||
    (element instanceof HTMLElement && element.isContentEditable)
  )
}

/** Back from a screen that fills the window to the one before it. */
function closeFullPage(): boolean {
  const { canvasMode, closePage } = useSession.getState()
  if (canvasMode === 'database') return false
  closePage()
  return true
}
