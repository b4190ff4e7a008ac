/*
 * Puts together the root of the page: it starts listening to the application, launches, and draws
 * the shell with the dialogs, toasts and announcer beside it.
 */
import { useEffect } from 'react'
import { HostKeyDialog } from './connections/host-key-dialog'
import { DataFilesDialogs } from './connections/data-files-dialogs'
import { AppShell } from './shell/app-shell'
import { ErrorBoundary } from './shell/error-boundary'
import { LiveAnnouncer } from './shell/live-announcer'
import { listenToApplication } from './shell/listen-to-application'
import { useLaunch } from './shell/launch/use-launch'
import { QuietBoundary } from './ui/panel-boundary'
import { TooltipLayer } from './ui/tooltip-layer'
import { UpdateToasts } from './shell/update-toasts'

export function App() {
  // React runs the effects of one component in the order of their calls, so this line must stay
  // above `useLaunch`. The empty list keeps a redraw from subscribing again.
  useEffect(listenToApplication, []) // comes first, to miss no event that the launch causes
  useLaunch()
  // React hands a drawing error to the nearest boundary above it, so each dialog has one of its
  // own.
  return (
    <ErrorBoundary>
      <AppShell />
      <QuietBoundary>
        <HostKeyDialog />
      </QuietBoundary>
      <QuietBoundary>
        <DataFilesDialogs />
      </QuietBoundary>
      <QuietBoundary>
        <UpdateToasts />
      </QuietBoundary>
      <QuietBoundary>
        <LiveAnnouncer />
      </QuietBoundary>
      <TooltipLayer />
    </ErrorBoundary>
  )
}
