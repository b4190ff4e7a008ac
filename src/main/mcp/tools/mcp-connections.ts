// Which connection does an outside AI client mean, and may it do there what it asks for? What the user has not
// turned on cannot even be named.

import type { ConnectionEngine } from '../../../shared/connections/connection-config'
import { allowsAccess } from '../../../shared/mcp/mcp-access'
import type { McpAccess } from '../../../shared/settings/settings-shape'
import { ToolRefusal } from './tool-refusal'

export interface McpConnection {
  readonly id: string
  readonly name: string
  readonly engine: ConnectionEngine
  readonly access: McpAccess // what holds, not what was chosen
  readonly readOnly: boolean
  readonly production: boolean
  readonly openInKetrel: boolean
}

const NEEDS: Record<Exclude<McpAccess, 'off'>, string> = {
  schema: 'structure',
  read: 'read queries',
  propose: 'proposed changes',
}

export function visibleConnections(connections: readonly McpConnection[]): McpConnection[] {
  return connections.filter(({ access }) => access !== 'off')
}

export function pickConnection(
  reference: unknown,
  connections: readonly McpConnection[],
  needed: keyof typeof NEEDS,
): McpConnection {
  const connection = findConnection(reference, visibleConnections(connections))
  if (allowsAccess(connection.access, needed)) return connection
  throw denied(
    `${connection.name} does not allow ${NEEDS[needed]} for AI tools. The user can change this in Ketrel: ` +
      'Settings, MCP server.',
  )
}

function findConnection(reference: unknown, visible: readonly McpConnection[]): McpConnection {
  const wanted = typeof reference === 'string' ? reference.trim() : ''
  if (wanted === '') {
    throw denied('connection is required: pass an id or name from list_connections.')
  }
  const byName = visible.filter(({ name }) => name === wanted)
  const found = visible.find(({ id }) => id === wanted) ?? byName[0]
  if (!found) {
    throw denied(`No connection "${wanted}" is available to AI tools. Call list_connections.`)
  }
  if (found.id !== wanted && byName.length > 1) {
    const ids = byName.map(({ id }) => id).join(', ')
    throw denied(`More than one connection is named "${wanted}". Use an id: ${ids}.`)
  }
  return found
}

function denied(text: string): ToolRefusal {
  return new ToolRefusal(text, { outcome: 'denied', reason: 'access' })
}
