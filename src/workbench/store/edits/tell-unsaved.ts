// Does the user see that a table's changes could not be saved? The table says why. Whoever went elsewhere while they
// were being saved reads it in the top bar.

import type { Session, SessionGet, SessionSet } from '../session/session'
import { useUpdateToasts } from '../use-update-toasts'

const TOAST = 'not-saved-'

/** Takes back what is no longer true, since the changes were discarded or saved, or their tab was closed. */
export function forgetSettled({ tabs, pendingEditsErrors, editConflicts }: Session): void {
  const { toasts, dismiss } = useUpdateToasts.getState()
  for (const { id } of toasts) {
    if (!id.startsWith(TOAST)) continue
    const tabId = id.slice(TOAST.length)
    const isOpen = tabs.some((tab) => tab.id === tabId)
    if (!isOpen || !(pendingEditsErrors.has(tabId) || editConflicts?.tabId === tabId)) dismiss(id)
  }
}

export function tellUnsaved(set: SessionSet, get: SessionGet, tabId: string): void {
  const { push, dismiss } = useUpdateToasts.getState()
  const { pendingEditsErrors, editConflicts, connectionActionGate, activeTabId, canvasMode, tabs } =
    get()
  const id = TOAST + tabId
  const tab = tabs.find((candidate) => candidate.id === tabId)
  const error = pendingEditsErrors.get(tabId)
  const isInFront = activeTabId === tabId && canvasMode === 'database'
  const isSaved = !error && editConflicts?.tabId !== tabId
  // A question about leaving the connection shows the reason itself.
  if (!tab || isSaved || isInFront || connectionActionGate) return dismiss(id)
  const show = () => {
    dismiss(id)
    get().setActiveTab(tabId)
    set({ canvasMode: 'database' })
  }
  push({
    id,
    tone: 'warn',
    title: `${error?.outcome === 'unknown' ? 'Perhaps not saved' : 'Not saved'}: ${tab.title}`,
    ...(error && { detail: error.message }),
    actions: [{ label: 'Show', run: show }],
  })
}
