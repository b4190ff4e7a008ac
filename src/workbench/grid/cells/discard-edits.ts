// Discards staged edits. One press may throw away an hour of work, so it can be undone for a while.

import { counted } from '../../../shared/plural'
import { sameTarget } from '../../../shared/recovery/same-target'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { editsOf, errorsElsewhere, withTabEdits } from '../../store/edits/edits-by-tab'
import { isChangedCell, isNewRow, type PendingEdit } from '../../store/session/pending-edit'
import { withReturned } from '../../store/edits/stage-edits'

const UNDO_WITHIN_MS = 10_000
const TOAST = 'discarded-edits'

export function discardEdits(tabId = useSession.getState().activeTabId): void {
  discardOnly((_, holder) => holder === tabId)
}

/** Discards what a tab has staged for some columns. New rows stay, without these values. */
export function discardColumns(columns: readonly string[], tabId: string): void {
  discardOnly(
    (edit, holder) => holder === tabId && isChangedCell(edit) && columns.includes(edit.column),
  )
  useSession.setState(({ pendingEditsByTab, pendingEditsErrors }) => {
    const edits = editsOf(pendingEditsByTab, tabId).map((edit) => {
      if (!isNewRow(edit)) return edit
      const values = Object.entries(edit.values).filter(([column]) => !columns.includes(column))
      return { ...edit, values: Object.fromEntries(values) }
    })
    return {
      pendingEditsByTab: withTabEdits(pendingEditsByTab, tabId, edits),
      pendingEditsErrors: errorsElsewhere(pendingEditsErrors, tabId),
    }
  })
}

/** Discards the edits that `isMeant` picks, whichever tabs hold them. */
export function discardOnly(isMeant: (edit: PendingEdit, tabId: string) => boolean): void {
  const { pendingEditsByTab, revertPendingEdits } = useSession.getState()
  let count = 0
  const discarded = new Map<string, readonly PendingEdit[]>()
  for (const [tabId, edits] of pendingEditsByTab) {
    const given = edits.filter((edit) => isMeant(edit, tabId))
    if (given.length === 0) continue
    count += given.length
    discarded.set(tabId, given)
    revertPendingEdits({ tabId })
    const kept = edits.filter((edit) => !given.includes(edit))
    useSession.setState(({ pendingEditsByTab: now }) => ({
      pendingEditsByTab: withTabEdits(now, tabId, kept),
    }))
  }
  if (count === 0) return
  const { push, dismiss } = useUpdateToasts.getState()
  const undo = () => {
    dismiss(TOAST)
    useSession.setState(({ tabs, pendingEditsByTab, connectionGen }) => {
      let now = pendingEditsByTab
      for (const [tabId, edits] of discarded) {
        if (!tabs.some(({ id }) => id === tabId)) continue
        const restored = edits.map((edit) => ({ ...edit, connectionGen })) // the session may be another one by now
        now = withTabEdits(now, tabId, withReturned(editsOf(now, tabId), restored))
      }
      return { pendingEditsByTab: now }
    })
  }
  push(
    {
      id: TOAST,
      tone: 'info',
      title: `Discarded ${counted(count, 'change')}.`,
      actions: [{ label: 'Undo', run: undo }],
    },
    UNDO_WITHIN_MS,
  )
}

// Withdraws the offer to restore edits when the connection leads to another server: the tabs stay, but the
// edits were made for other rows.
let openedLast = useSession.getState().activeConfig
useSession.subscribe(({ activeConfig }) => {
  if (activeConfig === null || activeConfig === openedLast) return
  if (openedLast && !sameTarget(activeConfig, openedLast)) {
    useUpdateToasts.getState().dismiss(TOAST)
  }
  openedLast = activeConfig
})
