// Creates a key with its first element and, if wanted, an expiry: both or nothing.

import type { RedisWriteOp } from '../../shared/redis/write-op'
import { changeChecked, type KeyCommand } from './checked-change'
import { keyWord, type RedisClient } from './commands'
import { alreadyExists } from './copy-key'

type CreateOp = Extract<RedisWriteOp, { kind: 'createKey' }>

export async function createKey(client: RedisClient, op: CreateOp): Promise<void> {
  const { ttlSeconds } = op
  // The check matters because SET would overwrite an existing key and RPUSH would add to it.
  // EXPIRE comes second, as it needs the key to exist. Without a time, or with 0, it is left out:
  // EXPIRE with 0 would delete the new key.
  const outcome = await changeChecked(client, {
    key: keyWord(op.key),
    checks: [{ ask: ['EXISTS'], expect: 0 }],
    commands: [firstCommand(op), ...(ttlSeconds ? [['EXPIRE', ttlSeconds] as const] : [])],
  })
  if ('failed' in outcome) throw alreadyExists(op.key)
}

/**
 * Throws for unusable input while the commands are still being put together, before anything is
 * sent.
 */
function firstCommand({ keyType, value, field, score }: CreateOp): KeyCommand {
  switch (keyType) {
    case 'string':
      return ['SET', value]
    case 'list':
      return ['RPUSH', value]
    case 'set':
      return ['SADD', value]
    case 'hash':
      if (!field) throw new Error('a hash needs a first field')
      return ['HSET', field, value]
    case 'zset':
      // Refuses a missing score as well as NaN and the infinities, but lets 0 through.
      if (!Number.isFinite(score)) throw new Error('a sorted set needs a score')
      return ['ZADD', score!, value]
    case 'stream':
      if (!field) throw new Error('a stream entry needs a field name')
      return ['XADD', '*', field, value]
    case 'json':
      // Only checks: the text is sent as typed, so long numbers keep their digits.
      JSON.parse(value) // its error says where the document is wrong
      return ['JSON.SET', '$', value]
  }
}
