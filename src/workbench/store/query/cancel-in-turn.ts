// Cancels something that was sent to the user's session, also when it still waits there or is on its way. A cancel
// stops whatever the session executes, so one that comes too early would stop what another tab runs, or nothing.

import { ipc } from '../../base/ipc'
import type { SessionGet } from '../session/session'
import {
  executingRequest,
  giveUpReads,
  isInFlight,
  noteCancelled,
  requestOf,
  withdraw,
  type PrimaryRequest,
} from './primary-requests'

const RETRY_MS = 250
const REPEAT_MS = 1_000
const MOST_PAGES_TAKE_MS = 500

const refusals = {
  unsupported: 'This engine cannot stop a running statement.',
  failed: 'The server did not confirm the cancel. Try again, or reconnect to stop it.',
  'no-session':
    'Only a second session could stop this statement, and the server lets this login open none. ' +
    'It runs to its end there, even if you disconnect.',
}
// SQLite has no server that could stop the statement, and another try would change nothing.
const sqliteRefusal =
  'SQLite cannot stop this statement without losing uncommitted changes or temporary tables. ' +
  'Reconnect to stop it anyway.'

export interface CancelRefusal {
  readonly message: string
  readonly runsOn: boolean // not even a disconnect would stop it
}

/** Resolves to why the server did not take the cancel; undefined when the request has ended. */
export async function cancelInTurn(
  get: SessionGet,
  request: PrimaryRequest,
): Promise<CancelRefusal | undefined> {
  for (; isInFlight(request); await pause()) {
    if (executingRequest(get()) !== request) {
      withdraw(request)
      continue
    }
    noteCancelled(request)
    const outcome = await ipc.query.cancel().catch((error: unknown) => {
      console.error('[ketrel] cancel failed', error)
      return 'failed' as const
    })
    // The session may have been busy with a question of ours, such as what the table looks like, which was hit.
    if (outcome === 'sent') await pause(REPEAT_MS)
    else if (outcome !== 'nothing-running') {
      const isSqlite = get().activeConfig?.engine === 'sqlite'
      const message = isSqlite ? sqliteRefusal : refusals[outcome]
      return { message, runsOn: outcome === 'no-session' }
    } // else it is still on its way to the server, or back
  }
  return undefined
}

/** For a tab that is gone, or shows already that its run was given up: nobody waits for the outcome. */
export function giveUpRequest(get: SessionGet, tabId: string): void {
  const request = requestOf(get(), tabId)
  if (request) void cancelInTurn(get, request)
}

/**
 * For a table that one has clicked past, and rows that one wants otherwise by now. Most pages arrive sooner than a cancel
 * takes on a distant line. Within a transaction none is cancelled: PostgreSQL would undo the user's work.
 */
export function giveUpTable(get: SessionGet, tabId: string): void {
  for (const read of giveUpReads(get(), tabId)) {
    setTimeout(() => {
      if (get().txnState === 'none') void cancelInTurn(get, read)
    }, MOST_PAGES_TAKE_MS)
  }
}

function pause(ms = RETRY_MS): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
