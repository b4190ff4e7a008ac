// Carries out the changes that the Redis screens ask for, and says why one could not be made.

import { createKey } from './create-key'
import { keyWord, runTransaction, send, type RedisClient, type Word } from './commands'
import { alreadyExists, copyKey } from './copy-key'
import type { RedisWriteOp } from '../../shared/redis/write-op'
import { isRefusal } from './is-refusal'
import { asNumber } from './replies'

export async function writeKey(client: RedisClient, op: RedisWriteOp): Promise<void> {
  const key = keyWord(op.key)
  switch (op.kind) {
    case 'setString': {
      const { value, ttlSeconds = 0, keepTtl } = op
      if (ttlSeconds > 0) await send(client, ['SET', key, value, 'EX', ttlSeconds])
      else if (keepTtl) await setKeepingTtl(client, key, value)
      else await send(client, ['SET', key, value])
      return
    }
    case 'hashSet':
      await send(client, ['HSET', key, op.field, op.value])
      return
    case 'hashDel':
      await send(client, ['HDEL', key, op.field])
      return
    case 'hashRename':
      return renameField(client, key, op)
    case 'listPush':
      await send(client, [op.side === 'l' ? 'LPUSH' : 'RPUSH', key, ...op.values])
      return
    case 'listSet':
      await send(client, ['LSET', key, op.index, op.value])
      return
    case 'listRem': {
      const removed = await send(client, ['LREM', key, op.count ?? 1, op.value])
      if (asNumber(removed) !== 0) return
      throw new Error('element not found (the list changed?) — refresh and retry')
    }
    case 'setAdd':
      await send(client, ['SADD', key, ...op.members])
      return
    case 'setRem':
      await send(client, ['SREM', key, op.member])
      return
    case 'zsetAdd':
      await send(client, ['ZADD', key, op.score, op.member])
      return
    case 'zsetRem':
      await send(client, ['ZREM', key, op.member])
      return
    case 'streamAdd':
      await send(client, ['XADD', key, op.id || '*', ...op.fields.flat()])
      return
    case 'streamDel':
      await send(client, ['XDEL', key, ...op.ids])
      return
    case 'jsonSet':
      await send(client, ['JSON.SET', key, op.path || '$', op.value])
      return
    case 'rename':
      return renameKey(client, op)
    case 'copy':
      return copyKey(client, op)
    case 'createKey':
      return createKey(client, op)
  }
}

async function setKeepingTtl(client: RedisClient, key: Word, value: string): Promise<void> {
  try {
    await send(client, ['SET', key, value, 'KEEPTTL'])
  } catch (error) {
    if (!isRefusal(error, 'syntax error')) throw error // of servers before 6.0
    const remaining = asNumber(await send(client, ['PTTL', key])) ?? 0
    await send(client, ['SET', key, value, ...(remaining > 0 ? ['PX', remaining] : [])])
  }
}

async function renameField(
  client: RedisClient,
  key: Word,
  { field, newField }: Extract<RedisWriteOp, { kind: 'hashRename' }>,
): Promise<void> {
  if (newField === field) return
  if (asNumber(await send(client, ['HEXISTS', key, newField])) !== 0) {
    throw new Error(`field "${newField}" already exists`)
  }
  const value = await send(client, ['HGET', key, field])
  if (!Buffer.isBuffer(value)) throw new Error(`field "${field}" no longer exists`)
  await runTransaction(client, [
    ['HSET', key, newField, value],
    ['HDEL', key, field],
  ])
}

async function renameKey(
  client: RedisClient,
  { key, newKey, overwrite }: Extract<RedisWriteOp, { kind: 'rename' }>,
): Promise<void> {
  if (newKey === key) return
  const command = overwrite ? 'RENAME' : 'RENAMENX'
  const renamed = await send(client, [command, keyWord(key), keyWord(newKey)])
  if (asNumber(renamed) === 0) throw alreadyExists(newKey)
}
