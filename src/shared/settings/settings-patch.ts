// How the page changes settings: each key with its whole new value, and the SSH secrets to forget. An
// empty secret in a patch means "unchanged", so forgetting one needs words of its own.
//
// What a patch does is worked out here, from values alone; the store then writes all of it in one
// transaction, or nothing.

import { z } from 'zod'
import { type ReadSettings, withUnreadEntries } from './read-settings'
import { apiKeySecret, isSameTunnel, SshSecretField, sshSecret } from './settings-secrets'
import { SettingsShape, type SshSettings } from './settings-shape'

// By connection id.
export const ClearSshSecrets = z
  .record(z.string(), z.array(SshSecretField))
  .default({})
  .catch(() => ({}))
export type ClearSshSecrets = z.infer<typeof ClearSshSecrets>

export type SettingsPatch = Partial<SettingsShape> & { clearSshSecrets?: ClearSshSecrets }

export interface SettingsChange {
  readonly rows: Readonly<Record<string, unknown>> // settings by key, without any secret
  readonly secrets: ReadonlyMap<string, string | null> // by name; null deletes the secret
  readonly rerouted: readonly string[] // ids of the connections that now lead to another server
}

type SshEntries = SettingsShape['connectionSsh']

const Patch = z.record(z.string(), z.unknown()).nullish()

const NEVER_SENT: readonly string[] = [
  // Only the application's own dialogs change these, so that no page script can trust a host or choose a
  // program to run.
  ...['sshKnownHosts', 'aiCodexPath', 'aiClaudeCodePath'],
  // Encrypted elsewhere.
  ...['openrouterApiKey', 'claudeApiKey', 'hasOpenrouterApiKey', 'hasClaudeApiKey'],
]

/** Throws the validation error when the patch breaks a rule. */
export function planSettingsPatch(
  { settings: previous, broken }: ReadSettings,
  sentPatch: unknown,
): SettingsChange {
  // A key without a value changes nothing: taking its default would wipe what is stored.
  const patch = Object.fromEntries(
    Object.entries(Patch.parse(sentPatch) ?? {}).filter(([, value]) => value !== undefined),
  )
  const sent = Object.fromEntries(
    Object.entries(patch).filter(([key]) => !NEVER_SENT.includes(key)),
  )
  const settings = SettingsShape.parse(sent)
  const sshEntries = 'connectionSsh' in sent ? settings.connectionSsh : undefined
  const values = { ...settings, ...(sshEntries && { connectionSsh: withoutSecrets(sshEntries) }) }
  return {
    rows: Object.fromEntries(
      Object.entries(values)
        .filter(([key]) => key in sent)
        .map(([key, value]) => [key, withUnreadEntries(key, value, broken)]),
    ),
    // Of two entries with one name the later one holds.
    secrets: new Map([
      ...newApiKeys(patch),
      ...(sshEntries ? changedSshSecrets(previous.connectionSsh, sshEntries) : []),
      ...clearedSshSecrets(ClearSshSecrets.parse(patch.clearSshSecrets), sshEntries),
    ]),
    rerouted: sshEntries ? reroutedConnections(previous.connectionSsh, sshEntries) : [],
  }
}

function withoutSecrets(entries: SshEntries) {
  return Object.fromEntries(
    Object.entries(entries).map(([id, { host, port, user, privateKeyPath, useAgent }]) => [
      id,
      { host, port, user, privateKeyPath, useAgent },
    ]),
  )
}

function newApiKeys(patch: Record<string, unknown>): [string, string][] {
  return (['openrouterApiKey', 'claudeApiKey'] as const).flatMap((setting) => {
    const key = patch[setting]
    return typeof key === 'string' && key !== '' ? [[apiKeySecret(setting), key]] : []
  })
}

function changedSshSecrets(before: SshEntries, after: SshEntries): [string, string | null][] {
  const ids = new Set([...Object.keys(before), ...Object.keys(after)])
  return [...ids].flatMap((id) => {
    const [saved, incoming] = [entryOf(before, id), entryOf(after, id)]
    const forget = saved && !isSameTunnel(saved, incoming)
    return SshSecretField.options.flatMap((field): [string, string | null][] => {
      const secret = incoming?.[field]
      if (secret) return [[sshSecret(id, field), secret]]
      return forget ? [[sshSecret(id, field), null]] : []
    })
  })
}

function reroutedConnections(before: SshEntries, after: SshEntries): string[] {
  const ids = Object.keys({ ...before, ...after })
  return ids.filter((id) => !isSameTunnel(entryOf(before, id), entryOf(after, id)))
}

function clearedSshSecrets(clear: ClearSshSecrets, incoming: SshEntries = {}): [string, null][] {
  return Object.entries(clear).flatMap(([id, fields]) =>
    fields
      .filter((field) => !entryOf(incoming, id)?.[field])
      .map((field): [string, null] => [sshSecret(id, field), null]),
  )
}

function entryOf(entries: SshEntries, id: string): SshSettings | undefined {
  return Object.hasOwn(entries, id) ? entries[id] : undefined
}
