import { RunProgressPanel } from './run-status/run-progress-panel'
import { ResultGrid } from './result-grid'
import { ResultMessagesPanel } from './result-messages-panel'
import { useActiveTabSelect } from '../store/tabs/use-active-tab'
import { useWorkbench } from '../store/use-workbench'

/** The result area of a pane's tab, in the view that was chosen for it. */
export function ResultBody() {
  const { id, isSql, firstRun } = useActiveTabSelect((tab) => {
    const isSql = tab?.kind === 'sql'
    const hasNothingYet = isSql && tab.queryResults.length === 0 && tab.queryError === null
    const isRunning = tab?.queryRunState === 'running'
    return { id: tab?.id, isSql, firstRun: hasNothingYet && isRunning && tab.queryLifecycle }
  })
  const view = useWorkbench((view) => (id && view.resultViews.get(id)) || 'data')
  if (firstRun) return <RunProgressPanel lifecycle={firstRun} />
  if (isSql && view === 'message') return <ResultMessagesPanel />
  return <ResultGrid />
}
