// Is the SSH server the one that the user trusted? A new key is asked about, and so is one that differs
// from the remembered key; only a yes lets the connection go on.

import { createHash } from 'node:crypto'
import type { ServerHostKeyAlgorithm } from 'ssh2'
import type { KnownHostEntry } from '../../shared/connections/host-key'
import { logger } from '../log/logger'
import type { SettingsStore } from '../store/store'
import type { HostKeyQuestion } from './connection-services'

const KEY_ALGORITHMS: readonly ServerHostKeyAlgorithm[] = [
  'ssh-ed25519',
  'ecdsa-sha2-nistp256',
  'ecdsa-sha2-nistp384',
  'ecdsa-sha2-nistp521',
  'rsa-sha2-512',
  'rsa-sha2-256',
  'ssh-rsa',
]

export interface ServerAddress {
  readonly host: string
  readonly port: number
}

export class KnownHostKeys {
  constructor(
    private readonly settings: Pick<SettingsStore, 'read' | 'setSetting'>,
    private readonly ask: (question: HostKeyQuestion) => Promise<boolean>,
  ) {}

  /**
   * Undefined when the key may be used, else why not. An answer counts only while the attempt that
   * needs it is alive.
   */
  async refusal(
    { host, port }: ServerAddress,
    key: Buffer,
    isAlive: () => boolean,
  ): Promise<'unknown' | 'changed' | undefined> {
    const known = this.#find({ host, port })
    const presented = key.toString('base64')
    if (known?.key === presented) return undefined
    const kind = known ? 'changed' : 'unknown'
    const fingerprint = fingerprintOf(key)
    const accepted = await this.ask(
      known
        ? {
            kind: 'changed',
            host,
            port,
            fingerprint,
            expectedFingerprint: fingerprintOf(Buffer.from(known.key, 'base64')),
          }
        : { kind: 'unknown', host, port, fingerprint },
    )
    if (!accepted || !isAlive()) return kind
    const entry = { host, port, key: presented, type: typeOf(key), addedAt: Date.now() }
    try {
      const others = this.settings.read().sshKnownHosts
      this.settings.setSetting('sshKnownHosts', { ...others, [nameOf({ host, port })]: entry })
    } catch (error) {
      // The user's yes holds for this once, and the question comes again.
      logger.error('[ketrel-ssh] the host key could not be remembered:', error)
    }
    return undefined
  }

  /**
   * The remembered kind of key first: a server has several keys, and another one than last time would
   * look like a changed server.
   */
  algorithms(server: ServerAddress): ServerHostKeyAlgorithm[] {
    const type = this.#find(server)?.type
    const isKnown = (algorithm: string) =>
      algorithm === type || (type === 'ssh-rsa' && algorithm.startsWith('rsa-'))
    return [...KEY_ALGORITHMS].sort((a, b) => Number(isKnown(b)) - Number(isKnown(a)))
  }

  #find(server: ServerAddress): KnownHostEntry | undefined {
    const known = this.settings.read().sshKnownHosts ?? {}
    const name = nameOf(server)
    return Object.hasOwn(known, name) ? known[name] : undefined
  }
}

/** As `ssh-keygen -l` shows it. */
function fingerprintOf(key: Buffer): string {
  return `SHA256:${createHash('sha256').update(key).digest('base64').replace('=', '')}`
}

/** The name that the key begins with, after its length. */
function typeOf(key: Buffer): string {
  return key.toString('latin1', 4, 4 + key.readUInt32BE(0))
}

function nameOf({ host, port }: ServerAddress): string {
  return `${host}:${port}`
}
