// Copies a key with its remaining time, also on servers that have no command for it.

import { displayRedisKey } from '../../shared/redis/wire-key'
import type { RedisWriteOp } from '../../shared/redis/write-op'
import { keyWord, send, type RedisClient } from './commands'
import { isRefusal } from './is-refusal'
import { asNumber } from './replies'

type CopyOp = Extract<RedisWriteOp, { kind: 'copy' }>

export async function copyKey(client: RedisClient, op: CopyOp): Promise<void> {
  const { key, newKey, overwrite } = op
  // Checked here because the way by DUMP would not notice: with `overwrite`, RESTORE would simply
  // replace the key with itself.
  if (key === newKey) throw new Error('source and destination are the same key')
  const [source, destination] = [keyWord(key), keyWord(newKey)]
  const replace = overwrite ? ['REPLACE'] : []
  try {
    const copied = await send(client, ['COPY', source, destination, ...replace])
    if (asNumber(copied) === 1) return
  } catch (error) {
    if (isRefusal(error, 'unknown command')) return copyByDump(client, op)
    throw error
  }
  // COPY answers 0 both when the source is missing and when the destination is taken, so a second
  // question tells which error to report.
  const exists = asNumber(await send(client, ['EXISTS', source])) !== 0
  throw exists ? alreadyExists(newKey) : doesNotExist(key)
}

/**
 * The dump must stay bytes all the way, since decoding it as text would damage it. A missing key
 * gives null instead of a buffer.
 */
async function copyByDump(client: RedisClient, { key, newKey, overwrite }: CopyOp): Promise<void> {
  const dump = await send(client, ['DUMP', keyWord(key)])
  if (!Buffer.isBuffer(dump)) throw doesNotExist(key)
  const remaining = asNumber(await send(client, ['PTTL', keyWord(key)])) ?? 0
  const replace = overwrite ? ['REPLACE'] : []
  try {
    // PTTL answers -1 for a key without expiry, while RESTORE takes 0 for that, so -1 becomes 0. A
    // key with 1,500 ms left passes 1500 on.
    await send(client, ['RESTORE', keyWord(newKey), Math.max(0, remaining), dump, ...replace])
  } catch (error) {
    throw isRefusal(error, 'busykey') ? alreadyExists(newKey) : error
  }
}

export function doesNotExist(key: string): Error {
  return new Error(`key "${displayRedisKey(key)}" does not exist`)
}

export function alreadyExists(key: string): Error {
  return new Error(`key "${displayRedisKey(key)}" already exists`)
}
