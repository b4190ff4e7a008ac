import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { metaLine } from './meta-line'
import { connectionLabel } from '../store/presentation/connection-label'
import { usePresenting } from '../store/presentation/use-presenting'
import { errorText } from '../../shared/errors/error-text'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { ConfirmDialog } from '../ui/confirm-dialog'
import { forgetConnection } from './use-connection-editor'

/** Mounted once for the window; open while the session store names a saved connection to delete. */
export function DeleteConfirmDialog() {
  const asked = useSession(({ deleteConfirmConnectionId, savedConnections }) =>
    savedConnections.find(({ id }) => id === deleteConfirmConnectionId),
  )
  const requestDelete = useSession((session) => session.requestDeleteConnection)
  const presenting = usePresenting()
  const [connection, setConnection] = useState(asked)
  if (asked && asked !== connection) setConnection(asked) // stays in view while the dialog fades
  if (!connection) return null
  return (
    <ConfirmDialog
      open={asked !== undefined}
      onOpenChange={() => requestDelete(null)}
      title="Delete connection?"
      description={
        <span className="wrap-anywhere">
          <strong className="font-semibold text-fg">
            {connectionLabel(presenting, connection)}
          </strong>{' '}
          — {metaLine(connection, presenting)}
        </span>
      }
      details={
        <p>The encrypted password will be removed from the local vault. This cannot be undone.</p>
      }
      confirmLabel={
        <>
          <Trash2 /> Delete
        </>
      }
      onConfirm={() => void deleteConnection(connection)}
    />
  )
}

async function deleteConnection(connection: ConnectionConfig): Promise<void> {
  const { id } = connection
  try {
    await useSession.getState().deleteSaved(id)
    forgetConnection(id)
  } catch (error) {
    useUpdateToasts.getState().push({
      tone: 'warn',
      title: `${connectionLabel(useSession.getState().settings.presentationMode, connection)} was not deleted`,
      detail: errorText(error),
      actions: [],
    })
  }
}
