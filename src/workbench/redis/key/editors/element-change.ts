// What the editor of one element has to send: the changes that lead from its row to what was typed.

import type { RedisValueType } from '../../../../shared/redis/records'
import type { RedisWriteOp } from '../../../../shared/redis/write-op'

/** `typed` holds the field or member, and its value or score. Throws for a score that is no number. */
export function elementChange(
  type: RedisValueType,
  key: string,
  [first, second]: readonly [string, string],
  typed: readonly [string, string],
): readonly RedisWriteOp[] {
  const [name, value] = typed
  const isRenamed = name !== first
  switch (type) {
    case 'hash':
      return [
        ...(isRenamed ? [{ kind: 'hashRename', key, field: first, newField: name } as const] : []),
        ...(value === second ? [] : [{ kind: 'hashSet', key, field: name, value } as const]),
      ]
    case 'zset': {
      const score = Number(value)
      if (!Number.isFinite(score)) throw new Error('Score must be a number')
      return [
        { kind: 'zsetAdd', key, member: name, score },
        ...(isRenamed ? [{ kind: 'zsetRem', key, member: first } as const] : []),
      ]
    }
    case 'list':
      return [{ kind: 'listSet', key, index: Number(first), value: name }]
    case 'set':
      return isRenamed
        ? [
            { kind: 'setAdd', key, members: [name] },
            { kind: 'setRem', key, member: first },
          ]
        : []
    default:
      return []
  }
}
