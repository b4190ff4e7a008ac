// What does the connection do before it comes to a tab's own statement? The tab counts as running from the
// moment it asks, and should say what it waits for.

import { executingTabId } from '../../store/query/primary-requests'
import type { QueryLifecycle } from '../../store/session/query-lifecycle'
import { useSession } from '../../store/use-session'

/**
 * Returns the name of the work that the tab waits for; undefined when there is none. Components are not told of
 * changes, so it has to be called with each tick of the time.
 */
export function workAhead(tabId: string, { phase, aux }: QueryLifecycle): string | undefined {
  if (phase !== 'running' || aux) return undefined
  const { getState } = useSession
  const executing = executingTabId(getState)
  if (executing === undefined || executing === tabId) return undefined
  return getState().tabs.find(({ id }) => id === executing)?.title ?? 'Other work'
}
