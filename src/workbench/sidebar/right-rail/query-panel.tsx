/*
 * Shows the SQL of the active tab in a read-only editor, with a button to refresh the table or
 * cancel the running query. Everything shown comes from the active tab in the store, and the
 * actions go back to the session store, so the panel keeps no state of its own. The run state
 * decides both what the button does and what the editor's run command does.
 */
import { Bookmark, RefreshCw, Square, Table2 } from 'lucide-react'
import { kbd } from '../../ui/shortcut'
import { SqlCodeEditor } from '../../editor/sql-code-editor'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { IconButton } from '../../ui/icon-button'
import { Kbd } from '../../ui/kbd'
import { Pill } from '../../ui/pill'
import { PanelHeader } from './panel-frame'

/** The statement that the table browser has made of its filters, order and page. */
export function QueryPanel() {
  // Without an active tab the panel shows an empty title and an empty editor, and counts as not
  // running. The ranges and the error stay null until the tab has them.
  const tab = useActiveTabSelect((tab) => ({
    title: tab?.title ?? '',
    sql: tab?.sql ?? '',
    isRunning: tab?.queryRunState === 'running',
    runningRange: tab?.queryRunningRange ?? null,
    errorRange: tab?.queryErrorRange ?? null,
    errorMessage: tab?.queryError ?? null,
  }))
  // Only Refresh depends on this. Cancel is not disabled when the connection drops during a query.
  const isConnected = useSession((session) => session.connectionState === 'connected')
  const { cancelQuery, refreshTable } = useSession.getState()
  const shown = useShownError()
  // The pill and the editor's onRun make the same choice: they cancel while a query runs and
  // refresh otherwise. Change them together, or the run command and the button will disagree.
  return (
    <>
      <PanelHeader title={tab.title} icon={<Table2 aria-label="Table" className="text-fg-2" />}>
        <IconButton
          variant="plain"
          label="Show saved queries"
          title="Saved queries (left sidebar)"
          onClick={() => useWorkbench.getState().setSidebarMode('queries')}
        >
          <Bookmark />
        </IconButton>
        {tab.isRunning ? (
          <Pill onClick={() => void cancelQuery()}>
            <Square className="size-2.5 fill-current" />
            Cancel
            <Kbd className="bg-transparent px-0">{kbd('.')}</Kbd>
          </Pill>
        ) : (
          <Pill disabled={!isConnected} onClick={refreshTable}>
            <RefreshCw className="size-3" />
            Refresh
          </Pill>
        )}
      </PanelHeader>
      <p className="px-3 py-2 text-12 text-fg-2">Compiled from the table browser — read-only</p>
      <div className="min-h-0 flex-1">
        <SqlCodeEditor
          readOnly
          hideOverviewRuler
          ariaLabel="Compiled SQL"
          value={tab.sql}
          runningRange={tab.runningRange}
          errorRange={tab.errorRange}
          errorMessage={shown(tab.errorMessage)}
          onRun={() => (tab.isRunning ? void cancelQuery() : refreshTable())}
        />
      </div>
    </>
  )
}
