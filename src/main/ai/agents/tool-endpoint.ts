// How does a coding agent, a process of its own, call the tools of its chat? Over MCP on the loopback interface,
// with a token that opens the tools of this one answer and is worthless afterwards.

import { createHash, randomBytes } from 'node:crypto'
import { createMcpHttpServer, type McpHttpServer } from '../../mcp/server/http-server'
import { createMcpHandler, type McpHandler } from '../../mcp/protocol/mcp-handler'
import { errorResult, textResult, type McpTool } from '../../mcp/protocol/tool'
import type { FunctionTool } from '../tools/tool-catalog'

export interface LentTools {
  readonly tools: readonly FunctionTool[]
  /** The JSON text that the model receives. */
  readonly call: (
    name: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
  ) => Promise<string>
}

export interface ToolLoan {
  readonly url: string
  readonly token: string
  /** Also aborts the calls that still run. */
  readonly revoke: () => void
}

const MAX_CALLS_IN_FLIGHT = 8

/** The MCP server for the coding agents. It listens only while at least one answer has tools. */
export class ToolEndpoint {
  readonly #version: string
  readonly #loans = new Map<string, McpHandler>() // by the digest of the token
  #server: { readonly http: McpHttpServer; readonly port: Promise<number> } | undefined

  constructor(version: string) {
    this.#version = version
  }

  async lend(lent: LentTools): Promise<ToolLoan> {
    const token = randomBytes(32).toString('base64url')
    const key = digest(token)
    this.#loans.set(key, this.#handlerOf(lent)) // before the wait, so that no other loan's end stops the server
    const revoke = () => this.#revoke(key)
    try {
      this.#server ??= this.#listen()
      return { url: `http://127.0.0.1:${await this.#server.port}/mcp`, token, revoke }
    } catch (error) {
      revoke()
      throw error
    }
  }

  async close(): Promise<void> {
    for (const handler of this.#loans.values()) handler.abortAll()
    this.#loans.clear()
    const server = this.#server
    this.#server = undefined
    await server?.port.catch(() => {}) // it cannot be closed while it starts
    await server?.http.close()
  }

  #revoke(key: string): void {
    this.#loans.get(key)?.abortAll()
    if (this.#loans.delete(key) && this.#loans.size === 0) void this.close()
  }

  #listen() {
    const http = createMcpHttpServer({ handlerFor: (token) => this.#loans.get(digest(token)) })
    return { http, port: http.listen(0) }
  }

  #handlerOf({ tools, call }: LentTools): McpHandler {
    let last: Promise<unknown> = Promise.resolve()
    return createMcpHandler({
      version: this.#version,
      instructions: 'Ketrel database tools for this chat.',
      tools: tools.map(mcpTool),
      maxCallsInFlight: MAX_CALLS_IN_FLIGHT,
      // The calls of an answer run one after the other, as in every other chat, even if
      // the agent sends several at once.
      async callTool(name, args, { signal }) {
        const answer = last.then(() => call(name, args, signal))
        last = answer.catch(() => {})
        const text = await answer
        return text.startsWith('{"error":') ? errorResult(text) : textResult(text)
      },
    })
  }
}

function digest(token: string): string {
  return createHash('sha256').update(token).digest('hex')
}

function mcpTool({ function: { name, description, parameters } }: FunctionTool): McpTool {
  return {
    name,
    title: name,
    description,
    inputSchema: parameters,
    annotations: {
      readOnlyHint: false,
      destructiveHint: false,
      idempotentHint: false,
      openWorldHint: false,
    },
  }
}
