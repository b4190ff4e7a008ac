// The passwords for a team's profiles, which everybody keeps in their own vault. Any commit can change where a
// profile leads, so each password is kept together with the server and login that it was typed for.

import { canReuseStoredPassword } from '../../shared/connections/can-reuse-stored-password'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { opensFile } from '../../shared/engines/engine-facts'
import type { Vault } from '../store/store'

export type ProfileSecrets = Pick<Vault, 'getSecret' | 'putSecret' | 'hasSecret'>

type Target = Pick<ConnectionConfig, 'id' | 'engine' | 'host' | 'port' | 'user'>

const passwordKey = (id: string) => `${id}:password`
const targetKey = (id: string) => `${passwordKey(id)}:target`
const noneKey = (id: string) => `${passwordKey(id)}:none` // the user connects without one

/** Returns the password, or an empty one when none was typed for this server and login. */
export function profilePassword(secrets: ProfileSecrets, target: Target): string {
  return isForTarget(secrets, target) ? (secrets.getSecret(passwordKey(target.id)) ?? '') : ''
}

export function passwordState(secrets: ProfileSecrets, target: Target) {
  const hasPassword = isForTarget(secrets, target)
  const needsPassword =
    !opensFile(target.engine) && !hasPassword && !secrets.hasSecret(noneKey(target.id))
  return { hasPassword, needsPassword }
}

/** Stores the password. An empty one says that the profile needs none. */
export function keepProfilePassword(
  secrets: ProfileSecrets,
  { id, engine, host, port, user }: Target,
  password: string,
): void {
  secrets.putSecret(targetKey(id), '') // the password kept so far may not go to the new target
  secrets.putSecret(passwordKey(id), password)
  secrets.putSecret(noneKey(id), password ? '' : '1')
  if (password) secrets.putSecret(targetKey(id), JSON.stringify({ id, engine, host, port, user }))
}

function isForTarget(secrets: ProfileSecrets, target: Target): boolean {
  if (!secrets.hasSecret(passwordKey(target.id)) || !secrets.hasSecret(targetKey(target.id))) {
    return false
  }
  const kept = secrets.getSecret(targetKey(target.id)) // null when it cannot be decrypted
  return kept !== null && canReuseStoredPassword(JSON.parse(kept) as Target, target)
}
