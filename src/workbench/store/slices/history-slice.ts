// The statements that were run, as the application recorded them.

import { ipc } from '../../base/ipc'
import { addSqlQuery } from './saved-queries-slice'
import type { SliceOf } from '../session/session'
import type { HistorySlice } from '../session/history'

const DEFAULT_LIMIT = 500

export const createHistorySlice: SliceOf<HistorySlice> = (set, get, store) => {
  let newestLoad = 0

  // Empties the list of the open connection, so that it does not pass for that of the next one.
  store.subscribe(({ activeConfig, canvasMode, historyFilter }, previous) => {
    if (activeConfig?.id === previous.activeConfig?.id) return
    if (historyFilter.connectionId !== undefined) return
    newestLoad++
    set({ history: [] })
    if (canvasMode === 'history') void get().loadHistory()
  })

  return {
    history: [],
    historyFilter: { status: 'all', duration: 'all' },

    async loadHistory(options = {}) {
      const filter = { ...get().historyFilter, ...options }
      if (Object.keys(options).length > 0) set({ historyFilter: filter })
      const { status, duration, search, limit = DEFAULT_LIMIT } = filter
      const connectionId = filter.connectionId ?? get().activeConfig?.id
      const load = ++newestLoad
      try {
        const history = await ipc.history.list({
          limit,
          ...(connectionId && { connectionId }),
          ...(search?.trim() && { search }),
          ...(status !== 'all' && { status }),
          ...(duration !== 'all' && { duration }),
        })
        if (load === newestLoad) set({ history })
      } catch (error) {
        console.error('[ketrel] history.list failed', error)
      }
    },

    setHistoryFilter: (patch) =>
      set(({ historyFilter }) => ({ historyFilter: { ...historyFilter, ...patch } })),

    async clearHistory() {
      await ipc.history.clear()
      newestLoad++ // a list that is on its way still holds what was deleted
      set({ history: [] })
    },

    async deleteHistoryEntry(id) {
      await ipc.history.delete(id)
      set(({ history }) => ({ history: history.filter((entry) => entry.id !== id) }))
    },

    reuseHistoryQuery: (sql) => void get().openSqlInNewTab(sql),
    saveHistoryAsSnippet: (sql, name, connectionId) => addSqlQuery(get, name, sql, connectionId),
  }
}
