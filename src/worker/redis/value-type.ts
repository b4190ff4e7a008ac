import type { RedisValueType } from '../../shared/redis/records'

/** The server's names for what a key holds; modules have names of their own. */
export function valueType(serverType: string): RedisValueType {
  const type = serverType.toLowerCase()
  switch (type) {
    case 'string':
    case 'list':
    case 'set':
    case 'zset':
    case 'hash':
    case 'stream':
    case 'none':
      return type
    case 'rejson-rl':
    case 'redisjson':
      return 'json'
    default:
      return 'unknown'
  }
}

/** Reads a PTTL reply: null without an expiry, for a deleted key, and when the reply is missing. */
export function remainingMs(milliseconds: number | null): number | null {
  return milliseconds !== null && milliseconds >= 0 ? milliseconds : null
}
