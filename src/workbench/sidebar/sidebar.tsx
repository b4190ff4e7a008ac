import { type ReactNode } from 'react'
import { engineCaps } from '../../shared/engines/engine-caps'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { useWorkspace } from '../store/workspace/use-workspace'
import { lazyNamed } from '../ui/lazy-named'
import { SidebarModeSwitch } from './sidebar-mode-switch'
import { EntityList } from './tree/entity-list'

const SavedQueriesList = lazyNamed(() => import('./saved/saved-queries-list'), 'SavedQueriesList')
const RedisSidebar = lazyNamed(() => import('../redis/sidebar/redis-sidebar'), 'RedisSidebar')
const OsSidebar = lazyNamed(() => import('../opensearch/os-sidebar'), 'OsSidebar')
const HistoryList = lazyNamed(() => import('./history/history-list'), 'HistoryList')
const WorkspaceSection = lazyNamed(
  () => import('../workspace/section/workspace-section'),
  'WorkspaceSection',
)

/** The left column beside the open connection. */
export function Sidebar() {
  const engine = useSession(({ activeConfig }) => activeConfig?.engine ?? null)
  const hasWorkspace = useWorkspace((workspace) => workspace.snapshot !== null)
  return (
    <>
      {engine && engineCaps(engine).sql && <SidebarModeSwitch />}
      <div className="flex min-h-0 flex-1 flex-col">
        <SidebarContent engine={engine} />
      </div>
      {hasWorkspace && <WorkspaceSection />}
    </>
  )
}

function SidebarContent({ engine }: { engine: string | null }): ReactNode {
  const mode = useWorkbench((view) => view.sidebarMode)
  if (engine === 'redis') return <RedisSidebar />
  if (engine === 'opensearch') return <OsSidebar />
  if (!engine || !engineCaps(engine).sql) return null
  if (mode === 'queries') return <SavedQueriesList />
  if (mode === 'history') return <HistoryList />
  return <EntityList />
}
