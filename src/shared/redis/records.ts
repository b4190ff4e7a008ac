// What the Redis screens receive and what they may ask to change.
//
// Every key and pub/sub channel here is in its wire form: the text itself, or a text that begins with
// the NUL character and spells bytes that are no valid UTF-8. The worker turns it back into bytes.

import { z } from 'zod'
import type { PackedRows } from '../results/packed-rows'
import type { Row } from '../results/query-result'
import { wholeNumber } from '../whole-number'

// One element of a value. Bytes that are not UTF-8 travel in Base64, since decoding them would lose
// some; a large element travels as its first bytes with the number of all of them.
export const RedisCell = z.union([
  z.string(),
  z.null(),
  z.object({ $text: z.string(), $bytes: wholeNumber, $truncated: z.literal(true) }),
  z.object({ $binary: z.string(), $bytes: wholeNumber, $truncated: z.literal(true).optional() }),
])
export type RedisCell = z.infer<typeof RedisCell>

export const RedisValueType = z.enum([
  'string',
  'list',
  'set',
  'zset',
  'hash',
  'stream',
  'json',
  'none', // the key does not exist
  'unknown', // the type of a server module that the screens do not show
])
export type RedisValueType = z.infer<typeof RedisValueType>

export const RedisKeyMeta = z.object({
  key: z.string(),
  type: RedisValueType,
  ttlMs: wholeNumber.nullable(), // null without an expiry, and when it could not be read
  sizeBytes: wholeNumber.nullable(),
})
export type RedisKeyMeta = z.infer<typeof RedisKeyMeta>

/** The addresses of the nodes of a cluster that do not answer. */
const SilentNodes = z.array(z.string()).readonly()

export const RedisScanResult = z.object({
  cursor: z.string(), // "0" when every key has been seen, else sent back for the next page
  keys: z.array(RedisKeyMeta),
  scanned: wholeNumber,
  iterations: wholeNumber.optional(),
  db: wholeNumber.optional(),
  silentNodes: SilentNodes.optional(), // their keys are missing
})
export type RedisScanResult = z.infer<typeof RedisScanResult>

export const RedisKeyValue = z.object({
  key: z.string(),
  type: RedisValueType,
  ttlMs: wholeNumber.nullable(),
  encoding: z.string().optional(),
  value: z.unknown(), // shaped by type: see RedisValues
  typeName: z.string().optional(), // set when type is unknown
  memoryBytes: wholeNumber.nullable().optional(),
  idleSeconds: wholeNumber.nullable().optional(),
  freq: wholeNumber.nullable().optional(),
  nextCursor: z.string().nullable().optional(), // null or absent when there are no more elements
  byteCapped: z.boolean().optional(),
  db: wholeNumber.optional(),
})
export type RedisKeyValue = z.infer<typeof RedisKeyValue>

// The forms of RedisKeyValue.value. They are not validated: only our own driver writes them.
export interface RedisValues {
  string: RedisCell | RedisTooLargeValue
  list: { items: RedisCell[]; total: number; offset: number }
  set: { items: RedisCell[]; total: number }
  zset: { items: [member: RedisCell, score: string][]; total: number }
  hash: { items: [field: RedisCell, value: RedisCell][]; total: number }
  stream: RedisStreamPage | { error: string }
  json: string | null | RedisTooLargeValue | { error: string } // the document as it is stored
  none: null
  unknown: null
}

export interface RedisTooLargeValue {
  truncated: true
  sizeBytes: number
  error: string
  preview?: RedisCell
}

export interface RedisStreamPage {
  items: { id: string; fields: [name: string, value: RedisCell][] }[]
  total: number
  groups?: RedisStreamGroup[] // on the first page only
}

export interface RedisStreamGroup {
  name: string
  consumers: number
  pending: number
  lastDeliveredId: string
  lag: number | null
}

export const RedisGetKeyOpts = z.object({
  db: z.int().min(0).optional(),
  cursor: z.string().optional(),
  count: z.int().min(1).max(5000).optional(), // 500 when absent
  match: z.string().optional(),
  reverse: z.boolean().optional(), // streams newest first, sorted sets highest score first
})
export type RedisGetKeyOpts = z.infer<typeof RedisGetKeyOpts>

