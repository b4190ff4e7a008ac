// Gives a key an expiry, or takes it away.

import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import { keyWord, send, type RedisClient } from './commands'
import { doesNotExist } from './copy-key'
import { asNumber } from './replies'

type TtlRequest = Pick<WorkerRequestOf<'redisSetTtl'>, 'key' | 'seconds' | 'mode'>

const COMMAND = { expire: 'EXPIRE', pexpire: 'PEXPIRE', expireat: 'EXPIREAT' }

export async function setTtl(
  client: RedisClient,
  { key, seconds: value, mode = 'expire' }: TtlRequest,
): Promise<void> {
  const word = keyWord(key)
  if (mode === 'persist' || (mode === 'expire' && value <= 0)) {
    const isChanged = asNumber(await send(client, ['PERSIST', word])) !== 0
    // PERSIST also returns 0 for a key without an expiry, and then nothing is left to do.
    if (isChanged || asNumber(await send(client, ['EXISTS', word])) !== 0) return
    throw doesNotExist(key)
  }
  if (value <= 0) throw new Error('TTL must be positive — use Persist to remove the expiry')
  if (asNumber(await send(client, [COMMAND[mode], word, value])) === 0) throw doesNotExist(key)
}
