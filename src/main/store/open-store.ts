// Puts the store together: one file, opened once, and the services that share it.

import { join } from 'node:path'
import type { DesktopShell } from '../../desktop/desktop-shell'
import { mayRemoveByAge } from '../files/may-remove-by-age'
import { createAuditLog } from './audit-log'
import { createConnectionVault } from './connection-vault'
import { migrate } from './migrate'
import { openDatabase } from './open-database'
import {
  moveLingeringPlaintextSecrets,
  moveLoginsOutOfHosts,
  movePlaintextSecrets,
} from './plaintext-secrets'
import { plainStoreError } from './plain-store-error'
import { createQueryHistory } from './query-history'
import { renewWeakSecrets } from './renew-weak-secrets'
import { createSchemaSnapshots, migrateSettingsSnapshots } from './schema-snapshots'
import { createSecrets } from './secrets'
import { createSettingsRows } from './settings-rows'
import { createSettingsStore } from './settings-store'
import { createStatementRedaction } from './statement-redaction'
import type { Store } from './store'
import { confirmWeakSecretStorage } from './weak-storage'

/** Throws a sentence for the user when the file cannot be used, and leaves the file as it is. */
export function openStore(desktop: Pick<DesktopShell, 'facts' | 'keychain' | 'dialogs'>): Store {
  const file = join(desktop.facts.dataFolder, 'ketrel.db')
  const database = openDatabase(file, (database) =>
    migrate(database, {
      moveSecrets: () => {
        const secrets = createSecrets(database, desktop.keychain)
        movePlaintextSecrets(database, createSettingsRows(database), secrets)
      },
      moveSchemaSnapshots: () => migrateSettingsSnapshots(database, createSettingsRows(database)),
    }),
  )
  const secrets = createSecrets(database, desktop.keychain)
  const rows = createSettingsRows(database)
  const connections = createConnectionVault(database, secrets)
  const redaction = createStatementRedaction()
  const mayRemoveOld = () => mayRemoveByAge(desktop.facts.dataFolder, Date.now())
  return {
    vault: inPlainWords(file, {
      ...connections,
      confirmWeakSecretStorage: async () => {
        await confirmWeakSecretStorage(desktop, rows, secrets)
        renewWeakSecrets(database, desktop.keychain)
      },
      migrateLingeringPlaintextSecrets: () => {
        const moved = moveLingeringPlaintextSecrets(database, rows, secrets)
        return moveLoginsOutOfHosts(database, connections) || moved
      },
    }),
    settings: inPlainWords(file, createSettingsStore(database, rows, secrets)),
    history: inPlainWords(file, createQueryHistory(database, redaction)),
    snapshots: inPlainWords(file, createSchemaSnapshots(database)),
    audit: inPlainWords(file, createAuditLog(database, rows, redaction, mayRemoveOld)),
    redaction,
    database,
    close: () => {
      database.close()
    },
  }
}

/** The same service, whose failures are sentences for the user. */
function inPlainWords<Service extends object>(file: string, service: Service): Service {
  const fail = (error: unknown) => {
    throw plainStoreError(error, file)
  }
  const methods = Object.entries(service).map(([name, method]) => [
    name,
    (...args: unknown[]) => {
      try {
        const outcome: unknown = method(...args)
        return outcome instanceof Promise ? outcome.catch(fail) : outcome
      } catch (error) {
        return fail(error)
      }
    },
  ])
  return Object.fromEntries(methods) as Service
}
