// When may a saved secret fill a field that was left blank? Only for the server and login it was
// saved for: anyone who can edit a connection could otherwise have the secret sent to a server of
// their own.

import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { canReuseStoredSshSecrets, SshSecretField } from '../../shared/settings/settings-secrets'

/** The tunnel of a connection form, with its blank secrets filled in where they may be. */
export function mergeSshSecretsForTest(
  form: ConnectionSshConfig,
  saved: ConnectionSshConfig | null,
): ConnectionSshConfig {
  if (!saved || !canReuseStoredSshSecrets(saved, form)) return form
  const merged = { ...form }
  for (const field of SshSecretField.options) merged[field] ||= saved[field]
  return merged
}
