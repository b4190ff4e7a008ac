// Which tab is in which pane? The canvas shows the tabs in one pane or in two side by side. Every change returns a
// new layout, or the same one when there is nothing to change. In a split layout, each pane has a tab.

export type Pane = 'primary' | 'secondary' // left, right

export interface PaneLayout {
  readonly secondary: readonly string[] | null // the tabs on the right, in their order; null: not split
  readonly primaryActive: string | null // the tab that each pane shows
  readonly secondaryActive: string | null
  readonly focus: Pane
}

export const NO_SPLIT: PaneLayout = {
  secondary: null,
  primaryActive: null,
  secondaryActive: null,
  focus: 'primary',
}

type Ids = readonly string[] // of all tabs, in the order of the strip

export function isSplit({ secondary }: Pick<PaneLayout, 'secondary'>): boolean {
  return secondary !== null
}

/** The tabs of a pane, in the order in which it shows them. */
export function paneTabIds({ secondary }: PaneLayout, allIds: Ids, pane: Pane): Ids {
  const right = secondary ?? []
  if (pane === 'secondary') return right.filter((id) => allIds.includes(id))
  return allIds.filter((id) => !right.includes(id))
}

export function paneOf({ secondary }: PaneLayout, tabId: string): Pane {
  return secondary?.includes(tabId) ? 'secondary' : 'primary'
}

/** The tab that the pane shows; null for an empty pane. */
export function activeIn(layout: PaneLayout, allIds: Ids, pane: Pane): string | null {
  const ids = paneTabIds(layout, allIds, pane)
  const chosen = pane === 'primary' ? layout.primaryActive : layout.secondaryActive
  return chosen !== null && ids.includes(chosen) ? chosen : (ids[0] ?? null)
}

export function focusedActive(layout: PaneLayout, allIds: Ids): string | null {
  return activeIn(layout, allIds, layout.focus)
}

export function collapse(layout: PaneLayout, allIds: Ids): PaneLayout {
  return { ...NO_SPLIT, primaryActive: focusedActive(layout, allIds) }
}

/**
 * The focus goes with the tab. `index` is its place on the right; on the left the tabs keep the order of
 * the strip.
 */
export function moveTab(
  layout: PaneLayout,
  allIds: Ids,
  tabId: string,
  target: Pane,
  index = Infinity,
): PaneLayout {
  if (!allIds.includes(tabId)) return layout
  const from = paneOf(layout, tabId)
  const others = (layout.secondary ?? []).filter((id) => id !== tabId)

  if (target === 'secondary') {
    const left = paneTabIds(layout, allIds, 'primary')
    if (from === 'primary' && left.length <= 1) return layout // the left pane keeps its last tab
    const nextLeft = left.find((id) => id !== tabId) ?? null
    return {
      secondary: others.toSpliced(Math.max(0, index), 0, tabId),
      primaryActive: layout.primaryActive === tabId ? nextLeft : layout.primaryActive,
      secondaryActive: tabId,
      focus: 'secondary',
    }
  }

  if (from === 'primary') return layout
  const { secondaryActive } = layout
  const moved: PaneLayout = {
    secondary: others,
    primaryActive: tabId,
    secondaryActive: secondaryActive === tabId ? (others[0] ?? null) : secondaryActive,
    focus: 'primary',
  }
  return others.length === 0 ? collapse(moved, allIds) : moved
}

export function splitRight(layout: PaneLayout, allIds: Ids, tabId: string): PaneLayout {
  return moveTab(layout, allIds, tabId, 'secondary')
}

export function closePane(layout: PaneLayout, allIds: Ids): PaneLayout {
  return isSplit(layout) ? collapse(layout, allIds) : layout
}

export function focusPane(layout: PaneLayout, focus: Pane): PaneLayout {
  return isSplit(layout) && layout.focus !== focus ? { ...layout, focus } : layout
}

/** Focuses the other pane. There are only two, so this is both the next one and the one before. */
export function switchPane(layout: PaneLayout): PaneLayout {
  return focusPane(layout, layout.focus === 'primary' ? 'secondary' : 'primary')
}

/** Adapts the layout when a tab has become the active one of the window. */
export function noteActive(layout: PaneLayout, allIds: Ids, tabId: string): PaneLayout {
  if (!allIds.includes(tabId)) return layout
  const focus = isSplit(layout) ? paneOf(layout, tabId) : layout.focus
  const field = focus === 'primary' ? 'primaryActive' : 'secondaryActive'
  if (layout[field] === tabId && layout.focus === focus) return layout
  return { ...layout, [field]: tabId, focus }
}

/** Removes the tabs that have closed from the layout. */
export function prune(layout: PaneLayout, allIds: Ids): PaneLayout {
  if (!layout.secondary) return layout
  const secondary = paneTabIds(layout, allIds, 'secondary')
  const pruned = { ...layout, secondary }
  if (secondary.length === 0 || secondary.length === allIds.length) return collapse(pruned, allIds)
  return secondary.length === layout.secondary.length ? layout : pruned
}
