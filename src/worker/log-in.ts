// May a further session log in? Not once the server has refused the login of this connect: it would refuse it again,
// and many servers lock an account after a few refusals. Only the user's next connect tries again.

import type { ConnectionConfig } from '../shared/connections/connection-config'
import { errorInfoOf } from '../shared/errors/error-info'
import { errorText } from '../shared/errors/error-text'

/** Each connect has a record of its own, even with the same settings. */
const refusals = new WeakMap<ConnectionConfig, unknown>()

/** Why the server refused the login of this connect. Undefined while it takes it. */
export function refusalOf(config: ConnectionConfig): unknown {
  return refusals.get(config)
}

export function noteRefusal(config: ConnectionConfig, error: unknown): void {
  refusals.set(config, error)
}

/** Opens a session, or fails as the last one did when that was for its login. */
export async function logIn<Session>(
  config: ConnectionConfig,
  open: () => Promise<Session>,
): Promise<Session> {
  if (refusals.has(config)) throw refusals.get(config)
  try {
    return await open()
  } catch (error) {
    if (isRefusedLogin(error)) noteRefusal(config, error)
    throw error
  }
}

/** PostgreSQL and MySQL share the class of states for this. "Too many connections" has another. */
function isRefusedLogin(error: unknown): boolean {
  const { code, sqlstate = code } = errorInfoOf(error) ?? {}
  // A pooler of PostgreSQL has one state for all that it refuses.
  if (sqlstate === '08P01') return /authentication failed/i.test(errorText(error))
  return sqlstate?.startsWith('28') === true
}
