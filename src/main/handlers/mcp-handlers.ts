// What the settings screen asks about the MCP server.

import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'

export function mcpHandlers({ mcp }: AppContext) {
  return {
    'ketrel:mcp:status': () => mcp.status(),
    'ketrel:mcp:token': () => mcp.token(),
    'ketrel:mcp:regenerate-token': () => mcp.regenerateToken(),
    'ketrel:mcp:setup': () => mcp.setup(),
  } satisfies Handlers
}
