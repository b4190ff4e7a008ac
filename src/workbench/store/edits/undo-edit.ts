// Undoes the staged changes of a tab one at a time, the newest first, and does them again. What is saved stays
// saved.

import type { Session } from '../session'
import { useSession } from '../use-session'
import { isCommitUnderWay } from './commit-edits'
import { lastStep, turnStep, type Way } from './edit-steps'
import { editsOf, withTabEdits } from './edits-by-tab'

/** Why nothing can be undone (or done again) in this tab now, in the words the user reads. */
export function undoRefusal(
  { pendingEditsByTab, connectionGen, editConflicts }: Session,
  tabId: string,
  way: Way = 'undo',
): string | undefined {
  if (isCommitUnderWay()) return `The changes are being saved. There is nothing to ${way} now.`
  if (editConflicts?.tabId === tabId) {
    return 'Review the rows that could not be saved first, or discard the changes.'
  }
  const edits = editsOf(pendingEditsByTab, tabId)
  const step = lastStep(tabId, way)
  if (step?.after === edits && step.connectionGen === connectionGen) return undefined
  if (way === 'redo') return 'Nothing to redo here.'
  return edits.length > 0
    ? 'Nothing more can be undone here. The changes that are left can be discarded.'
    : 'Nothing to undo here. What is saved stays saved.'
}

/** Returns false when there is nothing to undo, or to do again. */
export function undoEdit(tabId: string, way: Way = 'undo'): boolean {
  const session = useSession.getState()
  const step = lastStep(tabId, way)
  if (!step || undoRefusal(session, tabId, way) !== undefined) return false
  turnStep(step, way)
  useSession.setState({
    pendingEditsByTab: withTabEdits(session.pendingEditsByTab, tabId, step.before),
    pendingEditsError: null,
  })
  return true
}
