// The one Safe Run of the window: a change that ran and waits for the user to keep it or not.

import type { ErrorCode } from '../../../shared/errors/error-code'
import type { PgNotice } from '../../../shared/results/query-result'
import type { SafeRunReport } from '../../../shared/safe-run/safe-run-records'

export const SAFE_RUN_BLOCKED_NOTE =
  'A Safe Run is waiting for Commit or Roll back. Other statements on this connection are paused until ' +
  'you decide.'

export interface SafeRunState {
  readonly tabId: string
  readonly sql: string
  readonly phase: 'running' | 'review' | 'finishing' | 'committed' | 'rolledBack' | 'failed'
  readonly report: SafeRunReport | null
  readonly error: string | null
  readonly errorCode?: ErrorCode | undefined // where the page must know which error it is
  readonly notices?: readonly PgNotice[] // which the server sent before the run failed
  readonly endReason: 'user' | 'timeout' | 'disconnect' | null
  readonly outcomeUnknown: boolean // the connection dropped while the commit was on its way
  readonly notice: string | null // why a decision was refused while the run stays open
  readonly finishing: 'commit' | 'commitPartial' | 'undo' | 'rollback' | null
  readonly connectionGen: number
  readonly token: number // tells this run from earlier ones in late answers
  readonly takesFocus: boolean // the user has pressed nothing since asking for what is shown now
  readonly nudge: number // counts the statements that were refused meanwhile
}

export function safeRunPending(run: SafeRunState | null): boolean {
  return run?.phase === 'running' || run?.phase === 'review' || run?.phase === 'finishing'
}
