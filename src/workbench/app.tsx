import { HostKeyDialog } from './connections/host-key-dialog'
import { DataFilesDialogs } from './data-files/data-files-dialogs'
import { AppShell } from './shell/app-shell'
import { ErrorBoundary } from './shell/error-boundary'
import { useEvents } from './shell/use-events'
import { useLaunch } from './shell/use-launch'
import { TooltipLayer } from './ui/tooltip-layer'

export function App() {
  useEvents() // first, so that nothing is missed that the launch sets off
  useLaunch()
  return (
    <ErrorBoundary>
      <AppShell />
      <HostKeyDialog />
      <DataFilesDialogs />
      <TooltipLayer />
    </ErrorBoundary>
  )
}
