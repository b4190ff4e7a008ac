// Creates a key with its first element and, if wanted, an expiry: both or nothing.

import type { RedisWriteOp } from '../../shared/redis/write-op'
import { keyWord, runTransaction, send, type Command, type RedisClient } from './commands'
import { alreadyExists } from './copy-key'
import { asNumber } from './replies'

type CreateOp = Extract<RedisWriteOp, { kind: 'createKey' }>

export async function createKey(client: RedisClient, op: CreateOp): Promise<void> {
  const key = keyWord(op.key)
  if (asNumber(await send(client, ['EXISTS', key])) !== 0) throw alreadyExists(op.key)
  const { ttlSeconds } = op
  const [created] = await runTransaction(client, [
    firstCommand(op),
    ...(ttlSeconds ? [['EXPIRE', key, ttlSeconds] as const] : []),
  ])
  if (created === null) throw alreadyExists(op.key) // since the question
}

function firstCommand({ key: wireKey, keyType, value, field, score }: CreateOp): Command {
  const key = keyWord(wireKey)
  switch (keyType) {
    case 'string':
      return ['SET', key, value]
    case 'list':
      return ['RPUSH', key, value]
    case 'set':
      return ['SADD', key, value]
    case 'hash':
      if (!field) throw new Error('a hash needs a first field')
      return ['HSET', key, field, value]
    case 'zset':
      if (!Number.isFinite(score)) throw new Error('a sorted set needs a score')
      return ['ZADD', key, score!, value]
    case 'stream':
      if (!field) throw new Error('a stream entry needs a field name')
      return ['XADD', key, '*', field, value]
    case 'json':
      JSON.parse(value) // its error says where the document is wrong
      return ['JSON.SET', key, '$', value, 'NX']
  }
}
