// Reads the rows of the shown table again after a change that was made elsewhere, also when the table comes to the front:
// the hand is on its way to a row that is there already.

import { useEffect } from 'react'
import { reloadTableTab } from '../store/tables/load-table-tab'
import { shouldReload } from '../store/query/outdated-tables'
import { useSession } from '../store/use-session'

export function useOutdatedRows(tabId: string | undefined): void {
  const isDue = useSession((session) => shouldReload(session, tabId))
  useEffect(() => {
    const { getState, setState } = useSession
    if (isDue && tabId !== undefined)
      void reloadTableTab(setState, getState, tabId, { after: 'change' })
  }, [isDue, tabId])
}
