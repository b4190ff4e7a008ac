// The session store. Screens read it here and change it only through its actions.

import { create } from 'zustand'
import { createAiSlice } from './slices/ai-slice'
import { createConnectionSlice } from './slices/connection-slice'
import { createHistorySlice } from './slices/history-slice'
import { createOpenSearchSlice } from './slices/opensearch-slice'
import { createProdGateSlice } from './slices/prod-gate-slice'
import { createQuerySlice } from './slices/query-slice'
import { createRedisSlice } from './slices/redis-slice'
import { createRolesSlice } from './slices/roles-slice'
import { createSafeRunSlice } from './slices/safe-run-slice'
import { createSavedConnectionsSlice } from './slices/saved-connections-slice'
import { createSavedQueriesSlice } from './slices/saved-queries-slice'
import { createSchemaSlice } from './slices/schema-slice'
import type { Session } from './session/session'
import { createSettingsSlice } from './slices/settings-slice'
import { installTabPersistence } from './tabs/tab-persistence'
import { createTableSlice } from './slices/table-slice'
import { createTabsSlice } from './slices/tabs-slice'
import { createUiSlice } from './slices/ui-slice'
import { withListenersApart } from '../base/with-listeners-apart'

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
