// Which slices make up the session store? Each declares its fields and actions in its own file.

import type { StoreApi } from 'zustand'
import type { AiSlice } from './ai/ai-slice'
import type { ConnectionSlice } from './connection-slice'
import type { HistorySlice } from './history-slice'
import type { OpenSearchSlice } from './opensearch/opensearch-slice'
import type { QuerySlice } from './query/query-slice'
import type { RedisSlice } from './redis/redis-slice'
import type { RolesSlice } from './roles-slice'
import type { ProdGateSlice } from './safe-mode/prod-gate-slice'
import type { SafeRunSlice } from './safe-run/safe-run-slice'
import type { SavedConnectionsSlice } from './saved-connections-slice'
import type { SavedQueriesSlice } from './saved-queries-slice'
import type { SchemaSlice } from './schema-slice'
import type { SettingsSlice } from './settings-slice'
import type { TableSlice } from './tables/table-slice'
import type { TabsSlice } from './tabs/tabs-slice'
import type { UiSlice } from './ui-slice'

export type Session = ConnectionSlice &
  SavedConnectionsSlice &
  SchemaSlice &
  QuerySlice &
  TableSlice &
  TabsSlice &
  RolesSlice &
  SavedQueriesSlice &
  SettingsSlice &
  HistorySlice &
  AiSlice &
  ProdGateSlice &
  SafeRunSlice &
  RedisSlice &
  OpenSearchSlice &
  UiSlice

/** Merges the given fields into the record. Listeners run at once, with the new and the previous record. */
export type SessionSet = StoreApi<Session>['setState']
export type SessionGet = StoreApi<Session>['getState']
export type SessionStore = StoreApi<Session>

/** Makes a slice; `store` is for slices that listen to changes. */
export type SliceOf<Slice> = (set: SessionSet, get: SessionGet, store: SessionStore) => Slice
