// What the home screen says about a Redis deployment: its version, memory, clients, and how many keys
// each database has.

import type { RedisOverview } from '../../shared/redis/records'
import { send, type RedisClient } from './commands'
import type { RedisConnections } from './connections'
import { asList, asNumber, asText } from './replies'

const USUAL_DATABASES = 16

type Keyspace = RedisOverview['keyspace']

export async function readOverview(connections: RedisConnections): Promise<RedisOverview> {
  const { isCluster } = connections
  const { database, endpoint } = connections.session
  return connections.useFirstNode(isCluster ? 0 : database, async (client) => {
    const info = parseInfo(await readInfo(client))
    const { used_memory_human, maxmemory, maxmemory_human } = info.fields
    const mode = info.fields.redis_mode ?? 'standalone'
    return {
      redisVersion: info.fields.redis_version ?? 'unknown',
      mode: isCluster ? 'cluster' : endpoint.kind === 'sentinel' ? 'sentinel' : mode,
      role: info.fields.role ?? 'unknown',
      dbCount: isCluster ? 1 : await readDatabaseCount(client),
      keyspace: isCluster ? await sumKeyspaces(connections) : info.keyspace,
      usedMemoryHuman: used_memory_human,
      maxMemoryHuman: maxmemory && maxmemory !== '0' ? maxmemory_human : undefined,
      connectedClients: wholeNumber(info.fields.connected_clients),
      uptimeSeconds: wholeNumber(info.fields.uptime_in_seconds),
    }
  })
}

/** The fields of all sections, whose names are unique. */
export function parseInfo(text: string): {
  fields: Partial<Record<string, string>>
  keyspace: Keyspace
} {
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

async function readInfo(client: RedisClient, ...section: string[]): Promise<string> {
  return asText(await send(client, ['INFO', ...section]))
}

/** Many hosted servers keep their settings to themselves. */
async function readDatabaseCount(client: RedisClient): Promise<number> {
  try {
    const [, count] = asList(await send(client, ['CONFIG', 'GET', 'databases']))
    return asNumber(count) || USUAL_DATABASES
  } catch {
    return USUAL_DATABASES
  }
}

/** A cluster has one database, spread over its masters. */
function sumKeyspaces(connections: RedisConnections): Promise<Keyspace> {
  return connections.useNodes(0, async (nodes) => {
    const infos = await Promise.allSettled(nodes.map((node) => readInfo(node, 'keyspace')))
    const total = { db: 0, keys: 0, expires: 0 }
    for (const info of infos) {
      if (info.status === 'rejected') continue
      const [database] = parseInfo(info.value).keyspace
      total.keys += database?.keys ?? 0
      total.expires += database?.expires ?? 0
    }
    return [total]
  })
}

function wholeNumber(text: string | undefined): number | undefined {
  const number = Number.parseInt(text ?? '', 10)
  return Number.isNaN(number) ? undefined : number
}
