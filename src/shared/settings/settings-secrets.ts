// Where the secrets among the settings live: encrypted, each under a name of its own, while the settings
// themselves are stored in the clear.

import { z } from 'zod'
import type { SettingsShape, SshSettings } from './settings-shape'

export const SshSecretField = z.enum(['password', 'privateKey', 'passphrase'])
export type SshSecretField = z.infer<typeof SshSecretField>

export type SshAddress = Pick<SshSettings, 'host' | 'port' | 'user'>

export function apiKeySecret(setting: 'openrouterApiKey' | 'claudeApiKey'): string {
  return `setting:${setting}`
}

export function sshSecret(connectionId: string, field: SshSecretField): string {
  return `ssh:${connectionId}:${field}`
}

/**
 * Whether saved SSH secrets may be used: only for the server and login that they were
 * saved for, as no other server may get them.
 */
export function canReuseStoredSshSecrets(saved: SshAddress, incoming: SshAddress): boolean {
  const host = ({ host }: { host: string }) => host.trim().toLowerCase()
  return (
    host(saved) === host(incoming) && saved.port === incoming.port && saved.user === incoming.user
  )
}

/**
 * Does a database's address still name the same server? Behind another SSH server, or behind none,
 * "localhost" is another machine.
 */
export function isSameTunnel(
  one: SshAddress | null | undefined,
  other: SshAddress | null | undefined,
): boolean {
  return one && other ? canReuseStoredSshSecrets(one, other) : !one && !other
}

/** The copy for the page: every secret is empty, and a flag tells whether there is one. */
export function redactSettingsWithPresence(
  settings: SettingsShape,
  hasSecret: (name: string) => boolean,
): SettingsShape {
  return {
    ...settings,
    openrouterApiKey: '',
    claudeApiKey: '',
    hasOpenrouterApiKey: hasSecret(apiKeySecret('openrouterApiKey')),
    hasClaudeApiKey: hasSecret(apiKeySecret('claudeApiKey')),
    connectionSsh: Object.fromEntries(
      Object.entries(settings.connectionSsh).map(([connectionId, entry]) => [
        connectionId,
        {
          ...entry,
          password: '',
          privateKey: '',
          passphrase: '',
          hasPassword: hasSecret(sshSecret(connectionId, 'password')),
          hasPrivateKey: hasSecret(sshSecret(connectionId, 'privateKey')),
          hasPassphrase: hasSecret(sshSecret(connectionId, 'passphrase')),
        },
      ]),
    ),
  }
}
