// Sends the changes of a key without overwriting what another client has stored since the key was read. The user is
// shown the other value first, and replaces just that one by saving again.

import { useRef } from 'react'
import type { RedisCell } from '../../../shared/redis/records'
import { isNumberText } from '../../../shared/redis/is-number-text'
import type { RedisWriteOp } from '../../../shared/redis/write-op'
import { ipc } from '../../base/ipc'
import { cellText } from './cell-text'

/** The changes that the screen of a key makes. */
export type ValueOp = Exclude<RedisWriteOp, { kind: 'rename' | 'copy' | 'createKey' }>

/** Returns the function that sends a change. It rejects with what is there now if another client has changed it. */
export function useCarefulWrite(db: number): (op: ValueOp) => Promise<void> {
  const told = useRef(new Map<string, string | null>()) // what the user was told, by the element and its former value
  return async (op) => {
    const seen = JSON.stringify([elementOf(op), op.was])
    const isTold = told.current.has(seen)
    const was = isTold ? told.current.get(seen) : op.was
    // Others may raise a counter all the time. The user knows that by now, and wants the new number all the same.
    const wasNumber = isTold && typeof was === 'string' && isNumberText(was)
    const conflict = await ipc.redis.write({ ...op, was, wasNumber, keyExists: true }, { db })
    if (!conflict) {
      told.current.delete(seen)
      return
    }
    const { now } = conflict
    const isText = now === null || typeof now === 'string'
    if (isText && op.kind !== 'listSet') told.current.set(seen, now)
    throw new Error(`Nothing was saved: ${whatIsThere(op, now)}`)
  }
}

function elementOf(op: ValueOp): string | number | undefined {
  if ('field' in op) return op.field
  if ('member' in op) return op.member
  return 'index' in op ? op.index : undefined
}

function whatIsThere(op: ValueOp, now: RedisCell): string {
  if (op.kind === 'listSet') {
    return 'the list has changed, and another element is in this place now. Refresh the key and edit it again.'
  }
  const isRemoval = op.kind === 'hashDel' || op.kind === 'zsetRem'
  if (now === null) {
    return `another client has deleted this element.${isRemoval ? '' : ' Save again to put it back.'}`
  }
  if (typeof now !== 'string') {
    return `another client has changed this to “${cellText(now)}”. Refresh the key.`
  }
  const what = op.was === null ? 'it is there already, as' : 'another client has changed this to'
  return `${what} “${now}”. ${isRemoval ? 'Press Remove again to remove' : 'Save again to replace'} that.`
}
