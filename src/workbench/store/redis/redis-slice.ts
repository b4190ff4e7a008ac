// The connected Redis server: what it says of itself, the keys that were listed so far, and the tabs that
// open on them. What a screen creates, renames or deletes is told here, so that the list and the tabs follow
// without another scan.

import { errorText } from '../../../shared/errors/error-text'
import type {
  RedisBulkDeleteResult,
  RedisKeyMeta,
  RedisOverview,
  RedisScanResult,
} from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import { ipc } from '../../base/ipc'
import { toggled } from '../../base/toggled'
import type { SliceOf } from '../session'
import { showScreenTab, type ScreenTab } from '../tabs/show-screen-tab'
import type { TabKind, WorkbenchTab } from '../tabs/workbench-tab'
import { mergeScanPages } from './merge-scan-pages'

const REDIS_SCAN_COUNT = 500
const REDIS_SCAN_MIN_RESULTS = 200
const MOST_RESULTS = 10_000
const SCAN_BUDGET_MS = 1_500
const OVERVIEW_FAILED = 'Server info: '

export const REDIS_TAB_KINDS = [
  'redis-key',
  'redis-cli',
  'redis-pubsub',
  'redis-analyze',
  'redis-slowlog',
  'redis-server',
] as const satisfies readonly TabKind[]
export type RedisTabKind = (typeof REDIS_TAB_KINDS)[number]

export type RedisTtlMode = 'expire' | 'pexpire' | 'expireat' | 'persist'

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

/** What no server leaves to the next one. */
export const noRedisServer = {
  redisOverview: null,
  redisOverviewAt: null,
  redisKeys: null,
  redisMatch: null,
  redisTypeFilter: null,
  redisDb: 0,
  redisLoading: false,
  redisScanning: false,
  redisError: null,
  activeRedisKey: null,
  redisBulkMode: false,
  selectedRedisKeys: new Set<string>(),
} as const satisfies Partial<RedisSlice>

/** The database that a connection names in its settings. */
export function parseRedisDb(database: string): number {
  return Math.max(0, Number.parseInt(database, 10) || 0)
}

function missingKeys(silentNodes: number): string {
  return silentNodes === 1
    ? 'One node of the cluster does not answer. Its keys are not listed.'
    : `${silentNodes} nodes of the cluster do not answer. Their keys are not listed.`
}

