// The comparisons that are open, each in a tab of its own.
//
// Sides load while options change and tabs close, so every run of a side and every comparison has a number,
// and an answer counts only while its number is still the newest.

import { counted } from '../../../shared/plural'
import { hasCode } from '../../../shared/errors/error-code'
import { errorText } from '../../../shared/errors/error-text'
import { create } from 'zustand'
import { ipc } from '../../base/ipc'
import { connectionLabel } from '../presentation/connection-label'
import { pathLabel } from '../presentation/path-label'
import { createEmptyTab } from '../session/workbench-tab'
import { patchTabById } from '../tabs/patch-tab'
import { useSession } from '../use-session'
import { compareResults } from './compare-results'
import { CompareError, type CompareOptions, type DiffKind } from './compare-records'
import {
  EMPTY_SIDE,
  newSession,
  type CompareSeed,
  type CompareSession,
  type CompareSide,
  type SideName,
} from './compare-session'
import { diffToTable } from './diff-to-table'
import { savedList, type SavedComparison, type SavedSide } from './saved-comparison'
import { connectionNameOf, primaryKeysFor, sideFromTab, sourceOf } from './side-from-tab'
import { runSide } from './side-runs'
import { suggestKeys } from './suggest-keys'

const COMPARE_AFTER_MS = 120
const READ_ONLY_HINT = 'Compare runs one read-only statement (SELECT, WITH, SHOW or EXPLAIN).'

export interface CompareStore {
  readonly sessions: ReadonlyMap<string, CompareSession> // by tab id

  open(a?: CompareSeed, b?: CompareSeed, options?: Partial<CompareOptions>): string
  setSide(tabId: string, side: SideName, seed: CompareSeed): void
  rerunSide(tabId: string, side: SideName): void
  clearSide(tabId: string, side: SideName): void
  swap(tabId: string): void
  setOptions(tabId: string, options: Partial<CompareOptions>): void
  setShow(tabId: string, kinds: readonly DiffKind[]): void
  rerunAll(tabId: string): void
  exportDiff(tabId: string, format: 'csv' | 'json'): Promise<void>
  save(tabId: string, name: string): void
  load(tabId: string, saved: SavedComparison): void
  remove(savedId: string): void
  close(tabId: string): void
}

/** Stops the query of a side. Each run has its own function, by which the newest run is known. */
type Stop = () => void

