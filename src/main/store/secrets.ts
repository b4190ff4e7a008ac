// Every secret of the application, encrypted with the system's keychain and stored under a name of
// its own. No other file turns ciphertext into text.

import type { Database } from 'better-sqlite3'
import type { Keychain } from '../../desktop/desktop-shell'
import { logger } from '../log/logger'

const NO_KEYCHAIN =
  'OS-level encryption is not available. Ketrel cannot save connections without a working keychain ' +
  '(macOS Keychain, Windows Credential Vault, or libsecret).'
const WEAK_STORAGE_REFUSED =
  'No system keyring (GNOME Keyring / KWallet) is available, so Ketrel will not store passwords or keys. ' +
  'Install and unlock a keyring, then restart Ketrel.'
const UNREADABLE =
  'A saved secret cannot be decrypted. Unlock the system keyring and restart Ketrel, or enter the secret ' +
  'again.'

export interface Secrets {
  encryptString(text: string): Uint8Array
  decryptString(ciphertext: Uint8Array): string
  /** From now on nothing is encrypted; what is stored can still be read. */
  refuseStorage(): void

  /** An empty text deletes the secret. */
  putSecret(key: string, text: string): void
  /** False without a keychain, and after `refuseStorage`. */
  canStore(): boolean
  /** Keeps the secret in memory only. It is read like any other until the application ends. */
  holdSecret(key: string, text: string): void
  /** Null when there is none, or when it cannot be decrypted any more. */
  getSecret(key: string): string | null
  /** Decrypts nothing. */
  hasSecret(key: string): boolean
  deleteSecret(key: string): void
  deleteSecretsByPrefix(prefix: string): void
}

export function createSecrets(database: Database, keychain: Keychain): Secrets {
  let refused = false
  const held = new Map<string, string>()

  const secrets: Secrets = {
    encryptString: (text) => {
      if (!keychain.available) throw new Error(NO_KEYCHAIN)
      if (refused) throw new Error(WEAK_STORAGE_REFUSED)
      return keychain.encrypt(text)
    },
    decryptString: (ciphertext) => {
      if (!keychain.available) throw new Error(NO_KEYCHAIN)
      try {
        return keychain.decrypt(ciphertext)
      } catch (cause) {
        throw new Error(UNREADABLE, { cause })
      }
    },
    refuseStorage: () => {
      refused = true
    },

    putSecret: (key, text) => {
      if (!text) return secrets.deleteSecret(key)
      database
        .prepare(
          `INSERT INTO secrets (key, ciphertext, updated_at) VALUES (?, ?, ?)
           ON CONFLICT (key) DO UPDATE SET ciphertext = excluded.ciphertext,
                                           updated_at = excluded.updated_at`,
        )
        .run(key, secrets.encryptString(text), Date.now())
    },
    canStore: () => keychain.available && !refused,
    holdSecret: (key, text) => void held.set(key, text),
    getSecret: (key) => {
      const text = held.get(key)
      if (text !== undefined) return text
      const row = database.prepare('SELECT ciphertext FROM secrets WHERE key = ?').get(key)
      if (!row) return null
      try {
        return secrets.decryptString((row as { ciphertext: Uint8Array }).ciphertext)
      } catch (error) {
        logger.error('[ketrel] vault: failed to decrypt secret', key, error)
        return null
      }
    },
    hasSecret: (key) =>
      held.has(key) ||
      database.prepare('SELECT 1 FROM secrets WHERE key = ?').get(key) !== undefined,
    deleteSecret: (key) => {
      held.delete(key)
      database.prepare('DELETE FROM secrets WHERE key = ?').run(key)
    },
    deleteSecretsByPrefix: (prefix) => {
      for (const key of held.keys()) if (key.startsWith(prefix)) held.delete(key)
      database
        .prepare('DELETE FROM secrets WHERE substr(key, 1, length(:prefix)) = :prefix')
        .run({ prefix })
    },
  }
  return secrets
}
