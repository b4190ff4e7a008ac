// The changes that the Redis screens may make to a key. Each says what it means, not which command
// runs, so that the driver can refuse to overwrite what changed in the meantime.

import { z } from 'zod'
import { RedisCell } from './records'

const key = z.string()
const textPair = z.tuple([z.string(), z.string()])

/**
 * What the user saw before the change. The driver refuses to overwrite anything newer. Without
 * these fields it makes the change in any case.
 */
const seen = {
  /** The value, or that of the element, as it was on screen; null for an element that was not there. */
  was: z.string().nullable().optional(),
  /** The value was a number, and may be any other by now: some counters change faster than anybody can save. */
  wasNumber: z.boolean().optional(),
  keyExists: z.boolean().optional(), // refuse when the key is gone, as the change would create it anew
}

export const RedisWriteOp = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('setString'),
    key,
    value: z.string(),
    ttlSeconds: z.int().optional(),
    keepTtl: z.boolean().optional(),
    ...seen,
  }),
  z.object({ kind: z.literal('hashSet'), key, field: z.string(), value: z.string(), ...seen }),
  z.object({ kind: z.literal('hashDel'), key, field: z.string(), ...seen }),
  z.object({
    kind: z.literal('hashRename'),
    key,
    field: z.string(),
    newField: z.string().min(1),
    value: z.string().optional(), // absent: the field keeps its value
    ...seen,
  }),
  z.object({
    kind: z.literal('listPush'),
    key,
    side: z.enum(['l', 'r']),
    values: z.array(z.string()).min(1),
    ...seen,
  }),
  z.object({ kind: z.literal('listSet'), key, index: z.int(), value: z.string(), ...seen }),
  z.object({
    kind: z.literal('listRem'),
    key,
    value: z.string(),
    count: z.int().optional(), // 0 removes every equal element, a negative count from the tail
    ...seen,
  }),
  z.object({ kind: z.literal('setAdd'), key, members: z.array(z.string()).min(1), ...seen }),
  z.object({ kind: z.literal('setRem'), key, member: z.string(), ...seen }),
  z.object({
    kind: z.literal('setRename'),
    key,
    member: z.string(),
    newMember: z.string(),
    ...seen,
  }),
  z.object({ kind: z.literal('zsetAdd'), key, member: z.string(), score: z.number(), ...seen }),
  z.object({ kind: z.literal('zsetRem'), key, member: z.string(), ...seen }),
  z.object({
    kind: z.literal('zsetRename'),
    key,
    member: z.string(),
    newMember: z.string(),
    score: z.number(),
    ...seen,
  }),
  z.object({
    kind: z.literal('streamAdd'),
    key,
    id: z.string().optional(), // the server chooses one when it is absent or empty
    fields: z.array(textPair).min(1),
    ...seen,
  }),
  z.object({ kind: z.literal('streamDel'), key, ids: z.array(z.string()).min(1), ...seen }),
  z.object({
    kind: z.literal('jsonSet'),
    key,
    path: z.string().optional(),
    value: z.string(), // a JSON document
    ...seen,
  }),
  z.object({
    kind: z.literal('rename'),
    key,
    newKey: z.string().min(1),
    overwrite: z.boolean().optional(),
  }),
  z.object({
    kind: z.literal('copy'),
    key,
    newKey: z.string().min(1),
    overwrite: z.boolean().optional(),
  }),
  z.object({
    kind: z.literal('createKey'),
    key: z.string().min(1),
    keyType: z.enum(['string', 'hash', 'list', 'set', 'zset', 'stream', 'json']),
    value: z.string(),
    field: z.string().optional(), // needed for a hash and a stream
    score: z.number().optional(), // needed for a sorted set
    ttlSeconds: z.int().min(1).optional(),
  }),
])
export type RedisWriteOp = z.infer<typeof RedisWriteOp>

/** The change was not made, since another client has changed the value that it `was`. */
export const RedisWriteConflict = z.object({
  now: RedisCell, // null when the element is gone
})
export type RedisWriteConflict = z.infer<typeof RedisWriteConflict>
