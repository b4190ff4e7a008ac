// What the page sends for Redis, turned into the fields of a worker request; and what a read-only
// connection refuses of it.

import { classifyRedisCommand } from '../../shared/redis/classify-redis-command'
import type { RedisWriteOp } from '../../shared/redis/write-op'
import { obj, optCount, optText, requiredText } from './sent-fields'

const MOST_KEYS_SCANNED = 10_000
const MOST_KEYS_SAMPLED = 50_000
const MOST_ELEMENTS = 5_000
const MOST_KEYS_DELETED = 1_000_000
const LONGEST_SCAN_MS = 30_000

/**
 * The modes accepted for a change of expiry; parseRedisSetTtlArgs sends any other as undefined.
 */
const TTL_MODES = ['expire', 'pexpire', 'expireat', 'persist'] as const

export class RedisReadOnlyError extends Error {
  /**
   * Without this the name would be the inherited 'Error', and the class would not show in logs or
   * in a check by name.
   */
  override readonly name = 'RedisReadOnlyError'

  constructor(what: string) {
    super(`read-only connection: ${what} is not allowed`)
  }
}

export function assertRedisWritable(readOnly: boolean, what: string): void {
  if (readOnly) throw new RedisReadOnlyError(what)
}

/** What no connection may run is refused later, with its own reason. */
export function assertRedisCommandAllowed(parts: readonly string[], readOnly: boolean): void {
  if (!readOnly) return
  const { access, mode, verb } = classifyRedisCommand(parts)
  // Only a write that is not refused anyway stops here.
  if (access === 'write' && mode !== 'refuse') {
    throw new RedisReadOnlyError(`${verb} (a write command)`)
  }
}

/**
 * The cursor stays text, because Redis cursors can be larger than a JavaScript number holds
 * exactly. '0' is where a scan begins.
 */
export function parseRedisScanArgs(raw: unknown) {
  const { cursor, match, count, db, minResults, budgetMs, type } = obj(raw)
  return {
    cursor: optText(cursor) ?? '0',
    match: optText(match),
    count: optCount(count, MOST_KEYS_SCANNED) ?? 500,
    db: optDb(db),
    minResults: optCount(minResults, MOST_KEYS_SCANNED),
    budgetMs: optCount(budgetMs, LONGEST_SCAN_MS),
    type: optText(type),
  }
}

/**
 * A bare string is the key alone and gives no opts at all. In the longer form reverse is either
 * true or undefined, never false.
 */
export function parseRedisGetKeyArgs(raw: unknown) {
  if (typeof raw === 'string') return { key: raw }
  const { key, opts } = obj(raw)
  const { db, cursor, count, match, reverse } = obj(opts)
  return {
    key: keyOf(key),
    opts: {
      db: optDb(db),
      cursor: typeof cursor === 'string' ? cursor : undefined,
      count: optCount(count, MOST_ELEMENTS),
      match: optText(match),
      reverse: reverse === true || undefined,
    },
  }
}

export function parseRedisKeyArgs(raw: unknown) {
  if (typeof raw === 'string') return { key: raw }
  const { key, db } = obj(raw)
  return { key: keyOf(key), db: optDb(db) }
}

export function parseRedisSetTtlArgs(raw: unknown) {
  const { key: sentKey, seconds, db, mode } = obj(raw)
  const key = keyOf(sentKey)
  // NaN and Infinity are numbers by type, hence the second test. Zero and negative values pass.
  if (typeof seconds !== 'number' || !Number.isFinite(seconds)) {
    throw new Error('seconds must be a number')
  }
  const knownMode = TTL_MODES.find((known) => known === mode)
  // Rounded down, so 1.9 becomes 1 and -0.5 becomes -1.
  return { key, seconds: Math.floor(seconds), db: optDb(db), mode: knownMode }
}

export function parseRedisCommandArgs(raw: unknown) {
  // A bare array is the command itself and then names no database.
  const { parts, db, asText } = Array.isArray(raw) ? { parts: raw } : obj(raw)
  if (!Array.isArray(parts)) throw new Error('parts must be an array')
  if (parts.length === 0) throw new Error('empty command')
  // Parts that are no text are converted, so ['SET', 'a', 1] ends in '1'. Whoever checks the
  // command should use these parts and not the sent ones.
  return { parts: parts.map(String), db: optDb(db), asText: asText === true }
}

/**
 * Unlike a command, an empty list is accepted here; the handler answers it without the worker.
 */
export function parseRedisBulkDeleteArgs(raw: unknown) {
  const { keys, db } = Array.isArray(raw) ? { keys: raw } : obj(raw)
  if (!Array.isArray(keys)) throw new Error('keys must be an array')
  return { keys: keys.map(String), db: optDb(db) }
}

/** The request only counts the keys, unless the page explicitly asks to delete them. */
export function parseRedisPatternDeleteArgs(raw: unknown) {
  // Only the boolean false deletes: with dryRun missing, 0 or 'false' the keys are still just
  // counted.
  const { match: sentMatch, limit, dryRun, db, preview } = obj(raw)
  const match = optText(sentMatch)
  // A missing or empty pattern is an error and never stands for all keys.
  if (!match) throw new Error('pattern required')
  return {
    match,
    limit: optCount(limit, MOST_KEYS_DELETED) ?? 100_000,
    dryRun: dryRun !== false,
    db: optDb(db),
    ...(preview !== undefined && { preview: Number(preview) }), // a wrong one is refused, not forgotten
  }
}

/** The worker checks the operation itself. */
export function parseRedisWriteArgs(raw: unknown): { op: RedisWriteOp; db?: number | undefined } {
  const fields = obj(raw)
  // Two forms are accepted: the operation itself, known by its own kind, or an object that holds
  // it under op beside a database. The first form yields no db.
  if (typeof fields.kind === 'string') return { op: fields as unknown as RedisWriteOp }
  if (typeof fields.op !== 'object' || fields.op === null) throw new Error('op required')
  return { op: fields.op as RedisWriteOp, db: optDb(fields.db) }
}

/**
 * Falls back to 5000 keys when optCount yields nothing.
 */
export function clampAnalyzeSample(wanted: unknown): number {
  return optCount(wanted, MOST_KEYS_SAMPLED) ?? 5_000
}

/**
 * 0 is a valid database, so callers must compare the result with undefined and not test whether it
 * is truthy.
 */
export function optDb(value: unknown): number | undefined {
  return Number.isInteger(value) && (value as number) >= 0 ? (value as number) : undefined
}

function keyOf(value: unknown): string {
  return requiredText(value, 'key must be a string')
}
