// Carries out the changes that the Redis screens ask for, and says why one could not be made.

import type { RedisWriteConflict, RedisWriteOp } from '../../shared/redis/write-op'
import { changeChecked, type Check, type FieldExpiry, type KeyCommand } from './checked-change'
import { keyWord, send, type RedisClient, type Word } from './commands'
import { alreadyExists, copyKey } from './copy-key'
import { createKey } from './create-key'
import { encodeCell, MAX_ELEMENT_BYTES } from './encode-cell'
import { isRefusal } from './is-refusal'
import { MAX_STRING_BYTES } from './read-key'
import { asNumber, asText } from './replies'
import { valueType } from './value-type'

type KeyOp = Extract<RedisWriteOp, { kind: 'rename' | 'copy' | 'createKey' }>
type ValueOp = Exclude<RedisWriteOp, KeyOp>

/** Resolves to a conflict when the value is no longer what the user has seen. Nothing was changed then. */
export async function writeKey(
  client: RedisClient,
  op: RedisWriteOp,
): Promise<RedisWriteConflict | undefined> {
  switch (op.kind) {
    case 'rename':
      await renameKey(client, op)
      return undefined
    case 'copy':
      await copyKey(client, op)
      return undefined
    case 'createKey':
      await createKey(client, op)
      return undefined
    default:
      return changeValue(client, op)
  }
}

interface ValueChange {
  readonly type: string // as the server names it
  readonly commands: readonly KeyCommand[]
  readonly current?: KeyCommand // reads what the change replaces
  readonly rename?: Rename
  readonly keepExpiry?: FieldExpiry
}

/** An element that takes a new name, which must be free. */
interface Rename {
  readonly noun: string
  readonly from: string
  readonly to: string
  readonly ask: 'HEXISTS' | 'SISMEMBER' | 'ZSCORE'
}

async function changeValue(
  client: RedisClient,
  op: ValueOp,
): Promise<RedisWriteConflict | undefined> {
  const { type, commands, current, rename, keepExpiry } = valueChange(
    op,
    await ownValue(client, op),
  )
  const isOfType: Check = { ask: ['TYPE'], expect: type }
  const isSame: Check | false = current !== undefined &&
    op.was !== undefined && { ask: current, expect: op.was, orNumber: op.wasNumber }
  const hasName = ({ ask }: Rename, name: string, isThere: boolean): Check => ({
    ask: [ask, name],
    expect: ask === 'ZSCORE' ? null : Number(isThere),
  })
  const mayBeGone = rename !== undefined && rename.ask !== 'ZSCORE' && op.was === undefined
  const isThere: Check | false = mayBeGone && hasName(rename, rename.from, true)
  const isFree: Check | false = rename !== undefined && hasName(rename, rename.to, false)
  const checks = [op.keyExists === true && isOfType, isSame, isFree, isThere].filter(
    (check) => !!check,
  )

  const key = keyWord(op.key)
  const outcome = await changeChecked(client, { key, checks, commands, keepExpiry }).catch(
    async (error: unknown) => {
      const mayBeOld = op.kind === 'setString' && isRefusal(error, 'syntax error')
      if (!mayBeOld) throw error
      // Servers before 6.0 cannot keep the expiry by themselves.
      const remaining = asNumber(await send(client, ['PTTL', key])) ?? 0
      const set: KeyCommand = ['SET', op.value, ...(remaining > 0 ? ['PX', remaining] : [])]
      return changeChecked(client, { key, checks, commands: [set] })
    },
  )
  if ('reply' in outcome) {
    if (op.kind !== 'listRem' || asNumber(outcome.reply) !== 0) return undefined
    throw new Error('element not found (the list changed?) — refresh and retry')
  }
  const { failed, found } = outcome
  if (failed === isOfType) throw keyChanged(asText(found))
  if (failed === isFree) throw new Error(`${rename!.noun} "${rename!.to}" already exists`)
  if (failed === isThere) throw new Error(`${rename!.noun} "${rename!.from}" no longer exists`)
  const isWhole = op.kind === 'setString' || op.kind === 'jsonSet'
  return { now: encodeCell(found, isWhole ? MAX_STRING_BYTES : MAX_ELEMENT_BYTES) }
}

