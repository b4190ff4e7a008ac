// The columns of an open connection: objects, tabs and details. They are most of the workbench, and come
// after the frame is drawn.

import { engineCaps } from '../../shared/engines/engine-caps'
import { isSplit } from '../store/tabs/pane-layout'
import { SplitCanvas } from './split-canvas'
import { usePanes } from '../store/tabs/use-panes'
import { Sidebar } from '../sidebar/sidebar'
import { SidebarResizer } from '../sidebar/sidebar-resizer'
import { useSession } from '../store/use-session'
import { PaneCanvas } from './pane-canvas'
import { SidebarPanel } from './sidebar-panel'

export { RightRail } from '../sidebar/right-rail/right-rail'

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

export function EngineCanvas() {
  const speaksSql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  const split = usePanes(isSplit)
  if (!speaksSql) return null
  return split ? <SplitCanvas /> : <PaneCanvas />
}
