// The one road by which a change of PostgreSQL's structure reaches the server: past safe mode, as a whole,
// and never on another database than the one it was made for.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorText } from '../../shared/errors/error-text'
import { mayHaveCommitted } from '../../shared/errors/may-have-committed'
import { ipc } from '../base/ipc'
import { executingTabId, sendForTab } from '../store/query/primary-requests'
import { useSession } from '../store/use-session'
import { formatPlan, type StructurePlan } from './ddl/structure-plan'
import { refusalElsewhere } from './refusal-elsewhere'

export type ApplyOutcome =
  | { readonly state: 'done' }
  | { readonly state: 'declined' } // the user thought better of it
  | {
      readonly state: 'failed'
      readonly message: string
      readonly statement?: string // the one that failed
      readonly executed: number // statements before it that took effect
    }
  | { readonly state: 'unknown'; readonly message: string } // the connection dropped on the way

export interface ApplyOptions {
  readonly summary: string // what the confirmation calls it
  readonly connection: ConnectionConfig | null // the one that was open when the change was made up
  readonly sender: string // tells its request from those of the tabs, which can be cancelled
}

export async function applyStructurePlan(
  plan: StructurePlan,
  { summary, connection, sender }: ApplyOptions,
): Promise<ApplyOutcome> {
  const session = useSession.getState
  const { activeConfig, confirmUserSqlDetailed } = session()
  const otherDatabase = refusalElsewhere(connection)
  if (otherDatabase !== undefined) return failed(otherDatabase)
  if (activeConfig?.readOnly) {
    return failed('This connection is read-only — the structure cannot be changed.')
  }
  const { transactional, concurrent } = plan
  if (transactional.length + concurrent.length === 0) return { state: 'done' }

  const answer = await confirmUserSqlDetailed(formatPlan(plan), { force: true, summary })
  if (!answer.ok) {
    return answer.reason === 'refused' ? failed(answer.message) : { state: 'declined' }
  }
  try {
    const send = () =>
      ipc.structure.apply({
        connectionGen: session().connectionGen,
        transactional: [...transactional],
        concurrent: [...concurrent],
      })
    const { executed, error } = await sendForTab(session, sender, send, 'write')
    if (executed > 0) await session().refreshSchema()
    if (!error) return { state: 'done' }
    const { message, statement } = error
    if (executed === 0 && isUnknown(message)) return { state: 'unknown', message }
    return { ...failed(message), executed, ...(statement && { statement }) }
  } catch (error) {
    const message = errorText(error)
    return isUnknown(message) ? { state: 'unknown', message } : failed(message)
  }
}

/** Stops what `sender` runs, which may wait for a lock as long as another session holds it. */
export function cancelStructurePlan(sender: string): void {
  if (executingTabId(useSession.getState) !== sender) return
  ipc.query.cancel().catch((error: unknown) => console.error('[ketrel] cancel failed', error))
}

function failed(message: string) {
  return { state: 'failed', message, executed: 0 } as const
}

function isUnknown(message: string): boolean {
  return mayHaveCommitted(message) && !message.endsWith('Nothing was changed.')
}
