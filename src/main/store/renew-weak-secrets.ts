// Secrets that were stored before the machine had a keyring are protected by a key that lies beside them. Once
// there is a keyring, as the user was advised, they get its protection too.

import type { Database } from 'better-sqlite3'
import type { Keychain } from '../../desktop/desktop-shell'
import { logger } from '../log/logger'
import { wipeFreedPages } from './migrate'

const PLACES = [
  { table: 'secrets', key: 'key', ciphertext: 'ciphertext' },
  { table: 'connections', key: 'id', ciphertext: 'password_ciphertext' },
]

export function renewWeakSecrets(database: Database, keychain: Keychain): void {
  const renewAll = database.transaction(() => {
    let renewed = 0
    for (const { table, key, ciphertext } of PLACES) {
      const rows = database.prepare(`SELECT ${key}, ${ciphertext} FROM ${table}`).raw().all()
      const write = database.prepare(`UPDATE ${table} SET ${ciphertext} = ? WHERE ${key} = ?`)
      for (const [name, bytes] of rows as [string, Uint8Array][]) {
        const text = keychain.isWeak(bytes) ? decrypted(keychain, name, bytes) : undefined
        if (text === undefined) continue
        write.run(keychain.encrypt(text), name)
        renewed++
      }
    }
    return renewed
  })
  const renewed = renewAll()
  if (renewed === 0) return
  wipeFreedPages(database)
  logger.info('[ketrel] vault: protected', renewed, 'secrets anew, with the system keyring')
}

/** Decrypts a secret. One that cannot be read any more is skipped, so that the others still get their protection. */
function decrypted(keychain: Keychain, name: string, bytes: Uint8Array): string | undefined {
  try {
    return keychain.decrypt(bytes)
  } catch (error) {
    logger.error('[ketrel] vault: failed to decrypt secret', name, error)
    return undefined
  }
}
