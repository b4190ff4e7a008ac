// The content area of an OpenSearch connection: the tabs, and what the chosen one shows.

import { useEffect } from 'react'
import { TabStrip } from '../editor/tab-strip/tab-strip'
import { useOsStore } from '../store/opensearch/use-os-store'
import type { TabKind } from '../store/session/workbench-tab'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { OsConsoleView } from './console/os-console-view'
import { OsHomeView } from './home/os-home-view'
import { OsIndexView } from './index-view/os-index-view'
import { OsSearchView } from './search/os-search-view'
import { OsSqlView } from './sql/os-sql-view'

const OS_TAB_KINDS: readonly TabKind[] = ['os-index', 'os-search', 'os-sql', 'os-console']

/** The overview of the cluster has no tabs above it. */
export function OsCanvas() {
  const isOsTab = useActiveTabSelect((tab) => tab !== undefined && OS_TAB_KINDS.includes(tab.kind))
  useDropClosedTabState()
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {isOsTab && <TabStrip />}
      <OsBody />
    </div>
  )
}

/** Each tab has a view of its own: carets, menus and heights of one do not show up in another. */
function OsBody() {
  const tab = useActiveTabSelect((tab) => ({ id: tab?.id, kind: tab?.kind, index: tab?.osIndex }))
  const { id, kind, index } = tab
  if (id && kind === 'os-search' && index) return <OsSearchView key={id} tabId={id} index={index} />
  if (id && kind === 'os-sql') return <OsSqlView key={id} tabId={id} />
  if (id && kind === 'os-console') return <OsConsoleView key={id} tabId={id} />
  if (id && kind === 'os-index' && index)
    return <OsIndexView key={id} tabId={id} indexName={index} />
  return <OsHomeView />
}

/** Drops the state of closed tabs: their results may be large, and nobody comes back to them. */
function useDropClosedTabState(): void {
  const openIds = useSession(({ tabs, tabsSetAside }) =>
    [tabs, ...Array.from(tabsSetAside.values(), (left) => left.tabs)]
      .flatMap((strip) => strip.map(({ id }) => id))
      .join('\n'),
  )
  useEffect(() => {
    const open = new Set(openIds.split('\n'))
    const { search, sql, console, dropTab } = useOsStore.getState()
    for (const id of [...search.keys(), ...sql.keys(), ...console.keys()]) {
      if (!open.has(id)) dropTab(id)
    }
  }, [openIds])
}
