import { activeTab } from '../store/tabs/patch-tab'
import type { Session } from '../store/session'

/** Why the active editor's text cannot run now, in the words the user reads; undefined when it can. */
export function runRefusal(session: Session): string | undefined {
  const tab = activeTab(session)
  if (session.connectionState !== 'connected') return 'Connect to a database to run SQL.'
  if (tab?.queryRunState === 'running') return 'A statement of this tab is running.'
  if (!tab || !/\S/.test(tab.sql)) return 'Write a statement to run it.'
  return undefined
}
