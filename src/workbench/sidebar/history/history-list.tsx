/*
 * Shows the recent statements of the open connection in the sidebar, searchable and grouped under
 * day headings. `useRecentStatements` supplies the entries and the load error, and reloads or
 * drops entries on request. The list itself keeps the search text, the context menu, the entry
 * being named and a short note. A click opens a statement in a new tab, and a right click offers
 * to copy, save or delete it too. Whatever is opened, copied or saved goes through
 * `wholeStatement` first, and a failure ends up in the note at the bottom.
 */
import { Bookmark, CircleAlert, Copy, Ellipsis, FilePlus, RotateCw, Trash2 } from 'lucide-react'
import { useMemo, useState, type MouseEvent } from 'react'
import type { HistoryEntry } from '../../../shared/history/query-history'
import { watchHand } from '../../base/hand-rests'
import { NamingRow } from '../saved/naming-row'
import { SidebarContextMenu, type SidebarMenu } from '../sidebar-context-menu'
import { useStatusNote } from '../tree/use-status-note'
import { errorText } from '../../../shared/errors/error-text'
import { useSession } from '../../store/use-session'
import { wholeStatement } from './whole-statement'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { SidebarEmpty } from '../../ui/sidebar-empty'
import { SidebarSearch, SidebarSearchRow } from '../../ui/sidebar-search'
import { groupByDay } from './group-by-day'
import { outcomeOf } from './outcome'
import { statementStart, tooltipOf } from './statement-text'
import { useRecentStatements } from './use-recent-statements'

const LONGEST_LINE = 200 // more than fits
const LONGEST_NAME = 40

/**
 * Holds the entry and not just its id, because `save` needs it to get the statement and afterwards
 * compares it by identity.
 */
interface Naming {
  readonly entry: HistoryEntry
  readonly name: string
}

/** What was run on the open connection, day by day. */
export function HistoryList() {
  const [search, setSearch] = useState('')
  const { entries, error, reload, drop } = useRecentStatements(search)
  const [menu, setMenu] = useState<SidebarMenu | null>(null)
  const [naming, setNaming] = useState<Naming | null>(null)
  const [note, tell] = useStatusNote()
  // Depends on the entries alone, so that typing a name or showing a note does not group them
  // again. Until the first load there are no days.
  const days = useMemo(() => groupByDay(entries ?? []), [entries])

  function openMenu(event: MouseEvent, entry: HistoryEntry) {
    // Keeps the browser's own context menu from opening as well.
    event.preventDefault()
    setMenu({
      x: event.clientX,
      y: event.clientY,
      entries: [
        {
          type: 'item',
          label: 'Open in new tab',
          icon: <FilePlus />,
          onSelect: () => void open(entry),
        },
        { type: 'item', label: 'Copy SQL', icon: <Copy />, onSelect: () => void copy(entry) },
        {
          type: 'item',
          label: 'Save as query…',
          icon: <Bookmark />,
          // Suggests the first 40 characters of the statement, put on one line. Nothing is saved
          // until the user confirms the name.
          onSelect: () => setNaming({ entry, name: statementStart(entry.sql, LONGEST_NAME) }),
        },
        { type: 'separator' },
        {
          type: 'item',
          label: 'Delete from history',
          icon: <Trash2 />,
          destructive: true,
          onSelect: () => void remove(entry.id),
        },
      ],
    })
  }

  async function open(entry: HistoryEntry) {
    // The watch starts before the statement is awaited and is asked after it has arrived, so it
    // covers the wait. Unless it then reports that the hand rests, the tab opens behind the
    // current one.
    const handRests = watchHand()
    try {
      const sql = await wholeStatement(entry)
      useSession.getState().openSqlInNewTab(sql, { behind: !handRests() })
    } catch (cause) {
      tell({ text: errorText(cause), error: true })
    }
  }

  async function copy(entry: HistoryEntry) {
    try {
      // The note below is reached only when both fetching the statement and writing to the
      // clipboard have succeeded.
      await navigator.clipboard.writeText(await wholeStatement(entry))
      tell({ text: 'Copied SQL', error: false })
    } catch (cause) {
      tell({ text: errorText(cause), error: true })
    }
  }

  async function remove(id: number) {
    // The row goes at once, without waiting for the store. If the deletion fails, the note says
    // so, and the next load decides again what is listed.
    drop(id)
    try {
      await useSession.getState().deleteHistoryEntry(id)
    } catch (cause) {
      tell({ text: errorText(cause), error: true })
    }
  }

  async function save({ name, entry }: Naming) {
    try {
      const isSaved = await useSession.getState().saveSqlAsQuery(name, await wholeStatement(entry))
      if (isSaved) tell({ text: 'Saved to Queries', error: false }) // else a message says why not
    } catch (cause) {
      tell({ text: errorText(cause), error: true })
    }
    // Reached after success, refusal and failure alike, since the catch does not throw again.
    // Entries are compared because every letter typed makes a new `naming` object around the same
    // entry.
    setNaming((now) => (now?.entry === entry ? null : now)) // by now, another one may be given a name
  }

  // An error takes the place of the list, even if entries of an earlier load are still held.
  // Without an error, missing entries mean that the first load is under way, and an empty list
  // reads differently with a search than without one. The days are numbered from the end for their
  // keys: three days have 3, 2 and 1, and a new day in front gets 4 while the others keep theirs.
  return (
    <>
      <SidebarSearchRow>
        <SidebarSearch
          value={search}
          onChange={setSearch}
          placeholder="Search for history…"
          ariaLabel="Search history"
        />
        <HistoryActionsMenu
          onReload={reload}
          onOpenFull={() => useSession.getState().setCanvasMode('history')}
        />
      </SidebarSearchRow>
      {naming && (
        <NamingRow
          name={naming.name}
          onChange={(name) => setNaming({ ...naming, name })}
          onSave={() => void save(naming)}
          onCancel={() => setNaming(null)}
        />
      )}
      <div className="min-h-0 flex-1 overflow-y-auto px-2">
        {error !== null ? (
          <div className="flex flex-col items-center gap-2 px-2 py-6 text-center">
            <p className="font-medium text-danger-text">Could not load history</p>
            <p className="text-12 wrap-anywhere text-fg-2 select-text">{error}</p>
            <Button type="button" size="sm" onClick={reload}>
              <RotateCw />
              Retry
            </Button>
          </div>
        ) : !entries ? (
          <SidebarEmpty title="loading…" />
        ) : entries.length > 0 ? (
          days.map(({ label, entries: ofDay }, index) => (
            // A key that stays when statements come and go, or the focus in the list would be lost.
            <section key={days.length - index} aria-label={label}>
              <h2 className="px-1.5 pt-2 pb-0.5 text-11 font-semibold text-fg-2">{label}</h2>
              {ofDay.map((entry) => (
                <HistoryRow
                  key={entry.id}
                  entry={entry}
                  onClick={() => void open(entry)}
                  onMenu={(event) => openMenu(event, entry)}
                />
              ))}
            </section>
          ))
        ) : search.trim() ? (
          <SidebarEmpty title={`nothing matches "${search}"`} />
        ) : (
          <SidebarEmpty
            title="No history yet"
            hint="Statements you run on this connection appear here."
          />
        )}
      </div>
      <p
        role="status"
        className={cn(
          'shrink-0 truncate px-3.5 text-12/6 empty:h-0',
          note?.error ? 'text-danger-text' : 'text-fg-2',
        )}
      >
        {note?.text}
      </p>
      <SidebarContextMenu menu={menu} onClose={() => setMenu(null)} />
    </>
  )
}

