// Which slices make up the session store? Each declares its fields and actions in its own file.

import type { StoreApi } from 'zustand'
import type { AiSlice } from './ai'
import type { ConnectionSlice } from './connection'
import type { HistorySlice } from './history'
import type { OpenSearchSlice } from './opensearch'
import type { QuerySlice } from './query'
import type { RedisSlice } from './redis'
import type { RolesSlice } from './roles'
import type { ProdGateSlice } from './prod-gate'
import type { SafeRunSlice } from './safe-run'
import type { SavedConnectionsSlice } from './saved-connections'
import type { SavedQueriesSlice } from './saved-queries'
import type { SchemaSlice } from './schema'
import type { SettingsSlice } from './settings'
import type { TableSlice } from './table'
import type { TabsSlice } from './tabs'
import type { UiSlice } from './ui'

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
