// Gives up a tab's staged edits. One press may throw away an hour of work, so it can be taken back for a while.

import { counted } from '../../../shared/plural'
import { sameTarget } from '../recovery/pending-recoveries'
import { useSession } from '../use-session'
import { useUpdateToasts } from '../use-update-toasts'
import { editsOf, withTabEdits } from './edits-by-tab'

const UNDO_WITHIN_MS = 10_000
const TOAST = 'discarded-edits'

export function discardEdits(tabId = useSession.getState().activeTabId): void {
  const { pendingEditsByTab, revertPendingEdits } = useSession.getState()
  const discarded = editsOf(pendingEditsByTab, tabId)
  const { length: count } = discarded
  if (count === 0) return
  revertPendingEdits({ tabId })
  const { push, dismiss } = useUpdateToasts.getState()
  const undo = () => {
    dismiss(TOAST)
    useSession.setState(({ tabs, pendingEditsByTab: now, connectionGen }) => {
      // What was staged since then is about the same cells, perhaps.
      const isFree = editsOf(now, tabId).length === 0 && tabs.some(({ id }) => id === tabId)
      if (!isFree) return {}
      const restored = discarded.map((edit) => ({ ...edit, connectionGen })) // reconnected since, perhaps
      return { pendingEditsByTab: withTabEdits(now, tabId, restored) }
    })
  }
  push(
    {
      ...{ id: TOAST, tone: 'info' },
      title: `Discarded ${counted(count, 'change')}.`,
      actions: [{ label: 'Undo', run: undo }],
    },
    UNDO_WITHIN_MS,
  )
}

// The tabs stay when their connection is pointed at another server, whose rows the edits were not made for.
let openedLast = useSession.getState().activeConfig
useSession.subscribe(({ activeConfig }) => {
  if (activeConfig === null || activeConfig === openedLast) return
  if (openedLast && !sameTarget(activeConfig, openedLast)) {
    useUpdateToasts.getState().dismiss(TOAST)
  }
  openedLast = activeConfig
})
