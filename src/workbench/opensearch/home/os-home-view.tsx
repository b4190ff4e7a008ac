// What an OpenSearch connection shows before an index is opened: the cluster and all that belongs to it.

import { Plus, RefreshCw, Table2, SquareTerminal } from 'lucide-react'
import { useState, type ComponentType } from 'react'
import type { OsOverview } from '../../../shared/opensearch/records'
import { plural } from '../../../shared/plural'
import { useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { Pill } from '../../ui/pill'
import { Segmented } from '../../ui/segmented'
import { Strip } from '../../ui/strip'
import { ViewFooter } from '../../ui/view-footer'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import { capitalise, healthTone } from '../display-texts'
import { OsBadge } from '../os-badge'
import { ViewAction } from '../view-action'
import { AutoRefreshMenu, useAutoRefresh } from './auto-refresh-menu'
import { NodesView } from './nodes-view'
import { OverviewBody } from './overview-body'
import { ShardsView } from './shards-view'
import { SnapshotsView } from './snapshots-view'
import { TasksView } from './tasks-view'
import { TemplatesView } from './templates-view'

/**
 * The keys do double duty as the tab labels and as the values held in the section state, and their
 * order is the order of the tabs. Each component is handed the overview; one that reads its own
 * data, such as NodesView, ignores it.
 */
const SECTIONS: Readonly<Record<string, ComponentType<{ overview: OsOverview }>>> = {
  Overview: OverviewBody,
  Nodes: NodesView,
  Shards: ShardsView,
  Tasks: TasksView,
  Snapshots: SnapshotsView,
  Templates: TemplatesView,
}

const SECTION_OPTIONS = Object.keys(SECTIONS).map((name) => ({ value: name, label: name }))

/**
 * Shows one section at a time below a shared toolbar and tab strip. Only the chosen section is
 * mounted, so what a section holds in its own state is gone after a change of tab. Without an
 * overview in the session, NoOverview takes the place of the whole view.
 */
export function OsHomeView() {
  const overview = useSession((session) => session.osOverview)
  const [section, setSection] = useState('Overview')
  // Has to stay above the early return: React needs the same hooks in the same order on every
  // render, with or without an overview.
  useAutoRefresh()
  if (!overview) return <NoOverview />
  // The lookup cannot miss, because the state starts as 'Overview' and the options to choose from
  // are the keys of SECTIONS. Renaming that key means changing the initial state too.
  const Section = SECTIONS[section]!
  return (
    <div className="@container/view flex min-h-0 min-w-0 flex-1 flex-col">
      <ClusterToolbar overview={overview} />
      <Strip className="scrollbar-none overflow-x-auto">
        <Segmented
          ariaLabel="Cluster section"
          options={SECTION_OPTIONS}
          value={section}
          onChange={setSection}
        />
      </Strip>
      <Section overview={overview} />
      <ClusterFooter count={overview.indices.length} />
    </div>
  )
}

function NoOverview() {
  const isLoading = useSession((session) => session.osLoading)
  const error = useSession((session) => session.osOverviewError)
  // Loading is tested before the error, so a new attempt shows as connecting even while the error
  // of the last one is still held.
  if (isLoading) return <Loading>Connecting to cluster…</Loading>
  return (
    <EmptyState
      title="No cluster overview"
      {...(error !== null && { hint: error })}
      action={
        <span className="flex gap-2">
          <Pill onClick={() => void useSession.getState().refreshOsOverview()}>
            <RefreshCw /> Refresh
          </Pill>
          <Pill onClick={useSession.getState().openOsConsole}>
            <SquareTerminal /> Console
          </Pill>
        </span>
      }
    />
  )
}

function ClusterToolbar({ overview }: { overview: OsOverview }) {
  const { clusterName, distribution, version, health } = overview
  const { canWrite, reason } = useOsWriteAccess()
  // Taken with getState, which does not subscribe: these are actions for clicks, not values that
  // are drawn.
  const { openOsConsole, openOsSql, openOsNewIndex } = useSession.getState()
  return (
    <ViewToolbar>
      <ViewTitle title={clusterName} meta={`${capitalise(distribution)} ${version}`} />
      <OsBadge tone={healthTone(health)}>{health}</OsBadge>
      <span className="ml-auto" />
      <ViewAction
        icon={<SquareTerminal />}
        label="Console"
        title="Dev Tools console"
        onClick={openOsConsole}
      />
      <ViewAction icon={<Table2 />} label="SQL" onClick={openOsSql} />
      <ViewAction
        icon={<Plus />}
        label="New index"
        title={reason ?? 'Create an index'}
        disabled={!canWrite}
        onClick={openOsNewIndex}
      />
    </ViewToolbar>
  )
}

/**
 * Drawn only beside an overview, so an error here means that a later refresh failed while the
 * older figures stay on screen. The time tells how old they are. The count covers the system
 * indexes too, even while the table hides them.
 */
function ClusterFooter({ count }: { count: number }) {
  const readAt = useSession((session) => session.osOverviewAt)
  const error = useSession((session) => session.osOverviewError)
  const isLoading = useSession((session) => session.osLoading)
  return (
    <ViewFooter className="pr-2">
      <span title={error ?? undefined} className="mr-auto truncate tabular-nums">
        {`${count} ${plural(count, 'index', 'indices')}`}
        {readAt !== null && ` · updated ${new Date(readAt).toLocaleTimeString()}`}
        {error !== null && <span className="text-danger-text"> · refresh failed: {error}</span>}
      </span>
      <AutoRefreshMenu />
      <IconButton
        variant="plain"
        label="Refresh cluster overview"
        disabled={isLoading}
        onClick={() => void useSession.getState().refreshOsOverview()}
      >
        <RefreshCw className={cn(isLoading && 'animate-spin')} />
      </IconButton>
    </ViewFooter>
  )
}
