// What the session knows of the connected Redis server.

import type {
  RedisBulkDeleteResult,
  RedisKeyMeta,
  RedisOverview,
  RedisScanResult,
} from '../../../shared/redis/records'

/** Every key is in its wire form. */
export interface RedisSlice {
  redisOverview: RedisOverview | null
  redisOverviewAt: number | null // when it was read
  redisKeys: RedisScanResult | null // all pages so far
  redisMatch: string | null
  redisTypeFilter: string | null // as SCAN names the type
  redisDb: number // the one that the sidebar lists
  redisLoading: boolean // the overview or a page of keys
  redisScanning: boolean // a page of keys
  redisError: string | null
  activeRedisKey: string | null // the key opened last
  redisBulkMode: boolean
  selectedRedisKeys: ReadonlySet<string>

  refreshRedisOverview(): Promise<void>
  /** Lists the first page, or the one that follows at this cursor. */
  scanRedisKeys(cursor?: string): Promise<void>
  setRedisMatch(pattern: string | null): void
  setRedisTypeFilter(type: string | null): void
  setRedisDb(db: number): void
  openRedisKey(key: string, db?: number): void
  openRedisCli(): void
  openRedisAnalyze(): void
  openRedisSlowlog(): void
  openRedisServer(): void
  openRedisPubsub(channel: string, isPattern: boolean): void
  toggleRedisBulkMode(): void
  toggleRedisKeyChecked(key: string): void
  /** Keys that could not be deleted stay selected. Rejects when none was tried. */
  bulkDeleteSelectedRedisKeys(): Promise<RedisBulkDeleteResult>
  deleteRedisKey(key: string, db?: number): Promise<void>
  setRedisTtl(
    key: string,
    value: number, // seconds, unless the mode says otherwise
    options?: { db?: number; mode?: RedisTtlMode },
  ): Promise<void>
  redisKeysRemoved(keys: readonly string[], db: number): void
  redisKeyAdded(meta: RedisKeyMeta, db: number): void
  redisKeyRenamed(from: string, to: string, db: number): void
}

export type RedisTtlMode = 'expire' | 'pexpire' | 'expireat' | 'persist'
