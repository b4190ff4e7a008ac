// May a further session log in? Not once the server has refused the login of this connect: it would refuse it again,
// and many servers lock an account after a few refusals. Only the user's next connect tries again.

import type { ConnectionConfig } from '../shared/connections/connection-config'
import { isRefusedLogin } from '../shared/connections/login-refused'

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
