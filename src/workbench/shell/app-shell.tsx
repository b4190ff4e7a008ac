/*
 * Fills the slots of `Frame` and starts the hooks that serve the whole document. The top bar, the
 * canvas and the dialogs are passed in any case, while both rails and the sidebar wait until
 * `showsSession` holds.
 */
import { Activity, useEffect } from 'react'
import { showsSession } from '../store/slices/connection-slice'
import { useSession } from '../store/use-session'
import { guardUnreadButtons } from '../ui/unread-buttons'
import { TopBar } from './top-bar/top-bar'
import { AppDialogs } from './app-dialogs'
import { Frame } from './frame'
import { IconRail } from './icon-rail'
import { LeftSidebar, RightRail, usePreloadedScreens } from './lazy-screens'
import { MainCanvas } from './main-canvas'
import { useDocumentKeys } from './use-document-keys'
import { useLostFocus } from './use-lost-focus'

/** Puts the parts of the window together, with or without a connection. */
export function AppShell() {
  useDocumentKeys()
  useLostFocus()
  useEffect(guardUnreadButtons, [])
  usePreloadedScreens()
  const connected = useSession(showsSession)
  // Outside the database mode the sidebar is only hidden, so `Activity` keeps its state. The right
  // rail is unmounted and starts anew.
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
