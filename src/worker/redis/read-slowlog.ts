/*
 * Asks the server for its latest slow commands and turns each reply, a bare list whose parts are
 * known by position, into a record.
 */
import type { RedisSlowlogEntry } from '../../shared/redis/records'
import { send, type RedisClient } from './commands'
import { asList, asNumber, asText, asTextOrNull } from './replies'

/** The newest first. Old servers do not say which client it was. */
export async function readSlowlog(
  client: RedisClient,
  limit: number,
): Promise<RedisSlowlogEntry[]> {
  // What is not a list is dropped, as the next step takes entries apart.
  const entries = asList(await send(client, ['SLOWLOG', 'GET', limit])).filter(Array.isArray)
  return entries.map(([id, timestamp, duration, argv, address, name]) => ({
    id: asNumber(id) ?? 0,
    timestamp: asNumber(timestamp) ?? 0,
    durationUs: asNumber(duration) ?? 0,
    argv: asList(argv).map(asText),
    client: asTextOrNull(address),
    clientName: asTextOrNull(name),
  }))
}
