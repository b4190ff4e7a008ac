import { RunProgressPanel } from './run-status/run-progress-panel'
import { ResultGrid } from './result-grid'
import { ResultMessagesPanel } from './result-messages-panel'
import { useOutdatedRows } from './use-outdated-rows'
import { isErrorTabActive } from '../store/panes/error-view'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useWorkbench } from '../store/use-workbench'
import { EmptyState } from '../ui/empty-state'
import { lazyNamed } from '../ui/lazy-named'
import { PanelBoundary } from '../ui/panel-boundary'

/** The result area of a pane's tab, in the view that was chosen for it. */
export function ResultBody() {
  const views = useWorkbench((view) => view.resultViews)
  const shown = useActiveTabSelect((tab) => {
    const result = `${tab?.queryGeneration} ${tab?.activeResultIndex} ${tab?.queryRunState}`
    return `${tab?.id} ${tab?.viewMode} ${tab && views.get(tab.id)} ${result}`
  })
  return (
    <PanelBoundary name="The result" resetKey={shown}>
      <ShownBody />
    </PanelBoundary>
  )
}

function ShownBody() {
  const { id, isSql, firstRun, hasFailed } = useActiveTabSelect((tab) => {
    const isSql = tab?.kind === 'sql'
    const hasNothingYet = isSql && tab.queryResults.length === 0 && tab.queryError === null
    const isRunning = tab?.queryRunState === 'running'
    return {
      id: tab?.id,
      isSql,
      firstRun: hasNothingYet && isRunning && tab.queryLifecycle,
      hasFailed: tab !== undefined && isErrorTabActive(tab),
    }
  })
  useOutdatedRows(id)
  const view = useWorkbench((view) => (id && view.resultViews.get(id)) || 'data')
  if (id && firstRun) return <RunProgressPanel tabId={id} lifecycle={firstRun} />
  if (isSql && view === 'message') return <ResultMessagesPanel />
  if (isSql && view === 'chart' && !hasFailed) return <ResultChart />
  return <ResultGrid />
}

const ChartBody = lazyNamed(() => import('./charts/chart-body'), 'ChartBody')

function ResultChart() {
  const { id, index, generation, result } = useActiveTabSelect((tab) => ({
    id: tab?.id,
    index: tab?.activeResultIndex,
    generation: tab?.queryGeneration,
    result: tab?.queryResult,
  }))
  if (!result || result.columns.length === 0) {
    return <EmptyState title="Nothing to chart — run a query that returns rows." />
  }
  return (
    <div className="min-h-0 flex-1 overflow-auto">
      {/* What was chosen for one run does not apply to the next. */}
      <ChartBody key={`${id} ${index} ${generation}`} result={result} />
    </div>
  )
}
