// What the home screen says about a Redis deployment: its version, memory, clients, and how many keys
// each database has.

import type { Redis } from 'ioredis'
import type { RedisOverview } from '../../shared/redis/records'
import { send } from './commands'
import type { RedisConnections } from './connections'
import { asList, asNumber, asText } from './replies'

const USUAL_DATABASES = 16

type Keyspace = RedisOverview['keyspace']

interface Info {
  readonly fields: Partial<Record<string, string>>
  readonly keyspace: Keyspace
}

export function readOverview(connections: RedisConnections): Promise<RedisOverview> {
  const { isCluster } = connections
  const { database, endpoint } = connections.session
  return connections.useNodes(isCluster ? 0 : database, async (nodes) => {
    const infos = await readInfos(nodes)
    const { fields, keyspace } = infos[0]!
    const { used_memory_human, maxmemory, maxmemory_human } = fields
    const mode = fields.redis_mode ?? 'standalone'
    return {
      redisVersion: fields.redis_version ?? 'unknown',
      mode: isCluster ? 'cluster' : endpoint.kind === 'sentinel' ? 'sentinel' : mode,
      role: fields.role ?? 'unknown',
      dbCount: isCluster ? 1 : await readDatabaseCount(nodes[0]!),
      keyspace: isCluster ? [sumOf(infos)] : keyspace,
      usedMemoryHuman: used_memory_human,
      maxMemoryHuman: maxmemory && maxmemory !== '0' ? maxmemory_human : undefined,
      connectedClients: wholeNumber(fields.connected_clients),
      uptimeSeconds: wholeNumber(fields.uptime_in_seconds),
    }
  })
}

/** Of the nodes that answer: a cluster that has lost one can still be looked at. */
async function readInfos(nodes: readonly Redis[]): Promise<Info[]> {
  const replies = await Promise.allSettled(nodes.map((node) => send(node, ['INFO'])))
  const infos = replies.flatMap((reply) =>
    reply.status === 'fulfilled' ? [parseInfo(asText(reply.value))] : [],
  )
  const [first] = replies
  if (infos.length === 0 && first?.status === 'rejected') throw first.reason
  return infos
}

/** The fields of all sections, whose names are unique. */
export function parseInfo(text: string): Info {
  const lines = text.split(/\r?\n/)
  const keyspace = lines.flatMap((line) => {
    const [, db, keys, expires] = /^db(\d+):keys=(\d+),expires=(\d+)/.exec(line) ?? []
    return db ? [{ db: Number(db), keys: Number(keys), expires: Number(expires) }] : []
  })
  const fields = lines.flatMap((line) => {
    const [, name, value] = /^([^#:][^:]*):(.*)$/.exec(line) ?? []
    return name !== undefined && value !== undefined ? [[name.trim(), value.trim()] as const] : []
  })
  return { fields: Object.fromEntries(fields), keyspace }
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
function sumOf(infos: readonly Info[]): Keyspace[number] {
  const total = { db: 0, keys: 0, expires: 0 }
  for (const { keyspace } of infos) {
    total.keys += keyspace[0]?.keys ?? 0
    total.expires += keyspace[0]?.expires ?? 0
  }
  return total
}

function wholeNumber(text: string | undefined): number | undefined {
  const number = Number.parseInt(text ?? '', 10)
  return Number.isNaN(number) ? undefined : number
}
