import { ipc } from '../../base/ipc'
import { ActionDialog } from '../dialogs/action-dialog'

export interface StopScriptDialogProps {
  kill: readonly string[] | null // the command that ends it
  onClose: () => void
}

/** Asks before a running script is stopped. While it runs, the server takes no other command from anybody. */
export function StopScriptDialog({ kill, onClose }: StopScriptDialogProps) {
  return (
    <ActionDialog
      open={kill !== null}
      onOpenChange={onClose}
      title="Stop the script?"
      description="The server ends the script that it is running, whoever has started it. One that has already written cannot be stopped."
      confirmLabel="Stop script"
      onConfirm={async () => kill && ipc.redis.command([...kill])}
    />
  )
}
