import { tellElsewhere } from '../store/tell-elsewhere'
import { useSession } from '../store/use-session'

/**
 * Shows a message about a failed change, unless the user is looking at the table's structure, where the
 * reason is shown.
 */
export function tellFailureElsewhere(tabId: string, table: string, message: string): void {
  const { activeTabId, canvasMode, tabs } = useSession.getState()
  const isInFront = activeTabId === tabId && canvasMode === 'database'
  if (isInFront && tabs.some(({ id, viewMode }) => id === tabId && viewMode === 'structure')) return
  const title = `The change of ${table} ended with an error`
  tellElsewhere({ id: `structure-${tabId}`, title, detail: message, failed: true })
}
