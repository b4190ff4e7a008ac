// Which secrets are stored and may stay as they are when their field is left empty? The page never sees
// a secret itself.

import { canReuseStoredPassword } from '../../shared/connections/can-reuse-stored-password'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { canReuseStoredSshSecrets, isSameTunnel } from '../../shared/settings/settings-secrets'
import type { ConnectionForm, ConnectionSettings } from './connection-form'
import { connectionFromForm, tunnelFromForm } from './read-connection-form'
import { parseSshAddress } from './ssh-address'

export type StoredSecret =
  | 'password'
  | 'apiKey'
  | 'awsSecretAccessKey'
  | 'awsSessionToken'
  | 'sentinelPassword'
  | 'sshPassword'
  | 'sshKey'
  | 'sshPassphrase'

/** `saved` is the connection as it is stored, or null while it is new. */
export function storedSecrets(
  form: ConnectionForm,
  saved: ConnectionConfig | null,
  { connectionSsh }: Pick<ConnectionSettings, 'connectionSsh'>,
): ReadonlySet<StoredSecret> {
  const stored = new Set<StoredSecret>()
  const { hasApiKey, hasAwsSecretAccessKey, hasAwsSessionToken } = saved?.opensearch ?? {}
  const tunnel = connectionSsh[form.id]
  const isSavedRoute = isSameTunnel(tunnel, tunnelFromForm(form))
  if (saved && isSavedRoute && canReuseStoredPassword(saved, connectionFromForm(form))) {
    stored.add('password')
    if (hasApiKey) stored.add('apiKey')
    if (hasAwsSecretAccessKey) stored.add('awsSecretAccessKey')
    if (hasAwsSessionToken) stored.add('awsSessionToken')
    if (saved.redis?.hasSentinelPassword) stored.add('sentinelPassword')
  }
  const address = parseSshAddress(form.ssh.address)
  if (tunnel && address && canReuseStoredSshSecrets(tunnel, address)) {
    if (tunnel.hasPassword) stored.add('sshPassword')
    if (tunnel.hasPrivateKey) stored.add('sshKey')
    if (tunnel.hasPassphrase) stored.add('sshPassphrase')
  }
  return stored
}
