// The figures of a server that stand above its databases. What the server keeps to itself is left out.

import type { RedisOverview } from '../../../shared/redis/records'
import { formatUptime } from '../time-texts'

export interface ServerFigure {
  readonly label: string
  readonly value: string
  readonly hint?: string
}

const UNKNOWN = { value: 'unknown', hint: 'This account may not ask with INFO.' }

export function serverFigures(overview: RedisOverview, db: number): readonly ServerFigure[] {
  const { redisVersion, mode, role, dbCount, keyspace } = overview
  const { usedMemoryHuman, maxMemoryHuman, connectedClients, uptimeSeconds } = overview
  const total = totalsOf(overview)
  const keysHere = keyspace.find((entry) => entry.db === db)?.keys ?? 0
  const limit = maxMemoryHuman ? `of ${maxMemoryHuman}` : 'no maxmemory limit'
  const { partOf, isKeyspaceUnknown } = overview
  const where = partOf ? `on ${partOf.nodes} of ${partOf.allNodes} nodes` : 'in all databases'
  const share = ((total.expires / total.keys) * 100).toFixed(1)
  return [
    { label: 'Version', value: redisVersion },
    {
      label: 'Mode',
      value: mode,
      ...(partOf && { hint: `${partOf.nodes} of ${partOf.allNodes} nodes` }),
    },
    { label: 'Role', value: role },
    ...(usedMemoryHuman ? [{ label: 'Memory used', value: usedMemoryHuman, hint: limit }] : []),
    ...(connectedClients === undefined
      ? []
      : [{ label: 'Clients', value: connectedClients.toLocaleString() }]),
    ...(uptimeSeconds === undefined
      ? []
      : [{ label: 'Uptime', value: formatUptime(uptimeSeconds) }]),
    {
      label: 'Databases',
      value: dbCount.toLocaleString(),
      ...(!isKeyspaceUnknown && { hint: `${keyspace.length.toLocaleString()} in use` }),
    },
    {
      label: `Keys in db${db}`,
      ...(isKeyspaceUnknown
        ? UNKNOWN
        : { value: keysHere.toLocaleString(), hint: `${total.keys.toLocaleString()} ${where}` }),
    },
    {
      label: 'Keys with TTL',
      ...(isKeyspaceUnknown ? UNKNOWN : { value: total.expires.toLocaleString() }),
      ...(total.keys > 0 && { hint: `${share}% of keys` }),
    },
  ]
}

export function totalsOf({ keyspace }: RedisOverview): { keys: number; expires: number } {
  return {
    keys: keyspace.reduce((sum, { keys }) => sum + keys, 0),
    expires: keyspace.reduce((sum, { expires }) => sum + expires, 0),
  }
}
