// The secrets that belong to a connection, for whoever has to keep them out of a text.

import type { SettingsStore, Vault } from '../store/store'

const SECRET_NAME = /pass|secret|key|token|credential/i
const FILE_NAME = /path|file/i
const SHORTEST_SECRET = 4 // a shorter one would be found everywhere
const DEEPEST_LEVEL = 4

/** Returns the secrets of the connection and the API key, as far as they can be read. Never throws. */
export function knownSecretsFor(
  connectionId: string | undefined,
  { vault, settings }: { vault: Vault; settings: Pick<SettingsStore, 'read'> },
): string[] {
  const ofConnection = (id: string) => [
    ...readable(() => secretValuesOf(vault.getFullConnection(id))),
    ...readable(() => secretValuesOf(vault.getFullSshConfig(id, settings.read().connectionSsh))),
  ]
  const secrets = [
    ...(connectionId ? ofConnection(connectionId) : []),
    ...readable(() => [vault.getApiKey()]),
  ]
  return secrets.filter((secret) => secret.length >= SHORTEST_SECRET)
}

/** One that the keyring can't give must not keep the others from being hidden. */
function readable(read: () => string[]): string[] {
  try {
    return read()
  } catch {
    return []
  }
}

/** Returns every text whose field name speaks of a secret. */
export function secretValuesOf(record: unknown, level = 1): string[] {
  if (typeof record !== 'object' || record === null || level > DEEPEST_LEVEL) return []
  return Object.entries(record).flatMap(([name, value]) => {
    if (typeof value !== 'string') return secretValuesOf(value, level + 1)
    const isSecret = SECRET_NAME.test(name) && !FILE_NAME.test(name)
    return isSecret && value.length >= SHORTEST_SECRET ? [value] : []
  })
}
