// Keeps the MCP server as the settings want it: off, or listening for whoever knows the token. Changes run one
// after the other, so that a quick off and on never leaves two servers.

import { createHash, timingSafeEqual } from 'node:crypto'
import { errorText } from '../../../shared/errors/error-text'
import type { McpStatus } from '../../../shared/mcp/mcp-status'
import { createMcpHttpServer, type McpHttpServer } from './http-server'
import type { McpHandler } from '../protocol/mcp-handler'
import { loadOrCreateToken, regenerateToken, removePortFile, writePortFile } from './endpoint-files'

export type McpServerState = Omit<McpStatus, 'activity'>

export interface McpServiceParts {
  readonly dataFolder: string
  /** Called at each start, so that nothing is left over from the last one. */
  readonly createHandler: () => McpHandler
  readonly log: (message: string) => void
}

export class McpService {
  readonly #parts: McpServiceParts
  #state: McpServerState = { enabled: false, port: 0, state: 'off', message: 'Off' }
  #server: McpHttpServer | undefined
  #token: string | undefined
  #lastChange: Promise<void> = Promise.resolve()

  constructor(parts: McpServiceParts) {
    this.#parts = parts
  }

  /** Resolves to the server's state once all changes asked for so far are made. */
  async settledState(): Promise<McpServerState> {
    await this.#lastChange
    return this.#state
  }

  get token(): string {
    return (this.#token ??= loadOrCreateToken(this.#parts.dataFolder))
  }

  /** Replaces the token. The old one is refused from the next request on. */
  regenerateToken(): string {
    return (this.#token = regenerateToken(this.#parts.dataFolder))
  }

  /** Resolves when the server is as it was asked for, or `state` says why not. */
  apply(wanted: { enabled: boolean; port: number }): Promise<void> {
    return this.#inTurn(() => this.#apply(wanted))
  }

  stop(): Promise<void> {
    return this.#inTurn(() => this.#stop())
  }

  #inTurn(change: () => Promise<void>): Promise<void> {
    this.#lastChange = this.#lastChange.then(change).catch((error: unknown) => {
      this.#parts.log(errorText(error))
    })
    return this.#lastChange
  }

  async #apply({ enabled, port }: { enabled: boolean; port: number }): Promise<void> {
    if (this.#server && enabled && port === this.#state.port) return
    await this.#stop()
    const { dataFolder, createHandler, log } = this.#parts
    if (!enabled) {
      this.#state = { enabled, port, state: 'off', message: 'Off' }
      return
    }
    const fail = (state: 'error' | 'port-in-use', message: string, error: unknown) => {
      this.#state = { enabled, port, state, message }
      log(`${message}: ${errorText(error)}`)
    }
    try {
      void this.token
    } catch (error) {
      return fail('error', 'Could not save the token file.', error)
    }
    const handler = createHandler()
    const server = createMcpHttpServer({
      handlerFor: (token) => (isSameToken(token, this.token) ? handler : undefined),
      log,
    })
    let bound: number
    try {
      bound = await server.listen(port)
      writePortFile(dataFolder, bound)
    } catch (error) {
      await server.close()
      const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
      if (isTaken) return fail('port-in-use', `Port ${port} is in use by another app`, error)
      return fail('error', `Could not listen on port ${port}`, error)
    }
    this.#server = server
    const message = `Listening on 127.0.0.1:${bound}`
    this.#state = { enabled, port: bound, state: 'listening', message }
  }

  /** Also removes the port file of a run that crashed. */
  async #stop(): Promise<void> {
    const server = this.#server
    this.#server = undefined
    removePortFile(this.#parts.dataFolder)
    await server?.close()
  }
}

/** Compares two tokens in a time that does not depend on how much of them is the same. */
function isSameToken(presented: string, expected: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(presented), digest(expected))
}
