import { useUpdateToasts } from '../store/use-update-toasts'
import { useSession } from '../store/use-session'

/**
 * Shows a message about a failed change, unless the user is looking at the table's structure, where the
 * reason is shown.
 */
export function tellFailureElsewhere(tabId: string, table: string, message: string): void {
  const { activeTabId, canvasMode, tabs } = useSession.getState()
  const isInFront = activeTabId === tabId && canvasMode === 'database'
  if (isInFront && tabs.some(({ id, viewMode }) => id === tabId && viewMode === 'structure')) return
  useUpdateToasts.getState().push({
    id: `structure-${tabId}`,
    tone: 'warn',
    actions: [],
    title: `The change of ${table} ended with an error`,
    detail: message,
  })
}
