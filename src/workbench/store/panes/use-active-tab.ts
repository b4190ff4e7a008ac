// The tab that a view belongs to: in a split pane the one that the pane shows, elsewhere the active one.

import { useContext } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { activeTab } from '../tabs/patch-tab'
import { PaneTabContext } from './pane-tab-context'
import type { Session } from '../session/session'
import { useSession } from '../use-session'
import type { WorkbenchTab } from '../session/workbench-tab'

export function useActiveTab(): WorkbenchTab | undefined {
  const paneTabId = useContext(PaneTabContext)
  return useSession((session) => shownTab(session, paneTabId))
}

/**
 * Picks something from the tab. The view is drawn again only when a field of the picked record, or an item of
 * the picked list, changes.
 */
export function useActiveTabSelect<Picked>(
  pick: (tab: WorkbenchTab | undefined) => Picked,
): Picked {
  const paneTabId = useContext(PaneTabContext)
  return useSession(useShallow((session) => pick(shownTab(session, paneTabId))))
}

/** The tab, without its text if it is a SQL tab, so that typing draws nothing but the editor. */
export function useActiveTabSansSql(): WorkbenchTab | undefined {
  return useActiveTabSelect((tab) => (tab?.kind === 'sql' ? { ...tab, sql: '' } : tab))
}

function shownTab(session: Session, paneTabId: string | null): WorkbenchTab | undefined {
  return session.tabs.find((tab) => tab.id === paneTabId) ?? activeTab(session)
}
