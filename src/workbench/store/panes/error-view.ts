// Does a tab show its error or its results? A run that failed after some of its statements had succeeded has
// both. The error is shown first, and choosing a result hides it until the next run.

import type { WorkbenchTab } from '../session/workbench-tab'
import { patchTabById } from '../tabs/patch-tab'
import { useSession } from '../use-session'

type ErrorFields = Pick<
  WorkbenchTab,
  'kind' | 'queryError' | 'queryResults' | 'queryGeneration' | 'errorTabHiddenGen'
>

export function hasPartialResults({ kind, queryError, queryResults }: ErrorFields): boolean {
  return Boolean(queryError) && kind === 'sql' && queryResults.length > 0
}

/** Whether a Safe Run keeps the tab from running or reading, until the user has decided about it. */
export function isHeldBack({
  queryError,
  queryErrorCode: code,
}: Pick<WorkbenchTab, 'queryError' | 'queryErrorCode'>): boolean {
  // Of a table, the server's session says so.
  return queryError !== null && (code === 'RUN_HELD_BACK' || code === 'SAFE_RUN_PENDING')
}

/** Whether a table tab still shows its former rows. The bar above them then says why no others came. */
export function showsOldRows({ kind, queryError, queryResults }: ErrorFields): boolean {
  return Boolean(queryError) && kind === 'table' && queryResults.length > 0
}

export function isErrorTabActive(tab: ErrorFields): boolean {
  if (!tab.queryError || showsOldRows(tab)) return false
  return !hasPartialResults(tab) || tab.errorTabHiddenGen !== tab.queryGeneration
}

export function hideErrorTab({ id, queryGeneration }: WorkbenchTab): void {
  patchTabById(useSession.setState, id, { errorTabHiddenGen: queryGeneration })
}

export function showErrorTab({ id }: WorkbenchTab): void {
  patchTabById(useSession.setState, id, { errorTabHiddenGen: -1 })
}
