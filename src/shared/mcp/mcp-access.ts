// What may outside AI clients do with a connection? The user chooses a level, and a read-only connection
// lowers it.

import type { McpAccess } from '../settings/settings-shape'

const LEVELS: readonly McpAccess[] = ['off', 'schema', 'read', 'propose']

export function effectiveAccess(chosen: McpAccess | undefined, readOnly: boolean): McpAccess {
  if (chosen === 'propose' && readOnly) return 'read'
  return chosen ?? 'off'
}

export function allowsAccess(given: McpAccess, needed: McpAccess): boolean {
  return LEVELS.indexOf(given) >= LEVELS.indexOf(needed)
}
