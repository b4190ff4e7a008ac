/*
 * Lists the history that the session store holds, under a search box and three filters. A change
 * to any of them goes through `show` to `loadHistory` as a partial filter, and the rows follow
 * from the `history` in the store. Search text stays local while it is typed and reaches the store
 * once it settles. The rows share one object of actions, and the name being typed for an entry is
 * kept here and passed down to the row it belongs to.
 */
import { errorText } from '../../../shared/errors/error-text'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import type { HistoryFilter } from '../../store/session/history'
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import type { Session } from '../../store/session/session'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { wholeStatement } from './whole-statement'
import { EmptyState } from '../../ui/empty-state'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Strip } from '../../ui/strip'
import { Facet } from './facet'
import { HistoryRow, type HistoryRowActions } from './history-row'
import { defaultSnippetName } from './statement-text'
import { useSettledText } from './use-settled-text'

/**
 * Stands for no restriction in the connection facet. The filter in the store holds an empty string
 * for it, so the two are translated where the facet reports a choice.
 */
const ALL = 'all'
const FIRST_ROWS = 30

interface Naming {
  readonly id: number // of the entry that is being saved
  readonly name: string
}

/** The statements that the user ran, on all connections. */
export function HistoryBrowser({ onReuse }: { onReuse: (sql: string) => void }) {
  const entries = useSession((session) => session.history)
  const filter = useSession((session) => session.historyFilter)
  const saved = useSession((session) => session.savedConnections)
  const activeId = useSession((session) => session.activeConfig?.id)
  // Only the rows that fit are drawn at first, so that the screen appears at once. The rest follows.
  const [first] = useState(() => entries.slice(0, FIRST_ROWS))
  // Later changes are deferred as well: the old rows may stay for a moment while the count in the
  // strip, which reads `entries` directly, is already new.
  const drawn = useDeferredValue(entries, first)
  const [typed, setTyped] = useState(filter.search ?? '')
  const [naming, setNaming] = useState<Naming | null>(null)
  const labelOf = useConnectionLabel()
  const shown = saved.map((connection) => ({ ...connection, name: labelOf(connection) }))
  const names = new Map(shown.map(({ id, name }) => [id, name]))
  const connections = connectionOptions(shown, activeId)
  // Undefined means that no choice was made, and the open connection is shown as chosen. An empty
  // string means all connections and has to survive, hence `??` and not `||`. It matches no
  // option, so the facet falls back to `ALL`.
  const chosen = filter.connectionId ?? activeId ?? ''
  const searchBox = useRef<HTMLInputElement>(null)
  useEffect(() => searchBox.current?.focus(), []) // whoever opens it looks for something
  const show = (patch: Partial<HistoryFilter>) => void useSession.getState().loadHistory(patch)

  useSettledText(typed, (text) => {
    // The text also settles after mounting and when only blanks were added. Comparing the trimmed
    // text avoids a load then: "a " after "a" is the same search. An empty one is stored as
    // undefined.
    const search = text.trim()
    if (search !== (filter.search ?? '')) show({ search: search || undefined })
  })

  // The store is read without subscribing, and `onReuse` is the only dependency. The object
  // therefore stays the same while a name is typed, provided the caller passes the same `onReuse`.
  const actions = useMemo<HistoryRowActions>(() => {
    const { deleteHistoryEntry, saveHistoryAsSnippet } = useSession.getState()
    const stopNaming = () => setNaming(null)
    return {
      reuse: (entry) => void wholeStatement(entry).then(onReuse, tellFailure),
      delete: ({ id }) => {
        deleteHistoryEntry(id).catch((error) =>
          console.error('[ketrel] history.delete failed', error),
        )
      },
      startNaming: ({ id, sql }) => setNaming({ id, name: defaultSnippetName(sql) }),
      // Starts from the previous state, so the actions need not depend on `naming`. When no entry
      // is being named, null stays null.
      setName: (name) => setNaming((before) => before && { ...before, name }),
      // The naming row closes only after the snippet is saved. If fetching or saving fails, it
      // stays open with the typed name and a toast tells why.
      saveNamed: (entry, name) =>
        void wholeStatement(entry)
          .then((sql) => saveHistoryAsSnippet(sql, name, entry.connectionId ?? undefined))
          .then(stopNaming, tellFailure),
      stopNaming,
    }
  }, [onReuse])

  return (
    <>
      <Strip className="gap-2 bg-background">
        <SidebarSearch
          inputRef={searchBox}
          value={typed}
          onChange={setTyped}
          placeholder="Search SQL…"
          ariaLabel="Search query history"
          className="max-w-90 flex-1"
        />
        <Facet
          label="Connection facet"
          placeholder="Connection"
          value={connections.some(([id]) => id === chosen) ? chosen : ALL}
          options={connections}
          onChange={(id) => show({ connectionId: id === ALL ? '' : id })}
          className="w-44"
        />
        <Facet
          label="Status facet"
          placeholder="Status"
          value={filter.status}
          options={STATUSES}
          onChange={(status) => show({ status })}
          className="w-30"
        />
        <Facet
          label="Duration facet"
          placeholder="Duration"
          value={filter.duration}
          options={DURATIONS}
          onChange={(duration) => show({ duration })}
          className="w-42"
        />
        <output className="ml-auto pr-2 text-12 whitespace-nowrap text-fg-2 tabular-nums">
          {entries.length.toLocaleString()} shown
        </output>
      </Strip>
      {entries.length === 0 ? (
        <EmptyState
          title="No matching history"
          hint="Run a query, or clear the search and filters."
        />
      ) : (
        <div className="min-h-0 flex-1 overflow-y-auto">
          {drawn.map((entry) => (
            <HistoryRow
              key={entry.id}
              entry={entry}
              connection={connectionLabel(names, entry.connectionId)}
              name={naming?.id === entry.id ? naming.name : null}
              actions={actions}
            />
          ))}
        </div>
      )}
    </>
  )
}

/**
 * Takes whatever a promise was rejected with, so that it can be passed to `then` as it is.
 */
function tellFailure(error: unknown): void {
  useUpdateToasts.getState().push({ tone: 'warn', title: errorText(error), actions: [] })
}

/**
 * `as const` keeps the values as literal types. The facet then reports one of these three and not
 * just any string, which is what the filter patch needs.
 */
const STATUSES = [
  ['all', 'Any status'],
  ['ok', 'Succeeded'],
  ['error', 'Errors'],
] as const

const DURATIONS = [
  ['all', 'Any duration'],
  ['fast', 'Fast (<100ms)'],
  ['medium', 'Medium (100ms–1s)'],
  ['slow', 'Slow (>1s)'],
] as const

/** Includes the open connection when it is not a saved one, such as one for opened data files. */
function connectionOptions(
  saved: Session['savedConnections'],
  activeId: string | undefined,
): [string, string][] {
  // With a and b saved and c open, the options are all, c, a, b. With a open they are all, a, b,
  // so no connection is listed twice.
  const isUnsaved = activeId !== undefined && !saved.some(({ id }) => id === activeId)
  return [
    [ALL, 'All connections'],
    ...(isUnsaved ? [[activeId, 'Current connection'] as [string, string]] : []),
    ...saved.map(({ id, name }): [string, string] => [id, name]),
  ]
}

/**
 * An id without a saved connection is cut to its first eight characters, which still tells such
 * connections apart in the rows. A null or empty id gives "unknown".
 */
function connectionLabel(names: ReadonlyMap<string, string>, id: string | null): string {
  return id ? (names.get(id) ?? id.slice(0, 8)) : 'unknown'
}
