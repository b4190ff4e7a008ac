/*
 * Shows the box for restoring tabs and puts a confirmation in front of switching it off. Switching
 * it on, or off with no unsaved text at stake, is saved directly. Otherwise the names of the
 * affected tabs are collected and listed in the dialog, and the setting changes only when that is
 * confirmed.
 */
import { useState } from 'react'
import { connectionLabel } from '../store/presentation/connection-label'
import { unsavedStoredTabs } from '../store/tabs/tab-persistence'
import { useSession } from '../store/use-session'
import { ConfirmDialog } from '../ui/confirm-dialog'
import { CheckRow } from './setting-rows'
import { useSetting } from './use-setting'

/**
 * With this off, a connection opens without its stored tabs, and its new tabs replace them. So switching it
 * off asks first when stored tabs hold unsaved text. Open tabs are asked about when the window closes.
 */
export function RestoreTabsCheck() {
  const { value, change, error } = useSetting('restoreWorkspace')
  const [isAsking, setAsking] = useState(false)
  // Collected when the question is asked, so the list doesn't change while the dialog is open.
  const [unsaved, setUnsaved] = useState<readonly string[]>([])

  function changeOrAsk(restores: boolean) {
    const names = restores ? [] : unsavedTabNames()
    // The box shows the stored value, so returning without a change here, or cancelling the dialog
    // later, leaves it ticked.
    if (names.length === 0) return void change(restores)
    setUnsaved(names)
    setAsking(true)
  }

  return (
    <>
      <CheckRow
        checked={value}
        onChange={changeOrAsk}
        error={error}
        hint="Reopens the last session's query tabs for each connection."
      >
        Restore open SQL tabs
      </CheckRow>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="Stop restoring tabs?"
        description="The unsaved SQL in these tabs will be lost when their connection is next opened. To keep it, open the connection and save it first."
        details={
          <ul className="max-h-40 overflow-auto">
            {unsaved.map((name, index) => (
              <li key={index} className="truncate">
                {name}
              </li>
            ))}
          </ul>
        }
        confirmLabel="Stop restoring"
        onConfirm={() => void change(false)}
      />
    </>
  )
}

function unsavedTabNames(): string[] {
  // Reads the session once at the click, as a subscription would render this row again for changes
  // it doesn't show.
  const session = useSession.getState()
  return unsavedStoredTabs(session).map(({ connectionId, title }) => {
    const saved = session.savedConnections.find(({ id }) => id === connectionId)
    // Stored tabs can outlive their saved connection, and then the title stands alone. The label
    // depends on presentation mode, so the dialog follows that setting too.
    return saved ? `${title} — ${connectionLabel(session.settings.presentationMode, saved)}` : title
  })
}
