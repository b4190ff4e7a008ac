// Brings a row that was just added into sight: it stands behind the loaded ones, far below on a full page.

import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { pendingInsertsFor } from '../../store/edits/overlay-rows'

export function selectNewestRow(): void {
  const session = useSession.getState()
  const tab = activeTab(session)
  if (tab?.kind !== 'table' || !tab.queryResult) return
  const added = pendingInsertsFor(tab.id, session.pendingEditsByTab).length
  const row = tab.queryResult.rows.length + added - 1
  session.setSelectedCell({ row, col: tab.selectedCell?.col ?? 0 })
}
