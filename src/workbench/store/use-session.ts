// The session store. Screens read it here and change it only through its actions.

import { create } from 'zustand'
import { createAiSlice } from './ai/ai-slice'
import { createConnectionSlice } from './connection-slice'
import { createHistorySlice } from './history-slice'
import { createOpenSearchSlice } from './opensearch/opensearch-slice'
import { createProdGateSlice } from './safe-mode/prod-gate-slice'
import { createQuerySlice } from './query/query-slice'
import { createRedisSlice } from './redis/redis-slice'
import { createRolesSlice } from './roles-slice'
import { createSafeRunSlice } from './safe-run/safe-run-slice'
import { createSavedConnectionsSlice } from './saved-connections-slice'
import { createSavedQueriesSlice } from './saved-queries-slice'
import { createSchemaSlice } from './schema-slice'
import type { Session } from './session'
import { createSettingsSlice } from './settings-slice'
import { installTabPersistence } from './tabs/tab-persistence'
import { createTableSlice } from './tables/table-slice'
import { createTabsSlice } from './tabs/tabs-slice'
import { createUiSlice } from './ui-slice'
import { withListenersApart } from './with-listeners-apart'

// Listeners are told of a change in the order in which these slices register them.
export const useSession = create<Session>()(
  withListenersApart((set, get, store) => ({
    ...createConnectionSlice(set, get, store),
    ...createSavedConnectionsSlice(set, get, store),
    ...createSchemaSlice(set, get, store),
    ...createQuerySlice(set, get, store),
    ...createTableSlice(set, get, store),
    ...createTabsSlice(set, get, store),
    ...createRolesSlice(set, get, store),
    ...createSavedQueriesSlice(set, get, store),
    ...createSettingsSlice(set, get, store),
    ...createHistorySlice(set, get, store),
    ...createAiSlice(set, get, store),
    ...createProdGateSlice(set, get, store),
    ...createSafeRunSlice(set, get, store),
    ...createRedisSlice(set, get, store),
    ...createOpenSearchSlice(set, get, store),
    ...createUiSlice(set, get, store),
  })),
)

installTabPersistence(useSession)
