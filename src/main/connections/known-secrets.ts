// The secrets that belong to a connection, for whoever has to keep them out of a text.

import type { SettingsStore, Vault } from '../store/store'

const SECRET_NAME = /pass|secret|key|token|credential/i
const FILE_NAME = /path|file/i
const SHORTEST_SECRET = 4 // a shorter one would be found everywhere
const DEEPEST_LEVEL = 4

/** Never throws: what can be read counts. */
export function knownSecretsFor(
  connectionId: string | undefined,
  { vault, settings }: { vault: Vault; settings: Pick<SettingsStore, 'read'> },
): string[] {
  const secrets: string[] = []
  try {
    if (connectionId) {
      secrets.push(...secretValuesOf(vault.getFullConnection(connectionId)))
      const tunnels = settings.read().connectionSsh
      secrets.push(...secretValuesOf(vault.getFullSshConfig(connectionId, tunnels)))
    }
    secrets.push(vault.getApiKey())
  } catch {
    // Without a keyring there is nothing more to learn.
  }
  return secrets.filter((secret) => secret.length >= SHORTEST_SECRET)
}

/** Every text kept under a name that speaks of a secret. */
export function secretValuesOf(record: unknown, level = 1): string[] {
  if (typeof record !== 'object' || record === null || level > DEEPEST_LEVEL) return []
  return Object.entries(record).flatMap(([name, value]) => {
    if (typeof value !== 'string') return secretValuesOf(value, level + 1)
    const isSecret = SECRET_NAME.test(name) && !FILE_NAME.test(name)
    return isSecret && value.length >= SHORTEST_SECRET ? [value] : []
  })
}
