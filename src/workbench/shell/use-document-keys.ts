// Which keys are commands in the whole window?

import { useEffect } from 'react'
import {
  matchesBinding,
  matchesChord,
  matchGlobalBinding,
  selectTabIndex,
} from '../../shared/keymap/match-chord'
import { chooseCommand } from '../commands/choose-command'
import { commandFacts } from '../commands/command-facts'
import { runCommand } from '../commands/run-command'
import { selectTabAt } from '../commands/visible-tabs'
import { finishOpenEditor } from '../store/tables/open-editor'
import { showsSession } from '../store/slices/connection-slice'
import { useSession } from '../store/use-session'

export function useDocumentKeys(): void {
  useEffect(() => {
    document.addEventListener('keydown', giveCommand)
    document.addEventListener('input', noteTyping, true)
    window.addEventListener('keydown', stopRepeated, true)
    window.addEventListener('keydown', comeLast, true)
    return () => {
      window.removeEventListener('keydown', stopRepeated, true)
      document.removeEventListener('keydown', giveCommand)
      document.removeEventListener('input', noteTyping, true)
      window.removeEventListener('keydown', comeLast, true)
      window.removeEventListener('keydown', claimShortcut)
    }
  }, [])
}

/**
 * Stops a held key from starting something again: a statement, a save, a close. Moving and typing go on. Runs
 * before all other listeners, those of the editor and the application menu included.
 */
function stopRepeated(event: KeyboardEvent): void {
  if (!event.repeat || !startsSomething(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

function startsSomething(event: KeyboardEvent): boolean {
  const id = matchGlobalBinding(event)?.id
  if (id !== undefined) return !commandFacts[id].repeats
  if (matchesBinding(event, 'askAi') || matchesBinding(event, 'formatSql')) return true
  if (event.key === 'Escape') return isInDialog() // must not close what lies under a dialog that it has just closed
  return event.key === 'Enter' && (event.target as Element).closest(PRESSED) !== null
}

// Elements that Enter presses. A held Enter would also answer the question that the first press opened.
const PRESSED = 'button, a, summary, form input, [role="menuitem"]'

/** Screens add listeners to the window later. Adding ours again at each key lets it run after them. */
function comeLast(): void {
  window.removeEventListener('keydown', claimShortcut)
  window.addEventListener('keydown', claimShortcut)
}

/** Keeps a shortcut that did nothing here from the application menu, which would run it behind a dialog. */
function claimShortcut(event: KeyboardEvent): void {
  if (matchGlobalBinding(event) || selectTabIndex(event) !== undefined) event.preventDefault()
}

function giveCommand(event: KeyboardEvent): void {
  const target = event.target as Element
  // The code editor itself passes on the keys that it does not use.
  if (event.defaultPrevented || target.closest('.monaco-editor')) return
  const typing = isTextField(target)
  if (!typing && isUndoOrRedo(event)) {
    event.preventDefault()
    return
  }
  if (!typing && matchesChord(event, { key: 'a', mod: true })) {
    event.preventDefault() // the browser would mark texts all over the window
    return
  }
  const leaves = event.key === 'Escape' && !event.repeat && !(typing && holdsTyping())
  if (leaves && !isInDialog() && closeFullPage()) {
    event.preventDefault()
    return
  }

  const inDialog = isInDialog()
  const tabIndex = selectTabIndex(event)
  if (tabIndex !== undefined) {
    if (inDialog || !showsSession(useSession.getState())) return
    event.preventDefault()
    finishOpenEditor()
    selectTabAt(tabIndex)
    return
  }

  const id = matchGlobalBinding(event)?.id
  if (id === undefined) return
  if (typing && commandFacts[id].inField === false) return
  if (inDialog && !commandFacts[id].inDialog) return
  if (inDialog ? chooseCommand(id) : runCommand(id)) event.preventDefault()
}

const typedIn = new WeakSet<EventTarget>()

function noteTyping({ target }: Event): void {
  if (target) typedIn.add(target)
}

/** Whether a field in sight holds what the user typed. Escape is then meant for the field, and must lose nothing. */
function holdsTyping(): boolean {
  const fields = document.querySelectorAll<HTMLInputElement>('input, textarea, select')
  return [...fields].some((field) => typedIn.has(field) && field.value !== '')
}

/** Undo and Redo. Outside a text field, the browser would undo the last typing in any other field. */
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

/** Goes back from a screen that fills the main area. Returns false when there is none. */
function closeFullPage(): boolean {
  const { canvasMode, closePage } = useSession.getState()
  if (canvasMode === 'database') return false
  closePage()
  return true
}
