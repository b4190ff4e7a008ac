// The screen of each kind of Redis tab.

import type { ComponentType } from 'react'
import type { RedisTabKind } from '../store/slices/redis-slice'
import type { TabKind, WorkbenchTab } from '../store/session/workbench-tab'
import { lazyNamed } from '../ui/lazy-named'

/** The fields of a tab that its screen needs. */
export type RedisTab = Pick<
  WorkbenchTab,
  'id' | 'redisKey' | 'redisDb' | 'redisChannel' | 'redisPattern'
>

type RedisView = ComponentType<{ tab: RedisTab }>

export const redisViews: Partial<Record<TabKind, RedisView>> = {
  'redis-key': lazyNamed(() => import('./key/redis-key-view'), 'RedisKeyView'),
  'redis-cli': lazyNamed(() => import('./cli/redis-cli-view'), 'RedisCliView'),
  'redis-pubsub': lazyNamed(() => import('./tail/redis-pubsub-view'), 'RedisPubsubView'),
  'redis-analyze': lazyNamed(() => import('./analyzer/redis-analyze-view'), 'RedisAnalyzeView'),
  'redis-slowlog': lazyNamed(() => import('./server/redis-slowlog-view'), 'RedisSlowlogView'),
  'redis-server': lazyNamed(() => import('./server/redis-server-view'), 'RedisServerView'),
} satisfies Record<RedisTabKind, RedisView>