export const RedisPatternDeleteResult = z.object({
  matched: wholeNumber,
  deleted: wholeNumber,
  sample: z.array(z.string()),
  capped: z.boolean(),
  failed: wholeNumber,
  dryRun: z.boolean(),
  preview: wholeNumber.optional(), // of a dry run: names the keys that it found, for their deletion
  silentNodes: SilentNodes.optional(), // their keys are not among them
})
export type RedisPatternDeleteResult = z.infer<typeof RedisPatternDeleteResult>

export const RedisCommandResult = z.object({
  command: z.string(),
  args: z.array(z.string()),
  reply: z.unknown(),
  rows: z.custom<Row[] | PackedRows>().optional(), // the pieces of a long reply that was asked for as text
  durationMs: z.number(),
  node: z.string().optional(), // the node that the reply is about, when it is not about the whole cluster
})
export type RedisCommandResult = z.infer<typeof RedisCommandResult>

export const RedisOverview = z.object({
  redisVersion: z.string(),
  mode: z.string(), // standalone, sentinel or cluster
  role: z.string(),
  dbCount: wholeNumber,
  keyspace: z.array(z.object({ db: wholeNumber, keys: wholeNumber, expires: wholeNumber })),
  isKeyspaceUnknown: z.boolean().optional(), // for accounts that may not ask
  // Set when not all masters of a cluster can be seen, so that keys are missing.
  partOf: z.object({ nodes: wholeNumber, allNodes: wholeNumber }).optional(),
  silentNodes: SilentNodes.optional(),
  usedMemoryHuman: z.string().optional(),
  maxMemoryHuman: z.string().optional(),
  connectedClients: wholeNumber.optional(),
  uptimeSeconds: wholeNumber.optional(),
})
export type RedisOverview = z.infer<typeof RedisOverview>

export const RedisAnalyzeSample = z.object({
  key: z.string(),
  type: RedisValueType,
  bytes: wholeNumber.nullable(), // null when the server would not tell, never a made-up 0
  ttlMs: wholeNumber.nullable(),
})
export type RedisAnalyzeSample = z.infer<typeof RedisAnalyzeSample>

export const RedisAnalyzeResult = z.object({
  scanned: wholeNumber,
  totalBytes: wholeNumber,
  samples: z.array(RedisAnalyzeSample),
  byType: z.array(z.object({ type: RedisValueType, count: wholeNumber, bytes: wholeNumber })),
  byPrefix: z.array(z.object({ prefix: z.string(), count: wholeNumber, bytes: wholeNumber })),
  cancelled: z.boolean().optional(),
  unsized: wholeNumber.optional(),
  silentNodes: SilentNodes.optional(), // their keys are not among them
})
export type RedisAnalyzeResult = z.infer<typeof RedisAnalyzeResult>

export const RedisBulkDeleteFailure = z.object({ key: z.string(), error: z.string() })
export type RedisBulkDeleteFailure = z.infer<typeof RedisBulkDeleteFailure>

export const RedisBulkDeleteResult = z.object({
  deleted: z.array(z.string()),
  failed: z.array(RedisBulkDeleteFailure),
})
export type RedisBulkDeleteResult = z.infer<typeof RedisBulkDeleteResult>

export const RedisSlowlogEntry = z.object({
  id: wholeNumber,
  timestamp: wholeNumber, // seconds since the epoch, as the server counts
  durationUs: wholeNumber, // microseconds
  argv: z.array(z.string()),
  client: z.string().nullable(),
  clientName: z.string().nullable(),
})
export type RedisSlowlogEntry = z.infer<typeof RedisSlowlogEntry>

export const RedisPubsubMessage = z.object({
  channel: z.string(), // "(ketrel)" for the worker's own notices
  message: z.string(),
  pattern: z.boolean(),
  // The subscribed channel or pattern that the message came for: the server sends it once for each. Absent on notices.
  subscription: z.string().optional(),
  isCutOff: z.boolean().optional(), // with a notice that the connection was lost, or is back
  timestamp: z.number(),
})
export type RedisPubsubMessage = z.infer<typeof RedisPubsubMessage>
