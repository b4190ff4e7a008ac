// Which values of this machine would a shared connection send to its server? Any commit can put a secret of the
// environment in place of the login, and lead it elsewhere. So the user is asked once for each server and use.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { opensFile } from '../../shared/engines/engine-facts'
import type { WorkspaceProfile } from './connections-file'
import type { ProfileSecrets } from './profile-passwords'
import { usedVariables, type Environment } from './resolve-profile'
import { sha1 } from './text-file'

export interface SentValues {
  readonly variables: readonly string[] // their names
  readonly server: string
  readonly mark: string // stands for this use, and is kept once the user has accepted it
}

const acceptedKey = (id: string) => `${id}:sent-values`

/** Undefined when there are none, or the user has accepted them. */
export function unacceptedValues(
  secrets: ProfileSecrets,
  { id, engine, host, port }: Pick<ConnectionConfig, 'id' | 'engine' | 'host' | 'port'>,
  profile: WorkspaceProfile,
  env: Environment,
): SentValues | undefined {
  if (opensFile(engine)) return undefined
  // A host that is a variable as a whole is the user's own choice. Within a longer name it would reach a stranger.
  const ownHost = WHOLE_VARIABLE.test(profile.host ?? '')
  const sent = [profile.user, profile.database, ownHost ? '' : (profile.host ?? '')]
  const variables = [...new Set(sent.flatMap((text) => usedVariables(text, env)))]
  if (variables.length === 0) return undefined
  const mark = sha1(JSON.stringify([engine, host, port, ...sent]))
  const isAccepted =
    secrets.hasSecret(acceptedKey(id)) && secrets.getSecret(acceptedKey(id)) === mark
  return isAccepted ? undefined : { variables, server: `${host}:${port}`, mark }
}

const WHOLE_VARIABLE = /^\s*\$\{[^{}]*\}\s*$/

export function acceptValues(secrets: ProfileSecrets, id: string, { mark }: SentValues): void {
  secrets.putSecret(acceptedKey(id), mark)
}
