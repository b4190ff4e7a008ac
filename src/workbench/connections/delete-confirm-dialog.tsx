/*
 * Asks before a saved connection is deleted and says which of the user's work goes with it. The
 * session store holds the id in question; the dialog looks it up among the saved connections and
 * keeps a snapshot of the connection and its work to render from. Confirming deletes through the
 * store first and then has the connection forgotten by the editor, while a failure ends in a
 * warning toast.
 */
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { counted } from '../../shared/plural'
import { metaLine } from './meta-line'
import { hasDraft } from '../store/notebook/notebook-draft'
import { connectionLabel } from '../store/presentation/connection-label'
import { usePresenting } from '../store/presentation/use-presenting'
import { errorText } from '../../shared/errors/error-text'
import { unsavedStoredTabs } from '../store/tabs/tab-persistence'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { ConfirmDialog } from '../ui/confirm-dialog'
import { forgetConnection } from './use-connection-editor'

/** Mounted once for the window; open while the session store names a saved connection to delete. */
export function DeleteConfirmDialog() {
  // Gives undefined for no id and also for an id that is no longer saved, so the dialog closes too
  // when the connection leaves the list.
  const asked = useSession(({ deleteConfirmConnectionId, savedConnections }) =>
    savedConnections.find(({ id }) => id === deleteConfirmConnectionId),
  )
  const requestDelete = useSession((session) => session.requestDeleteConnection)
  const presenting = usePresenting()
  const [before, setBefore] = useState<typeof asked>()
  const [shown, setShown] = useState<{ connection: ConnectionConfig; work: readonly string[] }>()
  // Setting state during render makes React render again before it paints. `before` must be
  // updated along with it, or this condition would stay true and loop. The work is collected once
  // for each question, not on every render.
  if (asked !== before) {
    setBefore(asked)
    if (asked) setShown({ connection: asked, work: workKeptFor(asked.id) }) // also while the dialog fades
  }
  if (!shown) return null
  const { connection, work } = shown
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
        <p>
          The encrypted password will be removed from the local vault
          {work.length > 0 && (
            <>
              , and with it <strong className="font-semibold">{inWords(work)}</strong>
            </>
          )}
          . This cannot be undone.
        </p>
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

/** Lists the user's work that would be deleted together with this connection. */
function workKeptFor(id: string): string[] {
  // A plain read instead of a hook, because this is called conditionally during render.
  const session = useSession.getState()
  const queries = session.settings.savedQueries[id]?.length ?? 0
  const tabs = unsavedStoredTabs(session).filter(({ connectionId }) => connectionId === id).length
  // Kinds with nothing to lose are left out; an empty list drops the whole clause from the dialog.
  return [
    ...(queries > 0 ? [counted(queries, 'saved query', 'saved queries')] : []),
    ...(hasDraft(id) ? ['its notebook'] : []),
    ...(tabs > 0 ? [`${counted(tabs, 'SQL tab')} with unsaved text`] : []),
  ]
}

function inWords(work: readonly string[]): string {
  // Two entries are joined as "a and b", three as "a, b, and c".
  return new Intl.ListFormat('en').format(work)
}

async function deleteConnection(connection: ConnectionConfig): Promise<void> {
  const { id } = connection
  try {
    await useSession.getState().deleteSaved(id)
    // Reached only once the delete has succeeded; a rejection jumps to the toast.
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