export const useCompare = create<CompareStore>()((set, get) => {
  const runs = new Map<string, Stop>() // by tab and side
  const comparisons = new Map<string, number>() // by tab: the newest
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  const sessionOf = (tabId: string) => get().sessions.get(tabId)

  function patch(tabId: string, change: Partial<CompareSession>): void {
    set(({ sessions }) => {
      const session = sessions.get(tabId)
      return session ? { sessions: new Map(sessions).set(tabId, { ...session, ...change }) } : {}
    })
  }

  function stopRun(tabId: string, side: SideName): void {
    const key = `${tabId} ${side}`
    const stop = runs.get(key)
    runs.delete(key)
    stop?.()
  }

  function runQuery(
    tabId: string,
    side: SideName,
    { sql, secretValues, tabTitle, ...seed }: CompareSeed & { kind: 'query' },
  ): void {
    stopRun(tabId, side)
    const session = useSession.getState()
    // The side keeps this connection when it is run again or loaded later, whichever is open then.
    const connectionId = seed.connectionId ?? session.activeConfig?.id ?? null
    const runId = crypto.randomUUID()
    const loading: CompareSide = {
      ...EMPTY_SIDE,
      status: 'loading',
      origin: 'query',
      connectionId,
      sql,
      secretValues,
      tabTitle,
      runId,
      connectionName: connectionNameOf(session, connectionId, seed.connectionName),
      startedAt: Date.now(),
      primaryKeys: primaryKeysFor(session, sql, connectionId),
    }
    patch(tabId, { [side]: loading })
    const { rows, abort } = runSide(connectionId, { sql, secretValues }, runId)
    runs.set(`${tabId} ${side}`, abort)
    const settle = (end: Partial<CompareSide>) => {
      if (runs.get(`${tabId} ${side}`) !== abort) return
      runs.delete(`${tabId} ${side}`)
      patch(tabId, { [side]: { ...loading, startedAt: undefined, ...end } })
      if (end.status === 'ready') afterSidesChanged(tabId)
    }
    rows.then(
      (result) =>
        settle(
          result.columns.length === 0
            ? { status: 'error', error: 'That statement returns no rows to compare.' }
            : {
                status: 'ready',
                source: sourceOf(result),
                rowCount: result.rows.length,
                truncated: result.truncated === true,
                capturedAt: Date.now(),
              },
        ),
      (error: unknown) => settle({ status: 'error', error: friendlyRunError(error) }),
    )
  }

  function afterSidesChanged(tabId: string, { keepsKeys = false } = {}): void {
    const session = sessionOf(tabId)
    if (!session) return
    const { a, b, options, keysChosen } = session
    if (!a.source || !b.source || a.status !== 'ready' || b.status !== 'ready') {
      nextComparison(tabId)
      patch(tabId, { result: null, resultFor: null, phase: 'idle', suggestions: [] })
      return
    }
    const primaryKeys = [...a.primaryKeys, ...b.primaryKeys]
    const suggestions = suggestKeys(a.source, b.source, primaryKeys, options.ignore)
    nameTab(session)
    const proposed = keysChosen || keepsKeys ? undefined : suggestions[0]?.keys
    patch(tabId, { suggestions, ...(proposed && { options: { ...options, keys: proposed } }) })
    compareSoon(tabId)
  }

  /** A comparison that still runs stops at its next slice, and its result is dropped. */
  function nextComparison(tabId: string): number {
    const newest = (comparisons.get(tabId) ?? 0) + 1
    comparisons.set(tabId, newest)
    return newest
  }

  function compareSoon(tabId: string): void {
    clearTimeout(timers.get(tabId))
    timers.set(
      tabId,
      setTimeout(() => {
        timers.delete(tabId)
        void compare(tabId)
      }, COMPARE_AFTER_MS),
    )
  }

  async function compare(tabId: string): Promise<void> {
    const { a, b, options } = sessionOf(tabId) ?? {}
    if (a?.status !== 'ready' || b?.status !== 'ready' || !options || !a.source || !b.source) return
    const newest = nextComparison(tabId)
    const isNewest = () => comparisons.get(tabId) === newest
    const resultFor = { a: a.source, b: b.source }
    patch(tabId, { phase: 'comparing', progress: 0, error: null })
    try {
      const result = await compareResults(resultFor.a, resultFor.b, options, {
        isCancelled: () => !isNewest(),
        onProgress: (done, total) => {
          if (isNewest()) patch(tabId, { progress: total === 0 ? 1 : done / total })
        },
      })
      if (isNewest()) patch(tabId, { phase: 'done', result, resultFor, progress: 1 })
    } catch (error) {
      if (!isNewest() || (error instanceof CompareError && error.code === 'cancelled')) return
      patch(tabId, { phase: 'error', error: errorText(error), result: null, resultFor: null })
    }
  }

  function writeSaved(savedComparisons: SavedComparison[]): void {
    void useSession.getState().changeSettings(() => ({ savedComparisons }))
  }

  return {
    sessions: new Map(),

    open(a, b, options) {
      const { settings, tabs } = useSession.getState()
      const tab = {
        ...createEmptyTab(settings.defaultPageSize, 'Compare'),
        kind: 'result-compare',
      } as const
      set(({ sessions }) => ({
        sessions: new Map(sessions).set(tab.id, newSession(tab.id, options)),
      }))
      useSession.setState({ tabs: [...tabs, tab], activeTabId: tab.id, canvasMode: 'database' })
      if (a) get().setSide(tab.id, 'a', a)
      if (b) get().setSide(tab.id, 'b', b)
      return tab.id
    },

    setSide(tabId, side, seed) {
      if (!sessionOf(tabId)) return
      if (seed.kind === 'query') {
        runQuery(tabId, side, seed)
        return
      }
      stopRun(tabId, side)
      const session = useSession.getState()
      const tab = session.tabs.find(({ id }) => id === seed.tabId)
      const captured = tab ? sideFromTab(session, tab) : 'That tab is closed.'
      if (typeof captured === 'string') {
        patch(tabId, { [side]: { ...EMPTY_SIDE, status: 'error', error: captured } })
        return
      }
      patch(tabId, { [side]: captured })
      afterSidesChanged(tabId)
    },

    rerunSide(tabId, side) {
      const of = sessionOf(tabId)?.[side]
      if (of?.sql.trim()) runQuery(tabId, side, { ...of, kind: 'query' })
    },

    clearSide(tabId, side) {
      stopRun(tabId, side)
      nextComparison(tabId)
      patch(tabId, {
        [side]: EMPTY_SIDE,
        result: null,
        resultFor: null,
        phase: 'idle',
        error: null,
      })
    },

    swap(tabId) {
      const session = sessionOf(tabId)
      if (!session) return
      const { a, b } = session
      for (const side of ['a', 'b'] as const) stopRun(tabId, side)
      patch(tabId, { a: b, b: a })
      for (const side of ['a', 'b'] as const) {
        if (sessionOf(tabId)?.[side].status === 'loading') get().rerunSide(tabId, side)
      }
      afterSidesChanged(tabId, { keepsKeys: true })
    },

    setOptions(tabId, options) {
      const session = sessionOf(tabId)
      if (!session) return
      const keysChosen = session.keysChosen || 'keys' in options
      patch(tabId, { options: { ...session.options, ...options }, keysChosen })
      compareSoon(tabId)
    },

    setShow: (tabId, show) => patch(tabId, { show }),

    rerunAll(tabId) {
      for (const side of ['a', 'b'] as const) get().rerunSide(tabId, side)
    },

    async exportDiff(tabId, format) {
      const { result, resultFor, show } = sessionOf(tabId) ?? {}
      if (!result || !resultFor || !show) return
      const { columns, rows } = diffToTable(result, resultFor, new Set(show))
      patch(tabId, { exportNote: null })
      try {
        const saved = await ipc.export.save({
          format,
          defaultPath: 'comparison',
          rows,
          columns: columns.map((name) => ({ name, dataTypeID: 25, dataTypeName: 'text' })),
        })
        if (!saved.ok) return
        const file = pathLabel(useSession.getState().settings.presentationMode, saved.filePath)
        patch(tabId, { exportNote: `Exported ${counted(saved.rowCount, 'row')} to ${file}` })
      } catch (error) {
        patch(tabId, { exportNote: `Export failed: ${friendlyRunError(error)}` })
      }
    },

    save(tabId, name) {
      const session = sessionOf(tabId)
      if (!session?.a.sql.trim() || !session.b.sql.trim()) return
      const id = session.savedId ?? crypto.randomUUID()
      const saved: SavedComparison = {
        id,
        name: name.trim() || 'Comparison',
        options: session.options,
        savedAt: Date.now(),
        a: savedSide(session.a),
        b: savedSide(session.b),
      }
      writeSaved([saved, ...savedList(useSession.getState()).filter((other) => other.id !== id)])
      patch(tabId, { savedId: id })
    },

    load(tabId, { id, a, b, options }) {
      if (!sessionOf(tabId)) return
      nextComparison(tabId)
      const cleared = { result: null, resultFor: null, phase: 'idle', error: null } as const
      patch(tabId, { options, keysChosen: options.keys.length > 0, savedId: id, ...cleared })
      runQuery(tabId, 'a', { kind: 'query', ...a })
      runQuery(tabId, 'b', { kind: 'query', ...b })
    },

    remove: (savedId) =>
      writeSaved(savedList(useSession.getState()).filter(({ id }) => id !== savedId)),

    close(tabId) {
      for (const side of ['a', 'b'] as const) stopRun(tabId, side)
      clearTimeout(timers.get(tabId))
      timers.delete(tabId)
      comparisons.delete(tabId)
      set(({ sessions }) => {
        const left = new Map(sessions)
        left.delete(tabId)
        return { sessions: left }
      })
    },
  }
})

