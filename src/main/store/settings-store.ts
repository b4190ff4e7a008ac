// The settings as the rest of the application reads and changes them.

import type { Database } from 'better-sqlite3'
import { z } from 'zod'
import { describeProblems } from '../../shared/protocol/read-worker-request'
import { planSettingsPatch } from '../../shared/settings/settings-patch'
import { redactSettingsWithPresence } from '../../shared/settings/settings-secrets'
import { SettingsShape } from '../../shared/settings/settings-shape'
import { forgetPassword } from './connection-vault'
import { movePlaintextSecrets, planSecretsMigration } from './plaintext-secrets'
import type { Secrets } from './secrets'
import type { SettingsRows } from './settings-rows'
import type { SettingsStore } from './store'

export function createSettingsStore(
  database: Database,
  rows: SettingsRows,
  secrets: Secrets,
): SettingsStore {
  // Every statement asks for them, and checking a long-used record takes milliseconds.
  let latest: { readonly stored: object; readonly settings: SettingsShape } | undefined

  const store: SettingsStore = {
    read: () => {
      const stored = rows.all()
      if (latest?.stored !== stored) {
        const settings = inPlainWords('The saved settings cannot be read', () =>
          SettingsShape.parse(stored),
        )
        latest = { stored, settings }
      }
      return latest.settings
    },
    getSetting: (key, fallback) => {
      const stored = rows.get(key)
      return stored === undefined ? fallback : (stored as typeof fallback)
    },
    setSetting: (key, value) => rows.write({ [key]: value }),
    getAllSettings: rows.all,
    getPublicSettings: () => redactSettingsWithPresence(store.read(), secrets.hasSecret),
    applySettingsPatch: (patch) => {
      const stored = rows.all()
      const change = inPlainWords('The settings were not saved', () =>
        planSettingsPatch(stored, patch),
      )
      // A tunnel gets its login from here alone: without it, it could not be opened even once.
      const held = new Map(
        [...change.secrets].filter(([name]) => name.startsWith('ssh:') && !secrets.canStore()),
      )
      database.transaction(() => {
        // The patch would wipe secrets that an older version left among the settings.
        if (planSecretsMigration(stored).secrets.size > 0) {
          movePlaintextSecrets(database, rows, secrets)
        }
        for (const [name, secret] of change.secrets) {
          secrets.putSecret(name, held.has(name) ? '' : (secret ?? ''))
        }
        for (const id of change.rerouted) forgetPassword(database, id)
        rows.write(change.rows)
      })()
      for (const [name, secret] of held) if (secret) secrets.holdSecret(name, secret)
      return store.getPublicSettings()
    },
  }
  return store
}

function inPlainWords<Outcome>(failure: string, work: () => Outcome): Outcome {
  try {
    return work()
  } catch (error) {
    if (!(error instanceof z.ZodError)) throw error
    throw new Error(`${failure}: ${describeProblems(error)}`, { cause: error })
  }
}
