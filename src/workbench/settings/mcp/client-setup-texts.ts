// What the user copies to make an AI client use this Ketrel, for each client in the form that it reads.

import type { McpSetup } from '../../../shared/mcp/mcp-status'

/**
 * A new member here also needs an entry in MCP_CLIENTS, or the Record type there fails to compile.
 */
export type McpClient = 'claude-code' | 'cursor' | 'codex' | 'desktop'

export interface McpAddress {
  readonly port: number
  readonly token: string
  readonly bridge: McpSetup // for clients that can only start a program
}

/**
 * The hint gets only the bridge, so it can't contain the token, while the setup text gets the
 * whole address.
 */
interface ClientTexts {
  readonly label: string
  readonly hint: (bridge: McpSetup) => string
  readonly setup: (address: McpAddress) => string
}

/**
 * The order of the keys is the order in which ClientSetup offers the clients.
 */
export const MCP_CLIENTS: Readonly<Record<McpClient, ClientTexts>> = {
  'claude-code': {
    label: 'Claude Code',
    hint: () => 'Run this once in a terminal.',
    setup: ({ port, token }) =>
      `claude mcp add --transport http ketrel ${mcpUrl(port)} --header "Authorization: Bearer ${token}"`,
  },
  cursor: {
    label: 'Cursor',
    hint: () => 'Add it to ~/.cursor/mcp.json.',
    setup: ({ port, token }) =>
      serversJson({ url: mcpUrl(port), headers: { Authorization: `Bearer ${token}` } }),
  },
  codex: {
    label: 'Codex',
    hint: () => 'Add it to ~/.codex/config.toml.',
    setup: ({ port, token }) =>
      [
        '[mcp_servers.ketrel]',
        `url = "${mcpUrl(port)}"`,
        `http_headers = { "Authorization" = "Bearer ${token}" }`,
      ].join('\n'),
  },
  desktop: {
    label: 'Claude Desktop',
    hint: ({ launcherInstalled }) =>
      'For Claude Desktop and any client that only speaks stdio. ' +
      (launcherInstalled
        ? 'Add it to its MCP config file.'
        : 'Install the command-line tool in Advanced to get the short "ketrel mcp" form; this one runs the app directly.'),
    // Port and token are left out because this client starts a program instead of calling a URL.
    // With an empty env the spread gets false and adds nothing, so the JSON has no "env" key.
    setup: ({ bridge: { command, args, env } }) =>
      serversJson({ command, args, ...(Object.keys(env).length > 0 && { env }) }),
  },
}

/**
 * The loopback address means that the URL works only for clients on the same machine.
 */
function mcpUrl(port: number): string {
  return `http://127.0.0.1:${port}/mcp`
}

/**
 * The parameter name becomes the JSON key through the shorthand, so renaming it would rename the
 * server in the copied config.
 */
function serversJson(ketrel: object): string {
  return JSON.stringify({ mcpServers: { ketrel } }, null, 2)
}