/** Reads the value of a field that only gets a new name. The page may not have it as text. */
async function ownValue(client: RedisClient, op: ValueOp): Promise<Word> {
  if (op.kind !== 'hashRename' || op.value !== undefined) return ''
  const value = await send(client, ['HGET', keyWord(op.key), op.field])
  return Buffer.isBuffer(value) ? value : ''
}

function keyChanged(serverType: string): Error {
  const type = valueType(serverType)
  return new Error(
    type === 'none'
      ? 'Nothing was saved: the key has expired or was deleted.'
      : `Nothing was saved: the key holds another value of the type ${type} now. Refresh the key.`,
  )
}

function valueChange(op: ValueOp, ownValue: Word): ValueChange {
  switch (op.kind) {
    case 'setString': {
      const { value, ttlSeconds = 0, keepTtl } = op
      const expiry = ttlSeconds > 0 ? ['EX', ttlSeconds] : keepTtl ? ['KEEPTTL'] : []
      return { type: 'string', current: ['GET'], commands: [['SET', value, ...expiry]] }
    }
    case 'hashSet': {
      const { field, value } = op
      return {
        type: 'hash',
        current: ['HGET', field],
        commands: [['HSET', field, value]],
        keepExpiry: { from: field, to: field },
      }
    }
    case 'hashDel':
      return { type: 'hash', current: ['HGET', op.field], commands: [['HDEL', op.field]] }
    case 'hashRename': {
      const { field, newField, value = ownValue } = op
      return {
        type: 'hash',
        current: ['HGET', field],
        rename: { noun: 'field', from: field, to: newField, ask: 'HEXISTS' },
        commands: [
          ['HSET', newField, value],
          ['HDEL', field],
        ],
        keepExpiry: { from: field, to: newField },
      }
    }
    case 'listPush': {
      const command = op.side === 'l' ? 'LPUSH' : 'RPUSH'
      return { type: 'list', commands: [[command, ...op.values]] }
    }
    case 'listSet': {
      const { index, value } = op
      return { type: 'list', current: ['LINDEX', index], commands: [['LSET', index, value]] }
    }
    case 'listRem':
      return { type: 'list', commands: [['LREM', op.count ?? 1, op.value]] }
    case 'setAdd':
      return { type: 'set', commands: [['SADD', ...op.members]] }
    case 'setRem':
      return { type: 'set', commands: [['SREM', op.member]] }
    case 'setRename': {
      const { member, newMember } = op
      return {
        type: 'set',
        rename: { noun: 'member', from: member, to: newMember, ask: 'SISMEMBER' },
        commands: [
          ['SADD', newMember],
          ['SREM', member],
        ],
      }
    }
    case 'zsetAdd': {
      const { member, score } = op
      return { type: 'zset', current: ['ZSCORE', member], commands: [['ZADD', score, member]] }
    }
    case 'zsetRem':
      return { type: 'zset', current: ['ZSCORE', op.member], commands: [['ZREM', op.member]] }
    case 'zsetRename': {
      const { member, newMember, score } = op
      return {
        type: 'zset',
        current: ['ZSCORE', member],
        rename: { noun: 'member', from: member, to: newMember, ask: 'ZSCORE' },
        commands: [
          ['ZADD', score, newMember],
          ['ZREM', member],
        ],
      }
    }
    case 'streamAdd':
      return { type: 'stream', commands: [['XADD', op.id || '*', ...op.fields.flat()]] }
    case 'streamDel':
      return { type: 'stream', commands: [['XDEL', ...op.ids]] }
    case 'jsonSet': {
      const set: KeyCommand = ['JSON.SET', op.path || '$', op.value]
      return { type: 'ReJSON-RL', current: ['JSON.GET'], commands: [set] }
    }
  }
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
