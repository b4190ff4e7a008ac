// Secrets are encrypted with one random key. The system's keyring keeps it and is asked once, at start,
// so that everything after that is synchronous. Without a keyring on Linux the key lies in a file of
// the data folder that only this user can read: weak, and reported as weak.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Keychain } from '../desktop-shell'
import { shellLog } from '../shell-log'

const KEY_BYTES = 32
const IV_BYTES = 12
const TAG_BYTES = 16

// The first byte of every ciphertext tells whose key it needs.
const BY_KEYRING = 1
const BY_FILE = 2

interface KeychainSetup {
  readonly dataFolder: () => string
  readonly platform: NodeJS.Platform
  /** For tests: use the weak store without calling it weak, so that nobody is asked. */
  readonly acceptWeakStore: boolean
}

export class SystemKeychain implements Keychain {
  #keyringKey: Buffer | undefined
  #isKeyringEmpty = false

  constructor(private readonly setup: KeychainSetup) {}

  async open(): Promise<void> {
    try {
      // Who has secrets in the weak store was asked before.
      this.#keyringKey = await readKeyringKey({ mayAsk: !existsSync(this.#keyFile) })
    } catch (error) {
      this.#isKeyringEmpty = error instanceof EmptyKeyringError
      shellLog.warn('[ketrel] the system keyring cannot be used:', (error as Error).message)
    }
  }

  get available(): boolean {
    return this.#keyringKey !== undefined || this.setup.platform === 'linux'
  }

  get isKeyringEmpty(): boolean {
    return this.#isKeyringEmpty
  }

  get backend(): string {
    if (this.#keyringKey) return this.setup.platform === 'linux' ? 'secret_service' : 'system'
    return this.setup.acceptWeakStore ? 'key_file' : 'basic_text'
  }

  encrypt(text: string): Uint8Array {
    const owner = this.#keyringKey ? BY_KEYRING : BY_FILE
    const key = this.#keyringKey ?? this.#fileKey({ create: true })
    const iv = randomBytes(IV_BYTES)
    const cipher = createCipheriv('aes-256-gcm', key, iv)
    const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(owner), iv, cipher.getAuthTag(), content])
  }

  decrypt(bytes: Uint8Array): string {
    const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    const iv = data.subarray(1, 1 + IV_BYTES)
    const tag = data.subarray(1 + IV_BYTES, 1 + IV_BYTES + TAG_BYTES)
    const content = data.subarray(1 + IV_BYTES + TAG_BYTES)
    const decipher = createDecipheriv('aes-256-gcm', this.#keyFor(data[0]), iv, {
      authTagLength: TAG_BYTES,
    })
    decipher.setAuthTag(tag)
    return Buffer.concat([decipher.update(content), decipher.final()]).toString('utf8')
  }

  isWeak(bytes: Uint8Array): boolean {
    return this.#keyringKey !== undefined && bytes[0] === BY_FILE
  }

  #keyFor(owner: number | undefined): Buffer {
    if (owner === BY_FILE) return this.#fileKey({ create: false })
    if (owner !== BY_KEYRING) throw new Error('These bytes are no secret of Ketrel.')
    if (this.#keyringKey) return this.#keyringKey
    throw new Error(
      'This secret was stored with the system keyring, which cannot be reached. ' +
        'Unlock it and restart Ketrel.',
    )
  }

  get #keyFile(): string {
    return join(this.setup.dataFolder(), 'secrets.key')
  }

  #fileKey({ create }: { create: boolean }): Buffer {
    const file = this.#keyFile
    // Nothing was ever encrypted with an empty key, as a full disk may have left one.
    if (create && !statSync(file, { throwIfNoEntry: false })?.size) writeKey(file)
    const key = readFileSync(file)
    if (key.length !== KEY_BYTES) throw new Error(`${file} is damaged, so secrets cannot be read.`)
    return key
  }
}

/** Writes a new key whole or not at all. */
function writeKey(file: string): void {
  const partial = `${file}.tmp`
  try {
    rmSync(partial, { force: true })
    writeFileSync(partial, randomBytes(KEY_BYTES), { mode: 0o600, flag: 'wx', flush: true })
    renameSync(partial, file)
  } catch (error) {
    rmSync(partial, { force: true })
    throw error
  }
}

class EmptyKeyringError extends Error {}

async function readKeyringKey({ mayAsk }: { mayAsk: boolean }): Promise<Buffer> {
  // It is imported here, so that a machine for which the package has no build counts as one without a
  // keyring.
  const { AsyncEntry } = await import('@napi-rs/keyring')
  // The library's other store on Linux forgets everything at a reboot.
  const options = { linux: { store: 'secret-service' } } as const
  const entry = new AsyncEntry('Ketrel', 'secrets', options)
  const known = await entry.getPassword()
  if (known) return Buffer.from(known, 'base64')
  const key = randomBytes(KEY_BYTES).toString('base64')
  try {
    await entry.setPassword(key)
  } catch (error) {
    if (!(error as Error).message.includes('no result found')) throw error
    // Only this text tells that there is a keyring service without a single keyring, as for people who log in
    // without a password. One that is named is made, and the system asks the user for its password. From then on
    // the entry above is found in it.
    const named = AsyncEntry.withTarget('Ketrel', 'Ketrel', 'secrets', options)
    const asked = mayAsk ? named.setPassword(key) : Promise.reject(error as Error)
    await asked.catch((cause: unknown) => {
      throw new EmptyKeyringError('it has no keyring that could keep the key', { cause })
    })
  }
  // What the keyring now holds counts: another start may have written at the same moment.
  const kept = await entry.getPassword()
  if (!kept) throw new Error('the keyring did not keep the key')
  return Buffer.from(kept, 'base64')
}
