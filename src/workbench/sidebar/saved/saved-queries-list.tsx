// The queries and tables that the user saved for this connection, and the snippets.

import { ChevronDown, ChevronRight, Ellipsis, Folder, Plus, Star } from 'lucide-react'
import { useRef, useState, type MouseEvent } from 'react'
import type { SavedQuery } from '../../../shared/settings/saved-query'
import { SidebarContextMenu, type SidebarMenu } from '../sidebar-context-menu'
import { SnippetsPanel } from '../../editor/snippets/snippets-panel'
import { activeTab } from '../../store/tabs/patch-tab'
import { savedQueryFolders } from '../../store/tabs/saved-query'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { SidebarEmpty } from '../../ui/sidebar-empty'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import { SidebarSearch, SidebarSearchRow } from '../../ui/sidebar-search'
import { useRowWindow } from '../../ui/use-row-window'
import { NamingRow } from './naming-row'
import { QueryActionsMenu } from './query-actions-menu'
import { savedQueryMenu } from './saved-query-menu'
import { SavedRow, type RowState } from './saved-row'
import { FAVORITES_KEY, rowsInView, savedSections } from './saved-sections'
import { suggestedName } from './suggested-name'

/**
 * One shared array, so the selector below returns the same reference while nothing is saved. A new
 * [] on each call would look like a change.
 */
const NOTHING_SAVED: readonly SavedQuery[] = []

/**
 * The saved queries come from the settings, while search text, naming, folding, row state and menu
 * live here. The queries are filtered and grouped into sections, and only the rows near the
 * visible part are rendered. Saving starts from the plus button or either actions menu, and all of
 * them open the same naming row.
 */
