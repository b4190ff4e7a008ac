// The screens that are loaded after the frame is drawn, and when they are fetched.

import { useEffect } from 'react'
import { SqlCodeEditor } from '../editor/sql-code-editor'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { lazyNamed, loadDialogsAhead } from '../ui/lazy-named'

const databaseScreen = () => import('./database-screen')
export const LeftSidebar = lazyNamed(databaseScreen, 'LeftSidebar')
export const EngineCanvas = lazyNamed(databaseScreen, 'EngineCanvas')
export const RightRail = lazyNamed(databaseScreen, 'RightRail')

export const ConnectionsCanvas = lazyNamed(
  () => import('../connections/connections-canvas'),
  'ConnectionsCanvas',
)
export const HealthCanvas = lazyNamed(() => import('../health/health-canvas'), 'HealthCanvas')
export const HistoryCanvas = lazyNamed(
  () => import('../sidebar/history/history-canvas'),
  'HistoryCanvas',
)
export const SettingsCanvas = lazyNamed(
  () => import('../settings/settings-canvas'),
  'SettingsCanvas',
)

export const WorkspaceHome = lazyNamed(() => import('../workspace/workspace-home'), 'WorkspaceHome')

/** Fetches the database screen and the dialogs after the launch, and the large editor while a server answers. */
export function usePreloadedScreens(): void {
  const hasLaunched = useWorkbench((view) => view.hasLaunched)
  const connecting = useSession((session) => session.connectionState === 'connecting')
  useEffect(() => {
    if (hasLaunched) for (const column of [LeftSidebar, EngineCanvas, RightRail]) column.preload()
    if (hasLaunched) loadDialogsAhead()
    if (connecting) SqlCodeEditor.preload()
  }, [hasLaunched, connecting])
}
