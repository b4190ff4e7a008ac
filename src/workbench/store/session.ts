// Which slices make up the session store? Each declares its fields and actions in its own file.

import type { StoreApi } from 'zustand'
import type { AiSlice } from './session/ai'
import type { ConnectionSlice } from './session/connection'
import type { HistorySlice } from './session/history'
import type { OpenSearchSlice } from './session/opensearch'
import type { QuerySlice } from './session/query'
import type { RedisSlice } from './session/redis'
import type { RolesSlice } from './session/roles'
import type { ProdGateSlice } from './session/prod-gate'
import type { SafeRunSlice } from './session/safe-run'
import type { SavedConnectionsSlice } from './session/saved-connections'
import type { SavedQueriesSlice } from './session/saved-queries'
import type { SchemaSlice } from './session/schema'
import type { SettingsSlice } from './session/settings'
import type { TableSlice } from './session/table'
import type { TabsSlice } from './session/tabs'
import type { UiSlice } from './session/ui'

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