export const createRedisSlice: SliceOf<RedisSlice> = (set, get) => {
  let newestScan = 0
  let overviewsAsked = 0
  let newestOverview = 0 // of those that have arrived
  const open = (tab: ScreenTab, isSame: (tab: WorkbenchTab) => boolean) =>
    showScreenTab(set, get, tab, isSame)
  const openSingleton = (kind: RedisTabKind, title: string) =>
    open({ kind, title }, (tab) => tab.kind === kind)

  /** Whether answers still belong to the connection that was open at this moment. */
  function sameSession(): () => boolean {
    const { activeConfig } = get()
    return () => get().activeConfig === activeConfig
  }

  function listAnew(change: Partial<RedisSlice>): void {
    set({ ...change, redisKeys: null, selectedRedisKeys: new Set() })
    void get().scanRedisKeys()
  }

  function isKeyTab({ kind, redisKey, redisDb = 0 }: WorkbenchTab, key: string, db: number) {
    return kind === 'redis-key' && redisKey === key && redisDb === db
  }

  return {
    ...noRedisServer,

    async refreshRedisOverview() {
      const asked = ++overviewsAsked
      const isCurrent = sameSession()
      set({ redisLoading: true })
      try {
        const redisOverview = await ipc.redis.overview()
        // On a slow server a newer question may be open all the time: every answer counts, in its order.
        if (isCurrent() && asked > newestOverview) {
          newestOverview = asked
          const isMended = get().redisError?.startsWith(OVERVIEW_FAILED)
          set({
            ...{ redisOverview, redisOverviewAt: Date.now() },
            ...(isMended && { redisError: null }),
          })
          // The connection may name another database, which no cluster has.
          if (redisOverview.mode === 'cluster' && get().redisDb !== 0) get().setRedisDb(0)
        }
      } catch (error) {
        if (isCurrent()) set({ redisError: OVERVIEW_FAILED + errorText(error) })
      }
      if (isCurrent() && asked === overviewsAsked) set({ redisLoading: get().redisScanning })
    },

    async scanRedisKeys(cursor = '0') {
      const scan = ++newestScan
      const isSameSession = sameSession()
      const { redisDb: db, redisMatch: match, redisTypeFilter: type, redisKeys } = get()
      const isCurrent = () => scan === newestScan && isSameSession()
      const listed = cursor === '0' ? null : redisKeys
      set({ redisLoading: true, redisScanning: true, redisError: null })
      try {
        const page = await ipc.redis.scan({
          cursor,
          count: REDIS_SCAN_COUNT,
          // Pages grow with the list: else a hundred thousand keys would take hundreds of them.
          minResults: Math.min(
            Math.max(REDIS_SCAN_MIN_RESULTS, listed?.keys.length ?? 0),
            MOST_RESULTS,
          ),
          budgetMs: SCAN_BUDGET_MS,
          db,
          ...(match && { match }),
          ...(type && { type }),
        })
        // What was added or deleted while the page was on its way is in the present list.
        if (isCurrent()) {
          set({
            redisKeys: mergeScanPages(listed && get().redisKeys, page),
            ...(page.silentNodes && { redisError: missingKeys(page.silentNodes) }),
          })
        }
      } catch (error) {
        if (isCurrent()) set({ redisError: errorText(error) })
      }
      if (isCurrent()) set({ redisLoading: false, redisScanning: false })
    },

    setRedisMatch: (redisMatch) => listAnew({ redisMatch }),
    setRedisTypeFilter: (redisTypeFilter) => listAnew({ redisTypeFilter }),
    setRedisDb(redisDb) {
      if (!Number.isInteger(redisDb) || redisDb < 0) return
      listAnew({ redisDb, redisBulkMode: false, activeRedisKey: null })
    },

    openRedisKey(key, db = get().redisDb) {
      const title = displayRedisKey(key) || '(empty)'
      open({ kind: 'redis-key', title, redisKey: key, redisDb: db }, (tab) =>
        isKeyTab(tab, key, db),
      )
      set({ activeRedisKey: key })
    },
    openRedisCli: () => openSingleton('redis-cli', 'redis-cli'),
    openRedisAnalyze: () => openSingleton('redis-analyze', 'memory analyzer'),
    openRedisSlowlog: () => openSingleton('redis-slowlog', 'slowlog'),
    openRedisServer: () => openSingleton('redis-server', 'server'),
    openRedisPubsub(channel, isPattern) {
      const title = `${isPattern ? 'psub' : 'sub'} · ${channel}`
      const subscription = { redisChannel: channel, redisPattern: isPattern }
      open(
        { kind: 'redis-pubsub', title, ...subscription },
        ({ kind, redisChannel, redisPattern }) =>
          kind === 'redis-pubsub' && redisChannel === channel && redisPattern === isPattern,
      )
    },

    toggleRedisBulkMode: () =>
      set(({ redisBulkMode, selectedRedisKeys }) => ({
        redisBulkMode: !redisBulkMode,
        selectedRedisKeys: redisBulkMode ? new Set() : selectedRedisKeys,
      })),
    toggleRedisKeyChecked: (key) =>
      set(({ selectedRedisKeys }) => ({ selectedRedisKeys: toggled(selectedRedisKeys, key) })),

    async bulkDeleteSelectedRedisKeys() {
      const { selectedRedisKeys, redisDb: db } = get()
      if (selectedRedisKeys.size === 0) return { deleted: [], failed: [] }
      const isCurrent = sameSession()
      const outcome = await ipc.redis.bulkDelete([...selectedRedisKeys], { db })
      if (isCurrent()) {
        get().redisKeysRemoved(outcome.deleted, db)
        set({
          selectedRedisKeys: new Set(outcome.failed.map(({ key }) => key)),
          redisBulkMode: outcome.failed.length > 0,
        })
        void get().refreshRedisOverview()
      }
      return outcome
    },

    async deleteRedisKey(key, db = get().redisDb) {
      const isCurrent = sameSession()
      await ipc.redis.deleteKey(key, { db })
      if (!isCurrent()) return
      get().redisKeysRemoved([key], db)
      void get().refreshRedisOverview()
    },

    setRedisTtl: (key, value, { db = get().redisDb, mode } = {}) =>
      ipc.redis.setTtl(key, value, { db, ...(mode && { mode }) }),

    redisKeysRemoved(keys, db) {
      const gone = new Set(keys)
      const { redisDb, redisKeys, activeRedisKey, tabs, activeTabId, closeTabsNow } = get()
      set({
        ...(redisKeys &&
          redisDb === db && {
            redisKeys: { ...redisKeys, keys: redisKeys.keys.filter(({ key }) => !gone.has(key)) },
          }),
        ...(activeRedisKey !== null && gone.has(activeRedisKey) && { activeRedisKey: null }),
      })
      const closed = tabs.flatMap(({ id, kind, redisKey, redisDb: tabDb = redisDb }) =>
        kind === 'redis-key' && redisKey !== undefined && gone.has(redisKey) && tabDb === db
          ? [id]
          : [],
      )
      closeTabsNow(closed)
      const last = get().tabs.at(-1)
      if (last && closed.includes(activeTabId)) set({ activeTabId: last.id })
    },

    redisKeyAdded(meta, db) {
      const { redisDb, redisKeys } = get()
      const isListed = redisKeys?.keys.some(({ key }) => key === meta.key)
      if (!redisKeys || redisDb !== db || isListed) return
      set({ redisKeys: { ...redisKeys, keys: [meta, ...redisKeys.keys] } })
      void get().refreshRedisOverview()
    },

    redisKeyRenamed(from, to, db) {
      set(({ redisDb, redisKeys, tabs, activeRedisKey }) => ({
        ...(redisKeys &&
          redisDb === db && {
            redisKeys: {
              ...redisKeys,
              keys: redisKeys.keys
                .filter(({ key }) => key !== to)
                .map((meta) => (meta.key === from ? { ...meta, key: to } : meta)),
            },
          }),
        tabs: tabs.map((tab) =>
          isKeyTab(tab, from, db)
            ? { ...tab, redisKey: to, title: displayRedisKey(to) || '(empty)' }
            : tab,
        ),
        ...(activeRedisKey === from && { activeRedisKey: to }),
      }))
    },
  }
}
