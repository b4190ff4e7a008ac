// Which change leads from an element's row to what was typed in its editor?

import type { RedisValueType } from '../../../../shared/redis/records'
import type { ValueOp } from '../use-careful-write'

/**
 * Returns null when nothing has changed, and throws for a score that is no number. `typed` holds the field or member,
 * and its value or score.
 */
export function elementChange(
  type: RedisValueType,
  key: string,
  [first, second]: readonly [string, string],
  typed: readonly [string, string],
): ValueOp | null {
  const [name, value] = typed
  const isRenamed = name !== first
  const was = second
  switch (type) {
    case 'hash':
      if (isRenamed) return { kind: 'hashRename', key, field: first, newField: name, value, was }
      return value === second ? null : { kind: 'hashSet', key, field: name, value, was }
    case 'zset': {
      const score = Number(value)
      if (!Number.isFinite(score)) throw new Error('Score must be a number')
      if (isRenamed) return { kind: 'zsetRename', key, member: first, newMember: name, score, was }
      return value === second ? null : { kind: 'zsetAdd', key, member: name, score, was }
    }
    case 'list':
      return { kind: 'listSet', key, index: Number(first), value: name, was }
    case 'set':
      return isRenamed ? { kind: 'setRename', key, member: first, newMember: name } : null
    default:
      return null
  }
}
