// One open tunnel: a port on this machine, and whatever connects to it talks to the target behind the
// SSH server.

import { once } from 'node:events'
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net'
import type { Client, ClientChannel } from 'ssh2'
import { errorWithCode } from '../../shared/errors/error-code'
import type { LocalEnd } from './connection-services'
import type { ServerAddress } from './known-host-keys'

const LOOPBACK = '127.0.0.1' // nobody on the network may use the tunnel
const DIAL_TIMEOUT_MS = 9_000 // shorter than the database clients wait, as they could not name the cause

export class SshTunnel {
  /** Why the last connection was refused on the far side. */
  forwardError: Error | undefined
  readonly #server: Server
  readonly #sockets = new Set<Socket>()
  #isOpen = true

  private constructor(
    private readonly client: Client,
    private readonly target: ServerAddress,
    private readonly dropped: () => void,
  ) {
    this.#server = createServer({ allowHalfOpen: true, noDelay: true }, (socket) => {
      this.#forward(socket)
    })
    client.once('close', () => {
      if (!this.#isOpen) return
      this.forwardError ??= new Error('The SSH connection was lost.')
      this.close()
      this.dropped()
    })
  }

  /** `dropped` is called when the SSH connection ends without our doing. */
  static async open(
    client: Client,
    target: ServerAddress,
    dropped: () => void,
  ): Promise<SshTunnel> {
    const tunnel = new SshTunnel(client, target, dropped)
    try {
      await once(tunnel.#server.listen(0, LOOPBACK), 'listening')
      return tunnel
    } catch (error) {
      tunnel.close()
      throw error
    }
  }

  get isOpen(): boolean {
    return this.#isOpen
  }

  get localEnd(): LocalEnd {
    return { host: LOOPBACK, port: (this.#server.address() as AddressInfo).port }
  }

  /** Opens a connection to the target. Resolves once the far side has accepted it. */
  dial(): Promise<ClientChannel> {
    const { host, port } = this.target
    return new Promise((resolve, reject) => {
      let isRefused = false
      const refuse = (error: Error) => {
        isRefused = true
        clearTimeout(deadline)
        this.forwardError = refusalOf(error)
        reject(error)
      }
      const deadline = setTimeout(() => refuse(new Error('Connection timed out')), DIAL_TIMEOUT_MS)
      try {
        this.client.forwardOut(LOOPBACK, 0, host, port, (error, channel) => {
          if (error) return refuse(error)
          if (isRefused) return channel.close() // too late
          clearTimeout(deadline)
          resolve(channel)
        })
      } catch (error) {
        refuse(error as Error) // the SSH connection has just ended
      }
    })
  }

  /** Closes the tunnel and everything that is connected through it. */
  close(): void {
    if (!this.#isOpen) return
    this.#isOpen = false
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
    this.client.end()
  }

  #forward(socket: Socket): void {
    this.#sockets.add(socket)
    socket.on('error', () => {}) // the close event follows and cleans up
    socket.once('close', () => this.#sockets.delete(socket))
    this.dial().then(
      (channel) => {
        channel.on('error', () => socket.destroy())
        channel.once('close', () => socket.destroySoon())
        socket.once('close', () => channel.close())
        if (socket.destroyed) channel.close()
        else socket.pipe(channel).pipe(socket)
      },
      () => socket.destroy(),
    )
  }
}

const ADMINISTRATIVELY_PROHIBITED = 1

function refusalOf(error: Error & { reason?: unknown }): Error {
  return error.reason === ADMINISTRATIVELY_PROHIBITED
    ? errorWithCode('TUNNEL_FORBIDDEN', error.message, { cause: error })
    : error
}
