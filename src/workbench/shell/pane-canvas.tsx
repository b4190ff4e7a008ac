import type { ComponentType } from 'react'
import { EditorResizer } from '../editor/editor-resizer'
import { SqlCanvas } from '../editor/sql-canvas'
import { TabStrip } from '../editor/tab-strip/tab-strip'
import { VariablesBar } from '../editor/variables-bar'
import type { Pane } from '../store/tabs/pane-layout'
import { ResultFooter } from '../results/result-footer'
import { ResultTabs } from '../results/result-tabs'
import { SafeRunPanel } from '../safe-run/safe-run-panel'
import type { TabKind } from '../store/session/workbench-tab'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { FilterRow } from '../grid/filters/filter-row'
import { lazyNamed } from '../ui/lazy-named'
import { PanelBoundary, StripBoundary } from '../ui/panel-boundary'
import { ResultBody } from '../results/result-body'

const ErDiagramView = lazyNamed(
  () => import('../structure/diagram/er-diagram-view'),
  'ErDiagramView',
)

const CompareView = lazyNamed(() => import('../results/compare/compare-view'), 'CompareView')

const NotificationsView = lazyNamed(
  () => import('../health/notify/notifications-view'),
  'NotificationsView',
)

/** Tabs that one component fills. Those of SQL and of tables are put together from several parts below. */
const views: Partial<Record<TabKind, ComponentType>> = {
  'er-diagram': ErDiagramView,
  'result-compare': CompareView,
  'pg-listen': NotificationsView,
}

/** One column of tabs: the strip, and below it the content of the chosen tab. */
export function PaneCanvas({ pane }: { pane?: Pane }) {
  const { id, kind, viewMode, hasResults } = useActiveTabSelect((tab) => ({
    id: tab?.id,
    kind: tab?.kind,
    viewMode: tab?.viewMode,
    hasResults:
      tab !== undefined &&
      (tab.queryRunState === 'running' ||
        tab.queryResult !== null ||
        tab.queryResults.length > 0 ||
        tab.queryError !== null),
  }))
  const hasReview = useSession(({ safeRun }) => safeRun !== null && safeRun.tabId === id)
  // A run that failed before its review has only a few lines to show, and its SQL needs room to be corrected.
  const hasRowsToReview = useSession(
    ({ safeRun }) => safeRun?.tabId === id && (safeRun?.phase === 'running' || !!safeRun?.report),
  )
  const hasOutcome = hasResults || hasReview
  const editorHidden = useWorkbench((view) => view.editorHidden)
  // The editor is only hidden to make room for results.
  const showsEditor = kind === 'sql' && (!editorHidden || !hasOutcome)
  const showsResults = kind === 'table' || (kind === 'sql' && hasResults && !hasReview)
  const View = kind && views[kind]
  return (
    <>
      <StripBoundary name="The tabs">
        <TabStrip pane={pane} />
      </StripBoundary>
      {showsEditor && (
        <>
          <PanelBoundary name="The editor" resetKey={id}>
            <SqlCanvas expanded={!hasOutcome} leavesRoomFor={hasRowsToReview ? 'review' : 'rows'} />
          </PanelBoundary>
          {hasOutcome && <EditorResizer />}
          <StripBoundary name="The variables" resetKey={id}>
            <VariablesBar />
          </StripBoundary>
        </>
      )}
      {kind === 'sql' && hasReview && (
        <PanelBoundary name="The review" resetKey={id}>
          <SafeRunPanel />
        </PanelBoundary>
      )}
      {View && (
        <PanelBoundary name="This tab" resetKey={id}>
          <View />
        </PanelBoundary>
      )}
      {showsResults && (
        <>
          <StripBoundary name="This bar" resetKey={id}>
            {kind === 'sql' && <ResultTabs />}
            {kind === 'table' && viewMode === 'data' && <FilterRow />}
          </StripBoundary>
          <ResultBody />
          <StripBoundary name="The footer" resetKey={id}>
            <ResultFooter />
          </StripBoundary>
        </>
      )}
    </>
  )
}
