// The columns of an open connection: objects, tabs and details. They are most of the workbench, and come
// after the frame is drawn.

import type { ComponentType } from 'react'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { engineCaps } from '../../shared/engines/engine-caps'
import { isSplit } from '../store/tabs/pane-layout'
import { SplitCanvas } from './split-canvas'
import { usePanes } from '../store/panes/use-panes'
import { Sidebar } from '../sidebar/sidebar'
import { SidebarResizer } from '../sidebar/sidebar-resizer'
import { useSession } from '../store/use-session'
import { lazyNamed } from '../ui/lazy-named'
import { PaneCanvas } from './pane-canvas'
import { SidebarPanel } from './sidebar-panel'

export { RightRail } from '../sidebar/right-rail/right-rail'

/**
 * Reads the two settings one by one, so other changes of the session don't render this part again.
 * The resizer stands beside the panel, not in it.
 */
export function LeftSidebar() {
  const width = useSession((session) => session.settings.sidebarWidth)
  const collapsed = useSession((session) => session.settings.sidebarCollapsed)
  return (
    <>
      <SidebarPanel width={width} collapsed={collapsed}>
        <Sidebar />
      </SidebarPanel>
      <SidebarResizer />
    </>
  )
}

/** The main areas of the engines without SQL. */
const canvases: Partial<Record<ConnectionEngine, ComponentType>> = {
  redis: lazyNamed(() => import('../redis/redis-canvas'), 'RedisCanvas'),
  opensearch: lazyNamed(() => import('../opensearch/os-canvas'), 'OsCanvas'),
}

/**
 * Picks the main area in a fixed order: the engine's own canvas, then nothing if it has no SQL,
 * then the tabs, split or in one pane. Redis gets its canvas before SQL is even considered.
 */
export function EngineCanvas() {
  const engine = useSession((session) => session.activeConfig?.engine)
  // Read before the returns below, though not each of them uses it, since hooks must run in the
  // same order on each render.
  const split = usePanes(isSplit)
  const Canvas = engine && canvases[engine]
  if (Canvas) return <Canvas />
  if (!engineCaps(engine).sql) return null
  return split ? <SplitCanvas /> : <PaneCanvas />
}