useSession.subscribe(({ tabs, settings }, before) => {
  const { sessions, close } = useCompare.getState()
  if (tabs !== before.tabs) {
    for (const tabId of sessions.keys()) if (!tabs.some(({ id }) => id === tabId)) close(tabId)
  }
  const { presentationMode: wasPresenting } = before.settings
  if (settings.presentationMode === wasPresenting) return
  for (const session of sessions.values()) {
    const title = tabs.find(({ id }) => id === session.tabId)?.title
    if (title === titleOf(session, wasPresenting)) nameTab(session) // else the user has named it
  }
})

function nameTab(session: CompareSession): void {
  const { presentationMode } = useSession.getState().settings
  patchTabById(useSession.setState, session.tabId, { title: titleOf(session, presentationMode) })
}

/** The title of the tab, made of the names of its connections as far as an audience may know them. */
function titleOf({ a, b }: CompareSession, presenting: boolean): string {
  const [one, other] = [a, b].map(({ connectionName: name }) =>
    connectionLabel(presenting, { name }),
  )
  return a.connectionName === b.connectionName ? `Compare · ${one}` : `${one} vs ${other}`
}

function savedSide({ connectionId, connectionName, sql }: CompareSide): SavedSide {
  return { connectionId, connectionName, sql }
}

export function friendlyRunError(error: unknown): string {
  const message = errorText(error)
  const refusal = message.replace(/^rejected:\s*/i, '')
  // The refusal by the application says itself what the hint would say.
  if (refusal === message || hasCode(error, 'COMPARE_ONLY_READS')) return refusal
  return `${refusal}. ${READ_ONLY_HINT}`
}
