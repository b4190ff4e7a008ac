// The content area of a Redis connection: the tabs, and what the chosen one shows.

import { TabStrip } from '../editor/tab-strip/tab-strip'
import { REDIS_TAB_KINDS } from '../store/slices/redis-slice'
import '../store/redis/use-redis-tabs' // keeps what the tabs hold in step with the connection
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { RedisHomeView } from './home/redis-home-view'
import { redisViews } from './redis-views'

/** The overview of the server has no tabs above it. */
export function RedisCanvas() {
  const isRedisTab = useActiveTabSelect((tab) => REDIS_TAB_KINDS.some((kind) => kind === tab?.kind))
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {isRedisTab && <TabStrip />}
      <RedisBody />
    </div>
  )
}

/** Each tab has a view of its own, and so has a key after it was renamed. */
function RedisBody() {
  const sidebarDb = useSession((session) => session.redisDb)
  const { id, kind, redisKey, redisDb, redisChannel, redisPattern } = useActiveTabSelect((tab) => ({
    id: tab?.id,
    kind: tab?.kind,
    redisKey: tab?.redisKey,
    redisDb: tab?.redisDb,
    redisChannel: tab?.redisChannel,
    redisPattern: tab?.redisPattern,
  }))
  const View = kind && redisViews[kind]
  if (!id || !View) return <RedisHomeView />
  const db = redisDb ?? sidebarDb
  const tab = { id, redisDb: db, redisKey, redisChannel, redisPattern }
  return <View key={JSON.stringify([id, redisDb, redisKey])} tab={tab} />
}
