// What the user decides about a row that a commit could not save. Nothing is sent: the edits stay staged,
// changed or not, until the next commit.

import { reloadTableTab } from '../tables/load-table-tab'
import type { Session, SessionGet, SessionSet } from '../session/session'
import { conflictSummary, keepMine, takeTheirs } from './edit-conflicts'
import { editsOf, errorsElsewhere, withError, withTabEdits } from './edits-by-tab'
import type { EditConflictItem } from '../session/pending-edit'

export function resolveEditConflict(
  set: SessionSet,
  get: SessionGet,
  itemId: string,
  choice: 'mine' | 'theirs',
): void {
  const { editConflicts: review, pendingEditsByTab } = get()
  const item = review?.items.find(({ id }) => id === itemId)
  if (!review || !item) return
  const { tabId } = review
  const edits = editsOf(pendingEditsByTab, tabId)
  const resolved = choice === 'mine' ? keepMine(edits, item) : takeTheirs(edits, item)
  if (choice === 'mine' && resolved === edits) return
  const left = review.items.filter((other) => other !== item)
  set({ pendingEditsByTab: withTabEdits(pendingEditsByTab, tabId, resolved) })
  set(left.length > 0 ? openReview(tabId, left, review.othersSaved) : withoutReview(tabId))
  void reloadTableTab(set, get, tabId, { after: 'save' }) // does nothing for other tabs
}

/** Drops what is said of a tab's last commit. That of another tab stays until the user has seen to it. */
export function withoutReview(tabId: string) {
  return ({ editConflicts, pendingEditsErrors }: Session): Partial<Session> => ({
    ...(editConflicts?.tabId === tabId && { editConflicts: null, editConflictsOpen: false }),
    pendingEditsErrors: errorsElsewhere(pendingEditsErrors, tabId),
  })
}

export function openReview(
  tabId: string,
  items: readonly EditConflictItem[],
  othersSaved: boolean | undefined,
) {
  const editIds = items.flatMap((item) => item.editIds)
  const failure = { message: conflictSummary(items), editIds }
  return ({ pendingEditsErrors }: Session) => ({
    editConflicts: { tabId, items, ...(othersSaved && { othersSaved }) },
    editConflictsOpen: true,
    pendingEditsErrors: withError(pendingEditsErrors, tabId, failure),
  })
}
