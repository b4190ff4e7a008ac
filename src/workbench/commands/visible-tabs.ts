// Which tabs can the user see, and in which order? Mod+2 selects the second one.

import { engineCaps } from '../../shared/engines/engine-caps'
import { isSplit, paneTabIds, type Pane } from '../store/tabs/pane-layout'
import { snapshot } from '../store/panes/use-panes'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { openWithKeys } from '../ui/focus-work'
import { engineOf } from './command-available'

/** The tabs that the user can see. In a split canvas those of one pane: the focused one, unless another is named. */
export function visibleTabs(pane?: Pane): readonly WorkbenchTab[] {
  const { tabs } = useSession.getState()
  const engine = engineOf()
  if (engine === undefined || engineCaps(engine).sql) {
    const layout = snapshot()
    if (!isSplit(layout)) return tabs
    const ids = tabs.map(({ id }) => id)
    return paneTabIds(layout, ids, pane ?? layout.focus).flatMap(
      (id) => tabs[ids.indexOf(id)] ?? [],
    )
  }
  const home = overviewTab()
  return tabs.filter((tab) => tab.kind !== 'sql' || tab === home)
}

/** Redis and OpenSearch use the first SQL tab as their overview and show no other one. It stays open. */
export function overviewTab(): WorkbenchTab | undefined {
  const engine = engineOf()
  if (engine === undefined || engineCaps(engine).sql) return undefined
  return useSession.getState().tabs.find(({ kind }) => kind === 'sql')
}

/** Selects a tab by its place, counted from 0. From 8 on, it is the last tab. */
export function selectTabAt(index: number): void {
  const tabs = visibleTabs()
  const tab = index >= 8 ? tabs.at(-1) : tabs[index]
  if (tab) openWithKeys(() => useSession.getState().setActiveTab(tab.id))
}

export function cycleTab(step: 1 | -1): void {
  const tabs = visibleTabs()
  if (tabs.length < 2) return
  const { activeTabId, setActiveTab } = useSession.getState()
  const position = tabs.findIndex(({ id }) => id === activeTabId)
  const next = tabs[(position + step + tabs.length) % tabs.length]
  if (next) openWithKeys(() => setActiveTab(next.id))
}
