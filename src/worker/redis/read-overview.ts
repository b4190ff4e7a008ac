// What the home screen says about a Redis deployment: its version, memory, clients, and how many keys
// each database has.

import type { Redis } from 'ioredis'
import type { RedisOverview } from '../../shared/redis/records'
import { readAnnouncedNodes } from './announced-nodes'
import { send } from './commands'
import type { RedisConnections } from './connections'
import { asList, asNumber } from './replies'
import { readInfo, type ServerInfo } from './server-facts'

const USUAL_DATABASES = 16

export function readOverview(connections: RedisConnections): Promise<RedisOverview> {
  const { isCluster } = connections
  const { database, endpoint } = connections.session
  return connections.useLiveNodes(isCluster ? 0 : database, async (nodes, silentNodes) => {
    const infos = await readInfos(nodes)
    const { fields, keyspace } = infos[0]!
    const { used_memory_human, maxmemory, maxmemory_human } = fields
    const mode = isCluster ? 'cluster' : (fields.redis_mode ?? 'standalone')
    const isOfCluster = mode === 'cluster'
    const known = nodes.length + silentNodes.length
    const allNodes = isCluster || !isOfCluster ? known : await countMasters(nodes[0]!)
    return {
      redisVersion: fields.redis_version ?? 'unknown',
      mode: endpoint.kind === 'sentinel' ? 'sentinel' : mode,
      role: fields.role ?? 'unknown',
      dbCount: isOfCluster ? 1 : await readDatabaseCount(nodes[0]!),
      keyspace: isCluster ? [sumOf(infos)] : [...(keyspace ?? [])],
      ...(infos.some((info) => info.keyspace === null) && { isKeyspaceUnknown: true }),
      ...(infos.length < allNodes && { partOf: { nodes: infos.length, allNodes } }),
      ...(silentNodes.length > 0 && { silentNodes }),
      usedMemoryHuman: used_memory_human,
      maxMemoryHuman: maxmemory && maxmemory !== '0' ? maxmemory_human : undefined,
      connectedClients: wholeNumber(fields.connected_clients),
      uptimeSeconds: wholeNumber(fields.uptime_in_seconds),
    }
  })
}

/** Reads the facts of all nodes that answer, so that a cluster that has lost one can still be shown. */
async function readInfos(nodes: readonly Redis[]): Promise<ServerInfo[]> {
  const replies = await Promise.allSettled(nodes.map((node) => readInfo(node)))
  const infos = replies.flatMap((reply) => (reply.status === 'fulfilled' ? [reply.value] : []))
  const [first] = replies
  if (infos.length === 0 && first?.status === 'rejected') throw first.reason
  return infos
}

/** Counts the masters of a cluster of which we are connected to this node alone. */
async function countMasters(node: Redis): Promise<number> {
  const masters = await readAnnouncedNodes(node, '', { onlyMasters: true }).catch(() => [])
  return new Set(masters.map(({ host, port }) => `${host}:${port}`)).size
}

/** Many hosted servers keep their settings to themselves. */
async function readDatabaseCount(client: Redis): Promise<number> {
  try {
    const [, count] = asList(await send(client, ['CONFIG', 'GET', 'databases']))
    return asNumber(count) || USUAL_DATABASES
  } catch {
    return USUAL_DATABASES
  }
}

/** A cluster has one database, spread over its masters. */
function sumOf(infos: readonly ServerInfo[]): RedisOverview['keyspace'][number] {
  const total = { db: 0, keys: 0, expires: 0 }
  for (const { keyspace } of infos) {
    total.keys += keyspace?.[0]?.keys ?? 0
    total.expires += keyspace?.[0]?.expires ?? 0
  }
  return total
}

function wholeNumber(text: string | undefined): number | undefined {
  const number = Number.parseInt(text ?? '', 10)
  return Number.isNaN(number) ? undefined : number
}
