// Does the user see that a table's changes could not be saved? The table says why. Whoever went elsewhere while they
// were being saved reads it in the top bar.

import type { SessionGet, SessionSet } from '../session/session'
import { useUpdateToasts } from '../use-update-toasts'

export function tellUnsaved(set: SessionSet, get: SessionGet, tabId: string): void {
  const { push, dismiss } = useUpdateToasts.getState()
  const { pendingEditsErrors, editConflicts, connectionActionGate, activeTabId, canvasMode, tabs } =
    get()
  const id = `not-saved-${tabId}`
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
