// Opens the connection form for what a link, a pasted address or a file names. Somebody may be filling in
// that form for another connection, and is asked first.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { isFormFilledIn, useConnectionDraft } from './use-connection-draft'
import { useSession } from '../use-session'
import { ask } from './use-workspace'

export function openLinkedForm(
  connection: ConnectionConfig,
  { isSaved = false }: { readonly isSaved?: boolean } = {},
): void {
  const open = () => {
    if (!isSaved) useConnectionDraft.getState().setDraft(connection.id)
    useSession.getState().openDialog(connection)
  }
  if (isFormFilledIn(useSession.getState())) ask({ kind: 'leaveForm', connection, leave: open })
  else open()
}
