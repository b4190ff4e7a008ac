import { useState } from 'react'
import { ipc } from '../../base/ipc'
import { ActionDialog } from '../dialogs/action-dialog'

export interface KillClientDialogProps {
  clientId: string | null
  onClose: () => void
  onKilled: () => Promise<void>
}

export function KillClientDialog({ clientId, onClose, onKilled }: KillClientDialogProps) {
  const [asked, setAsked] = useState(clientId)
  if (clientId !== null && clientId !== asked) setAsked(clientId) // stays in view while it fades
  if (asked === null) return null
  return (
    <ActionDialog
      open={clientId !== null}
      onOpenChange={onClose}
      title={`Kill client ${asked}?`}
      description="CLIENT KILL ID — the client is disconnected immediately."
      confirmLabel="Kill client"
      onConfirm={async () => {
        await killClient(asked)
        void onKilled()
      }}
    />
  )
}

/** The server answers with the number of clients that it has disconnected. */
async function killClient(id: string): Promise<void> {
  const { reply } = await ipc.redis.command(['CLIENT', 'KILL', 'ID', id])
  if (Number(reply) === 0) {
    throw new Error(
      `Client ${id} was not disconnected: it has gone already, or it is Ketrel’s own connection.`,
    )
  }
}
