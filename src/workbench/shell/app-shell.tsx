import { Activity } from 'react'
import { RightRail } from '../right-rail/right-rail'
import { useSession } from '../store/use-session'
import { AppDialogs } from './app-dialogs'
import { Frame } from './frame'
import { IconRail } from './icon-rail'
import { MainCanvas } from './main-canvas'
import { SidebarPanel } from './sidebar-panel'
import { Sidebar } from '../sidebar/sidebar'
import { SidebarResizer } from '../sidebar/sidebar-resizer'
import { TopBar } from '../top-bar/top-bar'
import { useDocumentKeys } from './use-document-keys'
import { useLostFocus } from './use-lost-focus'

/** What stands in the window, connected or not. */
export function AppShell() {
  useDocumentKeys()
  useLostFocus()
  const connected = useSession((session) => session.connectionState === 'connected')
  const showsDatabase = useSession((session) => session.canvasMode === 'database')
  return (
    <Frame
      topBar={<TopBar />}
      rail={connected && <IconRail />}
      sidebar={
        connected && (
          <Activity mode={showsDatabase ? 'visible' : 'hidden'}>
            <LeftSidebar />
          </Activity>
        )
      }
      canvas={<MainCanvas />}
      rightRail={connected && showsDatabase && <RightRail />}
      dialogs={<AppDialogs />}
    />
  )
}

function LeftSidebar() {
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
