// The list of saved connections. What belongs to one, such as its tabs and its notebook, goes with it.

import type { SavedConnection } from '../../../shared/bridge/bridge-methods'
import { ipc } from '../../base/ipc'
import { saveDraft } from '../notebook/notebook-draft'
import { forgetSavedQueries } from './saved-queries-slice'
import type { SliceOf } from '../session/session'
import { forgetPersistedTabs } from '../tabs/tab-persistence'
import type { SavedConnectionsSlice } from '../session/saved-connections'

export const createSavedConnectionsSlice: SliceOf<SavedConnectionsSlice> = (set, get) => ({
  savedConnections: [],

  async loadSavedConnections() {
    try {
      // Passwords are blanked before the list enters the store. When the read fails, the earlier
      // list stays.
      set({ savedConnections: (await ipc.vault.list()).map(withoutPassword) })
    } catch (error) {
      console.error('[ketrel] vault.list failed', error)
    }
  },

  async saveConnectionOnly(config) {
    await ipc.vault.save(config)
    await get().loadSavedConnections()
  },

  async duplicateSaved(id) {
    const copy = await ipc.vault.duplicate(id)
    await get().loadSavedConnections()
    await get().loadSettings() // the copy has settings of its own
    return withoutPassword(copy)
  },

  // A failed delete still closes the confirmation and reloads the list, but then rejects. So tabs,
  // draft and queries are dropped only once the vault has deleted the connection.
  async deleteSaved(id) {
    try {
      await ipc.vault.delete(id)
    } finally {
      set({ deleteConfirmConnectionId: null })
      await get().loadSavedConnections()
    }
    // Taken before `disconnect` runs, so the error check below judges the state as it was before
    // that call.
    const { connectionState, tried, isLostScreenKept, activeConfig } = get()
    if (isLostScreenKept && activeConfig?.id === id) await get().disconnect()
    if (connectionState === 'error' && tried?.id === id) {
      set({
        connectionState: 'idle',
        connectionError: null,
        connectionDiagnosis: null,
        tried: null,
      })
    }
    forgetPersistedTabs(id)
    saveDraft(id, [])
    // Not awaited, so the deletion does not wait for the settings to be written.
    void forgetSavedQueries(get, id)
    // The map is copied because the one in the store must not be changed in place. `delete`
    // returns false when nothing was set aside for this id, and then no update is sent.
    const tabsSetAside = new Map(get().tabsSetAside)
    if (tabsSetAside.delete(id)) set({ tabsSetAside })
  },

  async editConnection(id) {
    try {
      const config = await ipc.vault.getConfig(id)
      if (config) get().openDialog(config)
      else console.error('[ketrel] editConnection: no saved connection with id', id)
    } catch (error) {
      console.error('[ketrel] editConnection failed', error)
    }
  },
})

export function withoutPassword<Saved extends SavedConnection>({ redis, ...config }: Saved) {
  // The fallback to `{}` lets connections without `redis` be destructured. The result gets a
  // `redis` key only if there was one, while `password` is always present, as an empty string.
  const { sentinelPassword: _, ...shown } = redis ?? {}
  return { ...config, ...(redis && { redis: shown }), password: '' }
}
