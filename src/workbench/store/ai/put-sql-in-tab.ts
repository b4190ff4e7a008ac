// Puts SQL of the assistant into the open editor when that is empty, else into a new tab, so that nothing
// the user wrote is replaced. It does not run the SQL.

import { markAiApplied } from '../query/ai-applied'
import type { Session } from '../session/session'
import { activeTab } from '../tabs/patch-tab'

/** Makes the tab the active one and returns its id. */
export function putSqlInTab(session: Session, sql: string, title?: string): string {
  const tab = activeTab(session)
  // A tab with values for query variables would put them into this SQL, and nobody has read that.
  const isFree =
    tab?.kind === 'sql' &&
    !tab.sql.trim() &&
    tab.queryRunState === 'idle' &&
    Object.keys(tab.queryVars ?? {}).length === 0
  if (isFree) session.setSql(sql, tab.id)
  const tabId = isFree ? tab.id : session.openSqlInNewTab(sql, title ? { title } : {})
  markAiApplied(tabId, sql) // a run of it is audited as the assistant's
  return tabId
}
