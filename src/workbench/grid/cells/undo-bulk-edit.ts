// Takes back a paste or another change of many cells, which may have replaced values that the user typed.

import { editsOf, errorsElsewhere, withTabEdits } from '../../store/edits/edits-by-tab'
import type { Session } from '../../store/session/session'
import { useSession } from '../../store/use-session'
import { clearGridMessage, useGridMessage, type GridMessage } from './grid-messages'

/** Whether the change that the message reports can be taken back: nothing was staged, saved or refused since. */
export function canUndo(
  { pendingEditsByTab, committingTabs, editConflicts }: Session,
  message: GridMessage | null,
): boolean {
  if (!message?.undo) return false
  if (committingTabs.includes(message.tabId) || editConflicts?.tabId === message.tabId) return false
  const { before, after } = message.undo
  return after.length > 0 && after !== before && editsOf(pendingEditsByTab, message.tabId) === after
}

/** Returns false when there is nothing to take back in this tab. */
export function undoBulkEdit(tabId: string): boolean {
  const { message } = useGridMessage.getState()
  const session = useSession.getState()
  if (!message?.undo || message.tabId !== tabId || !canUndo(session, message)) return false
  useSession.setState({
    pendingEditsByTab: withTabEdits(session.pendingEditsByTab, tabId, message.undo.before),
    pendingEditsErrors: errorsElsewhere(session.pendingEditsErrors, tabId),
  })
  clearGridMessage()
  return true
}
