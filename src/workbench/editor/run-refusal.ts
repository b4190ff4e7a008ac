import { useActiveTabSelect } from '../store/panes/use-active-tab'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { showsSession } from '../store/slices/connection-slice'
import { useSession } from '../store/use-session'

/**
 * Why the text of the surrounding editor cannot run now, in the words the user reads; undefined when it can.
 * Each half of a split window answers for its own tab.
 */
export function useRunRefusal(): string | undefined {
  const isConnected = useSession(showsSession) // a lost connection is opened again first
  const refusal = useActiveTabSelect(tabRefusal)
  return isConnected ? refusal : 'Connect to a database to run SQL.'
}

function tabRefusal(tab: WorkbenchTab | undefined): string | undefined {
  if (tab?.queryRunState === 'running') return 'A statement of this tab is running.'
  if (!tab || !/\S/.test(tab.sql)) return 'Write a statement to run it.'
  return undefined
}
