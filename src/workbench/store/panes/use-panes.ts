// The panes of the open connection's canvas. The tab that the focused pane shows is always the active tab
// of the session, so that whatever works on the active tab works on the focused pane.

import { create } from 'zustand'
import { isPersistable } from '../tabs/persisted-tab-strip'
import type { Session } from '../session/session'
import { flushPersistedTabs } from '../tabs/tab-persistence'
import { useSession } from '../use-session'
import {
  activeIn,
  closePane,
  focusedActive,
  focusPane,
  isSplit,
  moveTab,
  NO_SPLIT,
  noteActive,
  paneTabIds,
  prune,
  splitRight,
  switchPane,
  type Pane,
  type PaneLayout,
} from '../tabs/pane-layout'
import { applyLayout, LAYOUT_PREFIX, parseLayout, serializeLayout } from '../tabs/stored-layout'

interface Panes extends PaneLayout {
  /** Opens a new editor in the focused pane. */
  addTab(): void
  splitRight(tabId?: string): void // the active tab, unless one is named
  closePane(): void
  moveTab(tabId: string, target: Pane, index?: number): void
  /** Puts a tab where it was dropped: before another one of the pane, or after its last. */
  placeTab(tabId: string, target: Pane, beforeId: string | undefined): void
  focusPane(pane: Pane): void
  switchPane(): void
}

export const usePanes = create<Panes>()(() => ({
  ...NO_SPLIT,

  addTab() {
    const { focus, primaryActive } = snapshot()
    useSession.getState().addTab() // on the left, like every tab that opens
    if (focus === 'primary') return
    const moved = moveTab(snapshot(), tabIds(), useSession.getState().activeTabId, focus)
    commit({ ...moved, primaryActive })
  },
  splitRight(tabId) {
    // A single tab stays where it is, and a new one goes to the right.
    if (useSession.getState().tabs.length < 2) {
      useSession.getState().addTab()
      tabId = undefined
    }
    commit(splitRight(snapshot(), tabIds(), tabId ?? useSession.getState().activeTabId))
  },
  closePane: () => commit(closePane(snapshot(), tabIds())),
  moveTab: (tabId, target, index) => commit(moveTab(snapshot(), tabIds(), tabId, target, index)),
  placeTab(tabId, target, beforeId) {
    const others = tabIds().filter((id) => id !== tabId)
    const inPane = paneTabIds(snapshot(), others, target)
    if (target === 'secondary') {
      const index = beforeId === undefined ? inPane.length : inPane.indexOf(beforeId)
      usePanes.getState().moveTab(tabId, target, index)
      return
    }
    const index = others.indexOf(beforeId ?? inPane.at(-1) ?? '')
    useSession.getState().moveTab(tabId, beforeId === undefined ? index + 1 : index)
    usePanes.getState().moveTab(tabId, target)
  },
  focusPane: (pane) => commit(focusPane(snapshot(), pane)),
  switchPane: () => commit(switchPane(snapshot())),
}))

export function snapshot(): PaneLayout {
  const { secondary, primaryActive, secondaryActive, focus } = usePanes.getState()
  return { secondary, primaryActive, secondaryActive, focus }
}

/** Shows a layout, and makes the tab of its focused pane the active one. */
function commit(next: PaneLayout): void {
  show(next)
  activate(focusedActive(next, tabIds()))
  // Keeps the right pane's tab from being a preview: the next table that is looked at would replace it,
  // and the pane would close.
  if (next.secondaryActive !== null) useSession.getState().pinTab(next.secondaryActive)
}

function show(next: PaneLayout): void {
  const before = snapshot()
  const fields = ['secondary', 'secondaryActive', 'focus', 'primaryActive'] as const
  const changed = fields.filter((field) => next[field] !== before[field])
  if (changed.length === 0) return
  usePanes.setState(next)
  // The pane without the focus may show another tab as well, since its own has closed or moved.
  if (isSplit(next)) {
    for (const id of [next.primaryActive, next.secondaryActive]) {
      if (id !== null) useSession.getState().loadShownTab(id)
    }
  }
  if (changed.some((field) => field !== 'primaryActive')) saveLayout()
}

function activate(tabId: string | null): void {
  const { activeTabId, setActiveTab } = useSession.getState()
  if (tabId !== null && tabId !== activeTabId) setActiveTab(tabId)
}

/** Stores the layout under the connection that the tabs belong to. */
function saveLayout(): void {
  const { tabsConnectionId, tabs } = useSession.getState()
  if (tabsConnectionId === null) return
  void flushPersistedTabs() // the layout names tabs by their places there
  const stored = serializeLayout(snapshot(), persistableIds(tabs))
  try {
    if (stored) localStorage.setItem(LAYOUT_PREFIX + tabsConnectionId, JSON.stringify(stored))
    else localStorage.removeItem(LAYOUT_PREFIX + tabsConnectionId)
  } catch {
    // Without storage the layout lasts as long as the page.
  }
}

function restoreLayout(connectionId: string): void {
  const stored = parseLayout(readStored(connectionId))
  const { tabs, activeTabId, setActiveTab } = useSession.getState()
  const next = stored && applyLayout(stored, persistableIds(tabs), activeTabId)
  if (!next || !isSplit(next)) return
  usePanes.setState(next)
  // Each pane's tab is activated once, which loads the rows of a table; the focused one comes last.
  for (const id of [next.secondaryActive, next.primaryActive, focusedActive(next, tabIds())]) {
    if (id !== null) setActiveTab(id)
  }
}

function readStored(connectionId: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(LAYOUT_PREFIX + connectionId) ?? 'null')
  } catch {
    return null
  }
}

useSession.subscribe(({ tabsConnectionId, tabs, activeTabId }, previous) => {
  if (tabsConnectionId !== previous.tabsConnectionId) {
    usePanes.setState(NO_SPLIT) // and nothing is stored: the layouts of both connections stay as they are
    if (tabsConnectionId !== null) restoreLayout(tabsConnectionId)
    return
  }
  if (tabs !== previous.tabs && isSplit(snapshot())) followTabs(previous)
  if (activeTabId !== previous.activeTabId) {
    show(noteActive(snapshot(), tabIds(), useSession.getState().activeTabId))
  }
})

/** Adapts the layout after tabs have opened, closed, moved or changed. */
function followTabs(previous: Session): void {
  const before = snapshot()
  const ids = tabIds()
  const closedActive = !ids.includes(previous.activeTabId)
  const next = closedActive ? successor(before, previous, ids) : null
  show(prune(before, ids))
  activate(next)
  const places = persistableIds(useSession.getState().tabs).join()
  if (isSplit(snapshot()) && places !== persistableIds(previous.tabs).join()) saveLayout()
}

/** The tab to show after the active one was closed: one of the same pane, as long as that has another. */
function successor(layout: PaneLayout, { tabs, activeTabId }: Session, ids: readonly string[]) {
  const pane = paneTabIds(layout, idsOf(tabs), layout.focus)
  const place = pane.indexOf(activeTabId)
  const isOpen = (id: string) => ids.includes(id)
  const other = layout.focus === 'primary' ? 'secondary' : 'primary'
  return (
    pane.slice(place).find(isOpen) ??
    pane.slice(0, place).findLast(isOpen) ??
    activeIn(layout, ids, other)
  )
}

function tabIds(): readonly string[] {
  return idsOf(useSession.getState().tabs)
}

function persistableIds(tabs: Session['tabs']): readonly string[] {
  return idsOf(tabs.filter((tab) => isPersistable(tab)))
}

function idsOf(tabs: Session['tabs']): readonly string[] {
  return tabs.map(({ id }) => id)
}
