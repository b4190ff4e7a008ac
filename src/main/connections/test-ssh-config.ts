// Which tunnel does a test of a connection go through? The form may have changed the saved one, and
// leaves the secrets blank that it never got to see.

import { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { mergeSshSecretsForTest } from '../store/reuse-secrets'
import type { SettingsStore, Vault } from '../store/store'

/** Without a form the saved tunnel counts; null, in the form or as the answer, means none. */
export function testSshConfig(
  connectionId: string,
  form: unknown,
  { vault, settings }: { vault: Vault; settings: SettingsStore },
): ConnectionSshConfig | null {
  const saved = vault.getFullSshConfig(connectionId, settings.read().connectionSsh)
  if (form === undefined) return saved
  if (!hasServer(form)) return null
  return mergeSshSecretsForTest(ConnectionSshConfig.parse(form), saved)
}

function hasServer(form: unknown): boolean {
  const { host, user } = (form ?? {}) as { host?: unknown; user?: unknown }
  return Boolean(host) && Boolean(user)
}
