import { useExplain } from '../store/plans/use-explain'
import { resolveRunTarget, trustedCaret } from '../store/query/run-target'
import { activeTab } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { hasValues } from '../store/query/has-values'

/** Shows the plan of the selection, or of the statement at the caret. Variables without values are asked for first. */
export function explainStatement(): void {
  const { setState: set, getState: get } = useSession
  const tab = activeTab(get())
  if (tab?.kind !== 'sql') return
  const caret = trustedCaret(tab, useWorkbench.getState().carets)
  const target = resolveRunTarget(tab.sql, 'smart', caret, get().activeConfig?.engine)
  if (!target || !hasValues(set, get, tab, target.sql, { mode: 'smart', as: 'plan' })) return
  void useExplain.getState().open({ sql: target.sql, values: tab.queryVars ?? {} })
}