/**
 * Both items act through callbacks, so the menu needs to know neither the list nor the store.
 */
function HistoryActionsMenu({
  onReload,
  onOpenFull,
}: {
  onReload: () => void
  onOpenFull: () => void
}) {
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="History options">
          <Ellipsis />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="History options" align="end" className="w-58">
        <MenuItem label="Reload history" onClick={onReload} />
        <MenuItem label="Open full history" hint="all connections" onClick={onOpenFull} />
      </MenuContent>
    </Popover>
  )
}

/**
 * Shared by all rows, because creating a formatter costs far more than using one. Undefined
 * selects the default locale.
 */
const timeOfDay = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit' })

/**
 * Shows only the time, as the day stands in the heading above. `figures` carries the row count and
 * the duration to `outcomeOf`, and they give way to the word "error" when the run failed. The
 * statement is shortened before it is drawn, and CSS then truncates it to the width of the
 * sidebar.
 */
function HistoryRow({
  entry: { sql, error, executedAt, ...figures },
  onClick,
  onMenu,
}: {
  entry: HistoryEntry
  onClick: () => void
  onMenu: (event: MouseEvent) => void
}) {
  return (
    <button
      type="button"
      title={`${tooltipOf(sql)}\n\nClick to open in a new tab · right-click for more`}
      onClick={({ detail: clicks }) => {
        // `detail` counts clicks in quick succession, so the second click of a double click has 2
        // and is ignored. Enter and Space on the button give 0, which must pass too, hence `<= 1`
        // and not `=== 1`.
        if (clicks <= 1) onClick() // each one opens a tab of its own
      }}
      onContextMenu={onMenu}
      className="flex h-10 w-full min-w-0 flex-col justify-center rounded-sm px-1.5 text-left outline-none hover:bg-hover focus-visible:shadow-focus"
    >
      <span className="w-full truncate font-mono text-12/4.5">
        {statementStart(sql, LONGEST_LINE)}
      </span>
      <span className="flex w-full items-center gap-1.5 text-11/4 text-fg-2 tabular-nums">
        {timeOfDay.format(executedAt)}
        {error === null ? (
          <span className="truncate">{outcomeOf(figures)}</span>
        ) : (
          <span className="flex items-center gap-1 text-danger-text">
            <CircleAlert className="size-3" />
            error
          </span>
        )}
      </span>
    </button>
  )
}
