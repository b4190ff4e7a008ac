// Would a change hit something else than what is on screen? Asked just before it is sent, since a dialog may have
// been open for long.

import type { RedisKeyValue } from '../../../shared/redis/records'
import type { RedisWriteOp } from '../../../shared/redis/write-op'
import { ipc } from '../../base/ipc'
import { pageItems, TYPE_LABEL } from './key-model'

export interface KeyOnScreen {
  readonly data: RedisKeyValue
  readonly items: readonly unknown[]
  readonly db: number
}

/** Throws when the key expired or changed its type, or when another element has taken a place in its list. */
export async function refuseIfChanged(op: RedisWriteOp, key: KeyOnScreen): Promise<void> {
  const index = op.kind === 'listSet' ? op.index : undefined
  const mayReplaceKey = op.kind === 'setString' // of any type: the server refuses the other changes itself
  if (key.data.ttlMs === null && index === undefined && !mayReplaceKey) return
  const now = await ipc.redis.getKey(key.data.key, {
    ...{ db: key.db, count: 1 },
    ...(index !== undefined && { cursor: String(index) }),
  })
  if (now.type === 'none' && key.data.ttlMs !== null) {
    throw new Error(
      'Nothing was saved: the key has expired. Saving would create it again, without an expiry.',
    )
  }
  if (now.type !== 'none' && now.type !== key.data.type) {
    throw new Error(
      `Nothing was saved: the key holds another value of the type ${TYPE_LABEL[now.type]} now. Refresh the key.`,
    )
  }
  if (index !== undefined && pageItems(now)[0] !== key.items[index]) {
    throw new Error(
      'Nothing was saved: the list has changed, and another element is in this place now. Refresh the key and edit it again.',
    )
  }
}
