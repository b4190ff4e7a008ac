/*
 * Shows the buttons that commit or roll back while the session's `txnState` is 'active', and
 * nothing otherwise. The store does the work; a click does not wait for it.
 */
import { Check, Undo2 } from 'lucide-react'
import { useSession } from '../store/use-session'
import { ToolbarButton } from '../ui/toolbar-button'
import { ToolbarDivider, ToolbarGroup } from '../ui/toolbar-group'

export function TxnCluster() {
  const isOpen = useSession((session) => session.txnState === 'active')
  const commit = useSession((session) => session.commitTxn)
  const rollBack = useSession((session) => session.rollbackTxn)
  // Stands below the hooks, since React needs the same hooks in the same order on each render.
  if (!isOpen) return null
  return (
    <ToolbarGroup className="inset-ring-warning">
      <span className="pr-1 pl-2.5 font-medium">Transaction open</span>
      <ToolbarDivider />
      <ToolbarButton label="Commit transaction" tone="accent" onClick={() => void commit()}>
        <Check />
      </ToolbarButton>
      <ToolbarButton label="Roll back transaction" onClick={() => void rollBack()}>
        <Undo2 />
      </ToolbarButton>
    </ToolbarGroup>
  )
}