export function SavedQueriesList() {
  const queries = useSession(
    ({ activeConfig, settings }) =>
      (activeConfig && settings.savedQueries[activeConfig.id]) ?? NOTHING_SAVED,
  )
  const { savedQueryId, savableKind } = useActiveTabSelect(
    (tab) =>
      ({
        savedQueryId: tab?.savedQueryId,
        savableKind: tab?.kind === 'table' ? 'table' : tab?.sql.trim() ? 'sql' : null,
      }) as const,
  )
  const [search, setSearch] = useState('')
  // Null hides the naming row, while an empty string keeps it open. The check must therefore stay
  // a comparison with null, or clearing the field would close the row.
  const [naming, setNaming] = useState<string | null>(null) // what the new query is to be called
  // Holds one row at a time, so a state set on another row replaces it and the first row gets
  // undefined again.
  const [busyRow, setBusyRow] = useState<{ id: string; state: RowState } | null>(null)
  const [menu, setMenu] = useState<SidebarMenu | null>(null)
  const canSave = savableKind !== null
  // Storing the folded keys rather than the open ones lets a new section start open. The set lives
  // in this component, so folding is forgotten when it unmounts.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set()) // the keys of folded sections
  const sections = savedSections(queries, search)
  const area = useRef<HTMLDivElement>(null)
  // Counts a head for each section plus its queries unless it is folded. Sections of 3 and 5
  // queries with the second folded give (1 + 3) + (1 + 0) = 5. The sum must agree with what
  // rowsInView lays out from the same sections and folded keys, or the padding would not fit the
  // rows.
  const rowCount = sections.reduce(
    (sum, { key, queries }) => sum + 1 + (closed.has(key) ? 0 : queries.length),
    0,
  )
  // The paddings above and below the rendered rows stand for those left out, so the scroll height
  // stays that of the full list.
  const rows = useRowWindow(area, rowCount)
  // Shared by the menus at the top and bottom, which therefore offer the same. The linked query is
  // sought among all queries, not the filtered ones, so a search does not hide the update entry.
  const actions = {
    canSave,
    linked: queries.find(({ id }) => id === savedQueryId),
    onSaveAs: startNaming,
  }

  function startNaming(): void {
    // Read from the store at the click, so the suggested name fits the tab that is active then.
    // Without a tab nothing opens.
    const tab = activeTab(useSession.getState())
    if (tab) setNaming(suggestedName(tab))
  }

  function openMenu(event: MouseEvent, query: SavedQuery): void {
    event.preventDefault()
    // Bound to the clicked query, so a choice in the menu reaches the right row even though the
    // menu itself stands outside the list.
    const setState = (state: RowState) => setBusyRow({ id: query.id, state })
    const entries = savedQueryMenu({
      query,
      savableKind,
      folders: savedQueryFolders(queries),
      onEdit: setState,
      // Deleting and replacing only set a state on the row here. SavedRow receives it and carries
      // on from there.
      onAskDelete: () => setState('deleting'),
      onAskReplace: () => setState('replacing'),
    })
    setMenu({ x: event.clientX, y: event.clientY, entries })
  }

  // The empty list has two texts: one when nothing is saved, which explains how to begin, and one
  // when the search leaves no section. The search text also filters the snippets below.
  return (
    <>
      <SidebarSearchRow>
        <SidebarSearch
          value={search}
          onChange={setSearch}
          placeholder="Search for query…"
          ariaLabel="Search queries"
        />
        <QueryActionsMenu
          {...actions}
          align="end"
          trigger={
            <IconButton variant="plain" label="Query options">
              <Ellipsis />
            </IconButton>
          }
        />
      </SidebarSearchRow>
      {naming !== null && (
        <NamingRow
          name={naming}
          onChange={setNaming}
          onSave={() => {
            // The save is not awaited, so the naming row closes at once, whatever the outcome.
            void useSession.getState().saveCurrentTab(naming)
            setNaming(null)
          }}
          onCancel={() => setNaming(null)}
        />
      )}
      <div ref={area} className="min-h-0 flex-1 overflow-auto px-2">
        {queries.length === 0 ? (
          <SidebarEmpty
            title="No saved queries"
            hint="Write SQL or open a table, then use + below to keep it here."
          />
        ) : (
          sections.length === 0 && <SidebarEmpty title={`nothing matches "${search}"`} />
        )}
        <div style={{ height: rows.topPadPx }} />
        {rowsInView(sections, closed, rows).map(({ section, showsHead, shown }) => (
          <section key={section.key} aria-label={section.label}>
            {showsHead && (
              <SectionHead
                label={section.label}
                count={section.queries.length}
                isFavorites={section.key === FAVORITES_KEY}
                isOpen={!closed.has(section.key)}
                onToggle={() => setClosed(toggled(closed, section.key))}
              />
            )}
            {shown.map((query) => (
              <SavedRow
                key={query.id}
                query={query}
                state={busyRow?.id === query.id ? busyRow.state : undefined}
                isOpen={query.id === savedQueryId}
                onState={(state) => setBusyRow({ id: query.id, state })}
                onMenu={(event) => openMenu(event, query)}
              />
            ))}
          </section>
        ))}
        <div style={{ height: rows.bottomPadPx }} />
      </div>
      <SnippetsPanel filter={search} />
      <div className="flex h-9 shrink-0 items-center px-2">
        <IconButton
          variant="plain"
          label="Save current tab"
          title={canSave ? 'Save current tab' : 'Open a table or write a query first'}
          disabled={!canSave}
          onClick={startNaming}
        >
          <Plus />
        </IconButton>
        <QueryActionsMenu
          {...actions}
          side="top"
          trigger={
            <IconButton variant="plain" label="More query actions">
              <ChevronDown className="size-3" />
            </IconButton>
          }
        />
      </div>
      <SidebarContextMenu menu={menu} onClose={() => setMenu(null)} />
    </>
  )
}

/**
 * Builds a new set instead of changing the old one, since React skips the render when state keeps
 * its reference. Toggling b in {a, b} gives {a}, and toggling it again gives {a, b}.
 */
function toggled(keys: ReadonlySet<string>, key: string): ReadonlySet<string> {
  return keys.has(key)
    ? new Set([...keys].filter((other) => other !== key))
    : new Set([...keys, key])
}

/**
 * The whole head is one button, so a click anywhere on it folds or unfolds the section, and
 * aria-expanded tells screen readers which.
 */
function SectionHead({
  label,
  count,
  isFavorites,
  isOpen,
  onToggle,
}: {
  label: string
  /**
   * The number of queries in the section after the search, not of the rows now rendered, so it
   * stays right while the section is folded or partly scrolled away.
   */
  count: number
  isFavorites: boolean
  isOpen: boolean
  onToggle: () => void
}) {
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className={sidebarRowClass(false)}
    >
      <Chevron className="size-3" />
      {isFavorites ? <Star /> : <Folder />}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className="text-12 text-fg-3 tabular-nums">{count}</span>
    </button>
  )
}
