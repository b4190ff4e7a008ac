// Why a statement that Ketrel writes to change, empty or drop an object must wait. MySQL commits the open
// transaction before such a statement, and with it what the user may still want to roll back.

import type { Session } from '../session/session'

/** Undefined when nothing is pending. */
export function pendingChangesRefusal({
  activeConfig,
  txnState,
}: Pick<Session, 'activeConfig' | 'txnState'>): string | undefined {
  if (activeConfig?.engine !== 'mysql' || txnState !== 'active') return undefined
  return 'MySQL commits the open transaction before it changes a table. Commit or roll it back first.'
}
