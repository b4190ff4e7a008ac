import type { QueryResult } from '../../shared/results/query-result'
import { isErrorTabActive } from '../store/panes/error-view'
import { formatDuration } from '../base/format-duration'
import { commandDetail, commandTitle } from './statement-summary'
import { useActiveTabSansSql } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { Button } from '../ui/button'
import { EmptyState } from '../ui/empty-state'
import { Loading } from '../ui/loading'
import { tableViewFor } from '../grid/table-view-for'
import { GridTable } from '../grid/grid-table'
import { RunErrorPage } from './run-error-page'
import { RunProgressPanel } from './run-status/run-progress-panel'

/** The data view of a pane's tab: the rows of a result, or what there is instead of them. */
export function ResultGrid() {
  const tab = useActiveTabSansSql()
  const engine = useSession((session) => session.activeConfig?.engine)
  const awaitsSchema = useSession(({ schema, schemaLoading }) => schemaLoading && !schema)
  if (!tab) return null
  const { kind, viewMode, queryResult: result, queryRunState, hiddenColumns } = tab
  const View = kind === 'table' ? tableViewFor(viewMode, engine) : undefined
  if (View) {
    return (
      // Holds the place while the view is loading, or the strip below would jump up.
      <div className="flex min-h-0 flex-1 flex-col">
        <View />
      </div>
    )
  }
  if (isErrorTabActive(tab)) return <RunErrorPage tab={tab} />
  if (!result) {
    if (queryRunState === 'running') {
      return <RunProgressPanel tabId={tab.id} lifecycle={tab.queryLifecycle} />
    }
    if (kind === 'table' && awaitsSchema) return <Loading>Reading the schema…</Loading>
    const hint = kind === 'sql' ? 'Run a query to see results.' : 'Click a table in the sidebar.'
    return <EmptyState title={hint} />
  }
  if (result.columns.length === 0) return <CommandSummary tab={tab} result={result} />
  if (result.columns.every(({ name }) => hiddenColumns.has(name))) return <AllColumnsHidden />
  return <GridTable key={tab.id} tab={tab} result={result} />
}

/** Says what a command did that returned no rows. */
function CommandSummary({ tab, result }: { tab: WorkbenchTab; result: QueryResult }) {
  const { command, sql, rowCount, durationMs } = result
  const engine = useSession((session) => session.activeConfig?.engine)
  const count = tab.queryResults.length
  const place = count > 1 ? ` · statement ${tab.activeResultIndex + 1} of ${count}` : ''
  return (
    <div className="flex min-h-40 flex-1 flex-col items-center justify-center gap-1.5 bg-background p-4 low:min-h-0">
      <p className="text-20 font-semibold">{commandTitle(command, sql)}</p>
      <p className="text-fg-2 tabular-nums">
        {commandDetail(command, rowCount, engine, sql)} · {formatDuration(durationMs)}
        {place}
      </p>
    </div>
  )
}

function AllColumnsHidden() {
  return (
    <EmptyState
      title="All columns hidden"
      action={
        <Button
          type="button"
          variant="outline"
          size="sm"
          onClick={() => useSession.getState().showAllColumns()}
        >
          Show all columns
        </Button>
      }
    />
  )
}
