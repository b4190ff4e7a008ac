// Opens a session on an SSH server: the server's key is checked before any secret is sent.

import type { Socket } from 'node:net'
import type { Client } from 'ssh2'
import type { ConnectionSshConfig } from '../../shared/connections/connection-ssh-config'
import { HOST_KEY_PROMPT_TIMEOUT_MS } from '../../shared/connections/host-key'
import type { ErrorCode } from '../../shared/errors/error-code'
import type { KnownHostKeys } from './known-host-keys'
import { openSocket } from './open-socket'
import { sshError } from './ssh-error'
import { sshLogins } from './ssh-logins'

/**
 * Works in a fixed order: load the library, prepare the logins, open the socket, then do the
 * handshake and login over that socket. One promise settles on whatever comes first: ready, an
 * error, a close or the silence timer. The event handlers and the key check share that timer and
 * the reason for a refused key. On failure the socket is destroyed and the error is brought into
 * one form. This limit spans everything up to ready, the question about the key included, hence
 * the sum.
 */
const READY_TIMEOUT_MS = HOST_KEY_PROMPT_TIMEOUT_MS + 40_000
const SILENCE_MS = 15_000 // how long the server may be silent, except while the user is asked about its key or logs in
const KEEPALIVE_INTERVAL_MS = 15_000
const KEEPALIVE_MISSES = 3

export const CLOSED_WHILE_OPENING = 'ssh tunnel was closed while it was opening'

export async function connectSsh(
  ssh: ConnectionSshConfig,
  hostKeys: KnownHostKeys,
  signal: AbortSignal,
): Promise<Client> {
  // Declared outside the try so that the catch can destroy the socket; still undefined when the
  // failure came before the socket was open.
  let opened: Socket | undefined
  try {
    const { Client } = await import('ssh2') // loaded only here, as it would slow every start
    const logins = await sshLogins(ssh)
    const socket = await openSocket(ssh, signal)
    opened = socket
    const client = new Client()
    let refused: 'unknown' | 'changed' | undefined
    let silence: NodeJS.Timeout | undefined
    await new Promise<void>((resolve, reject) => {
      const expectAnswer = (complaint: string, code?: ErrorCode) => {
        const giveUp = () => reject(sshError(complaint, { level: 'client-timeout', code }))
        silence = setTimeout(giveUp, SILENCE_MS)
      }
      expectAnswer('The server did not introduce itself.', 'WRONG_SERVICE')
      const isAlive = () => !signal.aborted && !socket.destroyed

      // Stays attached after the promise has settled. A later reject does nothing then, but an
      // error event without a listener would be thrown.
      client.on('error', (error) => {
        // The client cannot reach the SSH agent, and goes on to the next way of logging in.
        if (error.level === 'agent') return
        const { level, code } = error as { level?: string; code?: string }
        reject(sshError(error.message, { level, code, hostKey: refused }, error))
      })
      client.once('handshake', () => clearTimeout(silence))
      client.once('ready', resolve)
      client.once('close', () => {
        reject(sshError('The SSH server closed the connection.', { level: 'client-socket' }))
      })
      client.connect({
        sock: socket,
        username: ssh.user,
        authHandler: logins,
        algorithms: { serverHostKey: hostKeys.algorithms(ssh) },
        hostVerifier: (key: Buffer, verify: (trusted: boolean) => void) => {
          // The user may need more than 15 seconds to decide, so the timer must not run during the
          // question.
          clearTimeout(silence)
          void hostKeys.refusal(ssh, key, isAlive).then(
            (refusal) => {
              // Must be set before verify(false): that call makes the client fail, and the error
              // handler then passes the reason on.
              refused = refusal
              // Gives the server a fresh 15 seconds to finish the handshake. Two full waits use 30
              // of the 40 seconds added to the prompt's time, which leaves 10 for the login.
              if (!refusal) expectAnswer('The server fell silent before the login.')
              verify(!refusal)
            },
            () => verify(false),
          )
        },
        readyTimeout: READY_TIMEOUT_MS,
        keepaliveInterval: KEEPALIVE_INTERVAL_MS,
        keepaliveCountMax: KEEPALIVE_MISSES,
      })
    }).finally(() => clearTimeout(silence))
    return client
  } catch (error) {
    opened?.destroy()
    // Checked first, because an abort can surface as some other socket or SSH error.
    if (signal.aborted) throw new Error(CLOSED_WHILE_OPENING, { cause: error })
    if (error instanceof Error && 'source' in error) throw error
    const { message, code, syscall } = error as NodeJS.ErrnoException
    throw sshError(
      message || code || 'connection failed',
      { code, syscall, level: 'client-socket' },
      error,
    )
  }
}
