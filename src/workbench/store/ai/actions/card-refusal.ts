// Why a card may not act now, in the words that the user and the model read. Asked when it is proposed and
// again when the user approves it, since the connection may have changed in between.

import { isSqlEngine } from '../../../../shared/engines/engine-caps'
import { safeRunPending, SAFE_RUN_BLOCKED_NOTE } from '../../session/safe-run-state'
import type { Session } from '../../session/session'
import { isMemoryAction, type AgentCard } from '../../session/agent-card'

type Asked = Pick<AgentCard, 'action' | 'client' | 'connectionId'>

export function connectionRefusal(
  { action, client, connectionId }: Asked,
  { connectionState, activeConfig }: Session,
): string | undefined {
  // An outside client may note something about a connection that is not open.
  if (client !== undefined && isMemoryAction(action)) return undefined
  const isSame =
    connectionState === 'connected' &&
    activeConfig?.id === connectionId &&
    isSqlEngine(activeConfig?.engine)
  return isSame ? undefined : 'The connection changed since this chat started. Nothing ran.'
}

export function runRefusal(
  { action }: Pick<Asked, 'action'>,
  session: Session,
): string | undefined {
  if (action.name !== 'run_query' && action.name !== 'propose_change') return undefined
  if (action.name === 'propose_change' && session.activeConfig?.readOnly) {
    return 'The connection is read-only. Nothing ran.'
  }
  return safeRunPending(session.safeRun) ? SAFE_RUN_BLOCKED_NOTE : undefined
}
