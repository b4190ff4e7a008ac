// What the answer to a request of the page may use. Made once at boot and handed to every family of
// handlers.

import type { DesktopShell } from '../desktop/desktop-shell'
import type { scanPsqlScript } from './backup/scan-psql-script'
import type { ConnectionServices } from './connections/connection-services'
import type { HostKeyQuestions } from './connections/host-key-questions'
import type { LaunchRouter } from './launch/launch-router'
import type { McpHost } from './mcp/mcp-host'
import type { PushToPage } from './push-to-page'
import type { RecoveryRuntime } from './recovery/recovery-runtime'
import type { TabCopies } from './recovery/tab-copies'
import type { DatabaseSession } from './session/database-session'
import type { IsolatedSessions } from './session/isolated-sessions'
import type { Store } from './store/store'
import type { UpdateService } from './updates/updater'
import type { MainWindow } from './window/main-window'
import type { RecentWorkspaces } from './workspace/recent-workspaces'
import type { WorkspaceService } from './workspace/workspace-service'

export interface AppContext extends Omit<Store, 'close'> {
  readonly shell: DesktopShell
  readonly mainWindow: MainWindow
  readonly push: PushToPage
  readonly session: DatabaseSession
  readonly recovery: RecoveryRuntime
  readonly tabCopies: TabCopies
  readonly isolated: IsolatedSessions
  readonly connections: ConnectionServices
  readonly hostKeys: HostKeyQuestions
  readonly mcp: McpHost
  readonly updater: UpdateService
  readonly workspace: WorkspaceService
  readonly recentWorkspaces: RecentWorkspaces
  readonly launches: LaunchRouter
  readonly scanScript: typeof scanPsqlScript
}
