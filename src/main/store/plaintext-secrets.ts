// The first versions kept API keys and SSH secrets among the settings, in the clear. This takes
// them out.

import type { Database } from 'better-sqlite3'
import { isRecord } from '../../shared/is-record'
import { apiKeySecret, SshSecretField, sshSecret } from '../../shared/settings/settings-secrets'
import { logger } from '../log/logger'
import { wipeFreedPages } from './migrate'
import type { Secrets } from './secrets'
import type { SettingsRows } from './settings-rows'
import type { Vault } from './store'

interface SecretsMove {
  readonly secrets: ReadonlyMap<string, string> // by name
  readonly settings: Readonly<Record<string, unknown>> // what replaces the rows that held them
}

export function planSecretsMigration(settings: Readonly<Record<string, unknown>>): SecretsMove {
  const secrets = new Map<string, string>()
  const take = (name: string, value: unknown) => {
    if (typeof value === 'string' && value !== '') secrets.set(name, value)
  }
  for (const setting of ['openrouterApiKey', 'claudeApiKey'] as const) {
    take(apiKeySecret(setting), settings[setting])
  }
  const cleaned = { openrouterApiKey: '', claudeApiKey: '' }
  if (!isRecord(settings.connectionSsh)) return { secrets, settings: cleaned }

  const tunnels = Object.entries(settings.connectionSsh).map(([connectionId, entry]) => {
    if (!isRecord(entry)) return [connectionId, entry] as const
    const { password: _, privateKey: __, passphrase: ___, ...tunnel } = entry
    for (const field of SshSecretField.options) take(sshSecret(connectionId, field), entry[field])
    return [connectionId, tunnel] as const
  })
  return { secrets, settings: { ...cleaned, connectionSsh: Object.fromEntries(tunnels) } }
}

/** Moves the secrets from the settings into the encrypted store: all of them or none. */
export function movePlaintextSecrets(
  database: Database,
  rows: SettingsRows,
  secrets: Secrets,
): void {
  const move = planSecretsMigration(rows.all())
  database.transaction(() => {
    for (const [name, text] of move.secrets) secrets.putSecret(name, text)
    rows.write(move.settings)
  })()
  for (const name of move.secrets.keys()) {
    logger.info('[ketrel] vault: migrated plaintext secret', name)
  }
}

/** Moves secrets that came in later, with a settings file of an older version. Returns whether there were any. */
export function moveLingeringPlaintextSecrets(
  database: Database,
  rows: SettingsRows,
  secrets: Secrets,
): boolean {
  if (planSecretsMigration(rows.all()).secrets.size === 0) return false
  movePlaintextSecrets(database, rows, secrets)
  wipeFreedPages(database)
  logger.info('[ketrel] vault: moved lingering plaintext secrets out of settings')
  return true
}

/** Moves the login for Redis sentinels, which was once stored as a part of the host. Returns whether there was any. */
export function moveLoginsOutOfHosts(
  database: Database,
  vault: Pick<Vault, 'getFullConnection' | 'saveConnection'>,
): boolean {
  const ids = database
    .prepare("SELECT id FROM connections WHERE engine = 'redis' AND host LIKE '%sentinel://%@%'")
    .pluck()
    .all() as string[]
  if (ids.length === 0) return false
  for (const id of ids) vault.saveConnection(vault.getFullConnection(id)!)
  wipeFreedPages(database)
  logger.info('[ketrel] vault: moved sentinel logins out of the hosts of connections')
  return true
}
