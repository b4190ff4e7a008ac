// Which tab was this one before the user looked at another connection? Its text comes back from storage in a new
// tab. What belongs to a tab and is not stored with it, such as its file, is handed on here.

import { useSession } from '../use-session'
import type { WorkbenchTab } from '../session/workbench-tab'

export type FormerTab = Pick<WorkbenchTab, 'id' | (typeof SAME)[number]>
type Heir = (former: FormerTab, tabId: string) => void

const SAME = ['title', 'fileName', 'sql', 'cleanSql'] as const
const heirs = new Set<Heir>()
const leftBehind = new Map<string, readonly FormerTab[]>() // by connection

/** Calls `heir` for every SQL tab that comes back under another id. */
export function onTabReturn(heir: Heir): void {
  heirs.add(heir)
}

useSession.subscribe(({ tabs, tabsConnectionId: id }, previous) => {
  const leftId = previous.tabsConnectionId
  if (id === leftId) return
  if (leftId !== null) leftBehind.set(leftId, previous.tabs.flatMap(asLeft))
  const former = (id !== null && leftBehind.get(id)) || []
  const free = tabs.filter(
    (tab) => tab.kind === 'sql' && !former.some((left) => left.id === tab.id),
  )
  for (const left of former) {
    if (tabs.some((tab) => tab.id === left.id)) continue // it was kept as it is
    const index = free.findIndex((tab) => SAME.every((field) => tab[field] === left[field]))
    const [tab] = index < 0 ? [] : free.splice(index, 1)
    if (tab) for (const inherit of heirs) inherit(left, tab.id)
  }
})

function asLeft(tab: WorkbenchTab): FormerTab[] {
  const { id, kind, title, fileName, sql, cleanSql } = tab
  return kind === 'sql' ? [{ id, title, fileName, sql, cleanSql }] : []
}
