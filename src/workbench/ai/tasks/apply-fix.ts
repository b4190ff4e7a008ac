// Puts a repaired statement into the editor in the place of the failed one. It does not run it.

import { markAiApplied } from '../../store/query/ai-applied'
import type { TextRange } from '../../store/session/workbench-tab'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'

const TOAST_MS = 8_000

/** Whether the fix is in the tab now. If its place is no longer certain, it is opened in a new one. */
export function applyFix(tabId: string, failed: string, fix: string): boolean {
  const { tabs, setSql, openSqlInNewTab } = useSession.getState()
  const tab = tabs.find(({ id }) => id === tabId)
  if (!tab) return false
  const start = placeOf(failed, tab.sql, tab.queryErrorRange)
  if (start !== undefined) {
    setSql(tab.sql.slice(0, start) + fix + tab.sql.slice(start + failed.length), tabId)
    markAiApplied(tabId, fix) // a run of it is audited as the assistant's
    return true
  }
  markAiApplied(openSqlInNewTab(fix), fix)
  const title = 'The statement changed in the editor, so the fix was opened in a new tab.'
  useUpdateToasts.getState().push({ tone: 'info', title, actions: [] }, TOAST_MS)
  return false
}

/** Where the statement stands in the text. Undefined when the text no longer holds it, or holds it more than once. */
export function placeOf(
  statement: string,
  text: string,
  range: TextRange | null,
): number | undefined {
  if (range && text.slice(range.start, range.end) === statement) return range.start
  const first = text.indexOf(statement)
  return first >= 0 && first === text.lastIndexOf(statement) ? first : undefined
}
