// The settings as the rest of the application reads and changes them.

import type { Database } from 'better-sqlite3'
import { z } from 'zod'
import { describeProblems } from '../../shared/protocol/read-worker-request'
import {
  readSettings,
  type ReadSettings,
  withUnreadEntries,
} from '../../shared/settings/read-settings'
import { planSettingsPatch } from '../../shared/settings/settings-patch'
import { redactSettingsWithPresence } from '../../shared/settings/settings-secrets'
import { logger } from '../log/logger'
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
  const connectionIds = database.prepare<[], string>('SELECT id FROM connections').pluck()
  // The settings as last read. Every statement asks for them, and to check a long-used record takes milliseconds.
  let latest: (ReadSettings & { readonly stored: object }) | undefined
  const named = new Set<string>()

  function readLatest(): ReadSettings {
    const stored = rows.all()
    if (latest?.stored === stored) return latest
    latest = { stored, ...readSettings(stored, () => connectionIds.all()) }
    for (const { path } of latest.broken) {
      const name = path.join('.')
      if (named.has(name)) continue
      named.add(name)
      logger.warn('[ketrel] a stored setting cannot be read, and its default is used:', name)
    }
    return latest
  }

  const store: SettingsStore = {
    read: () => readLatest().settings,
    setSetting: (key, value) => {
      rows.write({ [key]: withUnreadEntries(key, value, readLatest().broken) })
    },
    getAllSettings: rows.all,
    getPublicSettings: () => redactSettingsWithPresence(store.read(), secrets.hasSecret),
    applySettingsPatch: (patch) => {
      const stored = rows.all()
      const change = inPlainWords(() => planSettingsPatch(readLatest(), patch))
      // SSH secrets that must not be stored are held in memory. The tunnel gets its login only from here, and
      // could not be opened even once without it.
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

function inPlainWords<Outcome>(work: () => Outcome): Outcome {
  try {
    return work()
  } catch (error) {
    if (!(error instanceof z.ZodError)) throw error
    const problems = describeProblems(error)
    throw new Error(`The settings were not saved: ${problems}`, { cause: error })
  }
}
