// Brings a row that was just added into sight: it stands behind the loaded ones, far below on a full page.

import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { pendingInsertsFor } from '../../store/edits/overlay-rows'
import { stagedBelow } from '../../store/tables/staged-below'

export function selectNewestRow(): void {
  const session = useSession.getState()
  const tab = activeTab(session)
  if (tab?.kind !== 'table' || !tab.queryResult) return
  const added = stagedBelow(tab.queryResult, pendingInsertsFor(tab.id, session.pendingEditsByTab))
  const row = tab.queryResult.rows.length + added.length - 1
  session.setSelectedCell({ row, col: tab.selectedCell?.col ?? 0 })
}
