/*
 * Shows the state of the session's transaction and offers the actions that fit it. There are three
 * views: nothing without a transaction, a cancel button while a commit is under way, and otherwise
 * commit and roll back. The component keeps no state of its own; the session's `txnState` and
 * `isCommittingTxn` choose the view.
 */
import { Check, Square, Undo2 } from 'lucide-react'
import { cancelUnseenWrite } from '../../store/edits/cancel-unseen-write'
import { TRANSACTION } from '../../store/query/primary-requests'
import { useSession } from '../../store/use-session'
import { shortcut } from '../../ui/shortcut'
import { Spinner } from '../../ui/spinner'
import { ToolbarButton } from '../../ui/toolbar-button'
import { ToolbarDivider, ToolbarGroup } from '../../ui/toolbar-group'

/** Commits or rolls back the open transaction. One that the server has aborted can only be rolled back. */
export function TxnCluster() {
  const state = useSession((session) => session.txnState)
  const isCommitting = useSession((session) => session.isCommittingTxn)
  const commit = useSession((session) => session.commitTxn)
  const rollBack = useSession((session) => session.rollbackTxn)
  if (state === 'none') return null
  // Tested before the failed state, so commit and roll back cannot be pressed here while a commit
  // is running.
  if (isCommitting) {
    return (
      <ToolbarGroup className="inset-ring-warning">
        <span className="flex items-center gap-1.5 pr-1 pl-2.5 font-medium">
          <Spinner />
          Committing…
        </span>
        <ToolbarDivider />
        <ToolbarButton
          key="cancel" // a button of its own, so that a late press does not mean the one that follows
          label="Cancel the commit"
          title={`Cancel the commit (${shortcut('cancelQuery')})`}
          onClick={() => void cancelUnseenWrite(useSession.getState, TRANSACTION)}
        >
          <Square className="size-3 fill-current" />
        </ToolbarButton>
      </ToolbarGroup>
    )
  }
  // A failed transaction turns the outline from warning to danger and removes the commit button.
  // Rolling back stays possible in both cases, as the way out.
  const hasFailed = state === 'error'
  return (
    <ToolbarGroup className={hasFailed ? 'inset-ring-danger' : 'inset-ring-warning'}>
      <span className="pr-1 pl-2.5 font-medium">
        {hasFailed ? 'Transaction failed' : 'Transaction open'}
      </span>
      <ToolbarDivider />
      {!hasFailed && (
        <ToolbarButton
          key="commit"
          data-runs=""
          label="Commit transaction"
          tone="accent"
          onClick={() => void commit()}
        >
          <Check />
        </ToolbarButton>
      )}
      <ToolbarButton data-runs="" label="Roll back transaction" onClick={() => void rollBack()}>
        <Undo2 />
      </ToolbarButton>
    </ToolbarGroup>
  )
}
