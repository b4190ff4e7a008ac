// The screen for adding, changing and opening connections: the saved ones at the left, the form beside it.

import { useLayoutEffect, useState } from 'react'
import { useSession } from '../store/use-session'
import { ConnectionEditor } from './connection-editor'
import { ConnectionList } from './connection-list'
import { openEditor } from './use-connection-editor'

let shownOpening: number | undefined

export function ConnectionsCanvas() {
  const opening = useSession((session) => session.dialogNonce)
  const width = useSession((session) => session.settings.sidebarWidth)
  const [ready, setReady] = useState<number>() // the opening whose form has been filled

  // Runs before anything is drawn, or the last form would show for a moment.
  useLayoutEffect(() => {
    // When the user returns from the settings, the form is as they left it.
    if (opening !== shownOpening) openEditor(useSession.getState().dialogPrefill)
    shownOpening = opening
    setReady(opening)
  }, [opening])

  return (
    <div className="flex min-h-0 flex-1">
      {/* In the colour of the window's frame, and over the line at the top of the main area. */}
      <div style={{ width }} className="-mt-px shrink-0 border-r border-line bg-frame pt-px">
        <ConnectionList />
      </div>
      <div className="flex min-w-0 flex-1 flex-col">
        {/* Drawn earlier, it would select the text of the last form, and typing would go on behind the new one. */}
        {ready === opening && <ConnectionEditor key={opening} />}
      </div>
    </div>
  )
}
