// Reads the rows of the shown table again after a change that was made elsewhere, but not while a value is
// being typed into them.

import { useEffect, useRef } from 'react'
import { whenNothingIsTyped } from '../store/tables/open-editor'
import { reloadTableTab } from '../store/tables/load-table-tab'
import { shouldReload } from '../store/query/outdated-tables'
import { useSession } from '../store/use-session'

export function useOutdatedRows(tabId: string | undefined): void {
  const isDue = useSession((session) => shouldReload(session, tabId))
  const shownTab = useRef<string>(undefined)
  useEffect(() => {
    const rows = shownTab.current === tabId ? 'changed' : 'anew' // whoever comes to a table has asked for it
    shownTab.current = tabId
    if (!isDue || tabId === undefined) return
    const { getState, setState } = useSession
    return whenNothingIsTyped(() => {
      if (shouldReload(getState(), tabId)) void reloadTableTab(setState, getState, tabId, { rows })
    })
  }, [isDue, tabId])
}
