import { Check, Undo2 } from 'lucide-react'
import { useSession } from '../../store/use-session'
import { ToolbarButton } from '../../ui/toolbar-button'
import { ToolbarDivider, ToolbarGroup } from '../../ui/toolbar-group'

/** Commits or rolls back the open transaction. One that the server has aborted can only be rolled back. */
export function TxnCluster() {
  const state = useSession((session) => session.txnState)
  const commit = useSession((session) => session.commitTxn)
  const rollBack = useSession((session) => session.rollbackTxn)
  if (state === 'none') return null
  const hasFailed = state === 'error'
  return (
    <ToolbarGroup className={hasFailed ? 'inset-ring-danger' : 'inset-ring-warning'}>
      <span className="pr-1 pl-2.5 font-medium">
        {hasFailed ? 'Transaction failed' : 'Transaction open'}
      </span>
      <ToolbarDivider />
      {!hasFailed && (
        <ToolbarButton label="Commit transaction" tone="accent" onClick={() => void commit()}>
          <Check />
        </ToolbarButton>
      )}
      <ToolbarButton label="Roll back transaction" onClick={() => void rollBack()}>
        <Undo2 />
      </ToolbarButton>
    </ToolbarGroup>
  )
}
