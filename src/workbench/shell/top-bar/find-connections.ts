// Which saved connections does a search find? Enter takes the first, so names come before addresses.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'

type Found = Pick<ConnectionConfig, 'name' | 'host'>

/** Sorts by how well they match, and keeps the order of those that match alike. */
export function findConnections<Connection extends Found>(
  connections: readonly Connection[],
  search: string,
): readonly Connection[] {
  const wanted = search.trim().toLowerCase()
  if (wanted === '') return connections
  return connections
    .filter((connection) => distance(connection, wanted) < NO_MATCH)
    .sort((one, other) => distance(one, wanted) - distance(other, wanted))
}

const NO_MATCH = 4

function distance({ name, host }: Found, wanted: string): number {
  const own = name.toLowerCase()
  if (own === wanted) return 0
  if (own.startsWith(wanted)) return 1
  if (own.includes(wanted)) return 2
  return host.toLowerCase().includes(wanted) ? 3 : NO_MATCH
}
