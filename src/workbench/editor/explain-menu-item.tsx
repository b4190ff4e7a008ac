import { activeTab, patchTabById } from '../store/tabs/patch-tab'
import { resolveRunTarget, trustedCaret } from '../store/query/run-target'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { MenuItem } from '../ui/menu-item'
import { variableProblem } from '../store/variables/bind-variables'
import { listVariables } from '../store/variables/find-variables'
import { useExplain } from '../store/plans/use-explain'

export function ExplainMenuItem() {
  return <MenuItem label="Explain Analyze…" hint="estimate first" onClick={explainStatement} />
}

/** The selection, or the statement at the caret. Variables without values are asked for first. */
function explainStatement(): void {
  const session = useSession.getState()
  const tab = activeTab(session)
  if (tab?.kind !== 'sql') return
  const engine = session.activeConfig?.engine
  const caret = trustedCaret(tab, useWorkbench.getState().carets)
  const target = resolveRunTarget(tab.sql, 'smart', caret, engine)
  if (!target) return
  const values = tab.queryVars ?? {}
  if (listVariables(target.sql, engine).length > 0) {
    const problem = variableProblem(target.sql, values, engine)
    if (problem || !tab.varsReviewed) {
      patchTabById(useSession.setState, tab.id, { varsBarOpen: true, varsAttention: problem })
      return
    }
  }
  void useExplain.getState().open({ sql: target.sql, values })
}
