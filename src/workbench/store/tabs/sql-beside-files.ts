// Which SQL would the user leave behind with the open data files? It is stored under them, and comes back
// only when the same files are opened again.

import { DATA_FILE_SESSION_PREFIX } from '../../../shared/data-files/is-data-file-session'
import type { Session } from '../session/session'
import { isTabDirty } from './is-tab-dirty'
import { loadPersistedTabs } from './tab-persistence'
import type { WorkbenchTab } from '../session/workbench-tab'

/** `nextId` is the connection that is about to open; its own tabs may hold the same SQL. */
export function sqlBesideFiles(
  { tabs, tabsConnectionId: id }: Session,
  nextId?: string,
): readonly WorkbenchTab[] {
  if (!id?.startsWith(DATA_FILE_SESSION_PREFIX) || id === nextId) return []
  const next = nextId === undefined ? undefined : loadPersistedTabs(nextId)
  const comes = new Set(next?.tabs.flatMap((tab) => (tab.kind === 'sql' ? tab.sql : [])))
  return tabs.filter((tab) => isTabDirty(tab) && tab.sql.trim() !== '' && !comes.has(tab.sql))
}
