import { useState } from 'react'
import type { OpenedConnection } from '../../store/session/connection'
import { useSession } from '../../store/use-session'
import { ActionDialog } from '../dialogs/action-dialog'
import { killClient } from './kill-client'

export interface KillClientDialogProps {
  clientId: string | null
  address: string
  onClose: () => void
  onKilled: () => Promise<void>
}

export function KillClientDialog({ clientId, address, onClose, onKilled }: KillClientDialogProps) {
  const [openId, setOpenId] = useState<string | null>(null)
  const [asked, setAsked] = useState<{
    id: string
    address: string
    connection: OpenedConnection | null
  }>()
  if (clientId !== openId) {
    setOpenId(clientId)
    const connection = useSession.getState().activeConfig
    if (clientId !== null) setAsked({ id: clientId, address, connection }) // stays in view while it fades
  }
  if (!asked) return null
  return (
    <ActionDialog
      open={clientId !== null}
      onOpenChange={onClose}
      title={`Kill client ${asked.id}?`}
      description="CLIENT KILL ID — the client is disconnected immediately."
      confirmLabel="Kill client"
      onConfirm={async () => {
        await killClient(asked, asked.connection)
        void onKilled()
      }}
    />
  )
}
