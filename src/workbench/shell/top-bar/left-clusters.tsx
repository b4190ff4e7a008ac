import { PanelLeft } from 'lucide-react'
import { shortcut } from '../../ui/shortcut'
import { useSession } from '../../store/use-session'
import { ToolbarButton } from '../../ui/toolbar-button'
import { ToolbarGroup } from '../../ui/toolbar-group'
import { SessionCluster } from './session-cluster'

export function LeftClusters({ sql }: { sql: boolean }) {
  const collapsed = useSession((session) => session.settings.sidebarCollapsed)
  const toggleSidebar = useSession((session) => session.toggleSidebar)
  return (
    <>
      <ToolbarGroup>
        <ToolbarButton
          label={`${collapsed ? 'Show' : 'Hide'} left sidebar (${shortcut('toggleSidebar')})`}
          active={!collapsed}
          onClick={() => void toggleSidebar()}
        >
          <PanelLeft />
        </ToolbarButton>
      </ToolbarGroup>
      <SessionCluster sql={sql} />
    </>
  )
}
