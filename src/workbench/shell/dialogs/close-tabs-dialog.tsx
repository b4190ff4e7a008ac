import { useState } from 'react'
import { useSession } from '../../store/use-session'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { closeTabsQuestion } from './close-tabs-question'

/** Asks before tabs are closed whose text or edits would be lost. Mounted once for the window. */
export function CloseTabsDialog() {
  const request = useSession((session) => session.closeTabsRequest)
  const confirm = useSession((session) => session.confirmCloseTabs)
  const cancel = useSession((session) => session.cancelCloseTabs)
  const [asked, setAsked] = useState(request)
  if (request && request !== asked) setAsked(request) // stays in view while the dialog fades
  if (!asked) return null
  return (
    <ConfirmDialog
      open={request !== null}
      onOpenChange={cancel}
      {...closeTabsQuestion(asked)}
      onConfirm={confirm}
    />
  )
}
