/*
 * Draws the searchable palette and carries out the entry picked in it. Entries are listed from the
 * session, turned by the query into rows of headings and entries, and passed to the list; the
 * highlight counts through the entries alone, in the same order. The search field keeps the focus
 * and handles the keys, so the list is told which position is current and asked to bring it into
 * view. Choosing closes the palette first and then runs the entry.
 */
import { Search } from 'lucide-react'
import { useEffect, useId, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { useShallow } from 'zustand/react/shallow'
import { leaveQuietOverlay } from '../../commands/choose-command'
import { keepsChangedDialog } from '../../commands/keeps-changed-dialog'
import { useSession } from '../../store/use-session'
import { openWithKeys } from '../../ui/focus-work'
import { focusReturn } from '../../ui/focus-return'
import { paletteEntries } from './palette-entries'
import { GROUP_ORDER, type PaletteEntry } from './palette-entry'
import { PaletteFrame } from './palette-frame'
import { PaletteList, type PaletteRow } from './palette-list'
import { rankItems } from './rank-items'

/**
 * The first two are limits for a typed search, so that a large schema cannot crowd out the other
 * groups; the third cuts the list shown before anything is typed.
 */
const MOST_MATCHES = 200
const TABLE_LIMIT = 100
const TABLES_AT_FIRST = 50

/** Opens anything by its name: a command, a tab, a table, a saved query, another connection. */
export function CommandPalette() {
  const open = useSession((session) => session.paletteOpen)
  return (
    open && (
      <PaletteFrame onClose={close}>
        <PaletteBody />
      </PaletteFrame>
    )
  )
}

/** Mounted anew at each opening, which empties the search. */
function PaletteBody() {
  const id = useId()
  const [query, setQuery] = useState('')
  const [current, setCurrent] = useState(0) // among the entries
  const entries = usePaletteEntries()
  const rows = useMemo(() => rowsFor(query.trim(), entries), [query, entries])
  const shown = useMemo(() => rows.flatMap((row) => row.entry ?? []), [rows])
  // The highlight may point past a list that has become shorter: with current at 5 and 3 entries
  // left, it is 2. With no entries it is −1, and shown[−1] is undefined.
  const position = Math.min(current, shown.length - 1)
  const list = useRef<{ reveal(position: number): void }>(null)
  // Called once, in the first render, before autoFocus moves the focus to the search field. The
  // function it returns is the cleanup of the effect below, so it runs when the palette is
  // unmounted.
  const [returnFocus] = useState(focusReturn)
  useEffect(() => returnFocus, [returnFocus])

  function move(next: number) {
    setCurrent(next)
    list.current?.reveal(next)
  }

  // Both ends wrap: with 3 entries, down from 2 gives 0, and up from 0 gives (0 || 3) − 1 = 2.
  // While an input method is composing, the keys belong to it, Enter included.
  function moveOrChoose(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || shown.length === 0) return
    if (event.key === 'ArrowDown') move((position + 1) % shown.length)
    else if (event.key === 'ArrowUp') move((position || shown.length) - 1)
    else if (event.key === 'Enter') choose(shown[position])
    else return
    // Otherwise the arrow keys would also move the text cursor in the field.
    event.preventDefault()
  }

  return (
    <>
      <label className="flex h-11 shrink-0 items-center gap-2.5 border-b border-line px-4 text-15">
        <Search className="size-4 text-fg-3" />
        <input
          autoFocus
          role="combobox"
          aria-label="Command palette"
          aria-expanded
          aria-controls={id}
          aria-activedescendant={shown[position] && `${id}-${position}`}
          placeholder="Search tables, tabs, saved queries, actions…"
          spellCheck={false}
          autoComplete="off"
          value={query}
          onChange={(event) => {
            setQuery(event.target.value)
            // The list still holds the rows of the old query at this moment, which does not
            // matter: position 0 means the very top of whatever list there is.
            move(0)
          }}
          onKeyDown={moveOrChoose}
          className="h-full min-w-0 flex-1 outline-none placeholder:text-fg-3"
        />
      </label>
      <PaletteList
        ref={list}
        id={id}
        rows={rows}
        current={position}
        onPoint={setCurrent}
        onChoose={choose}
      />
    </>
  )
}

/** Lists the entries when the palette opens, and again when their sources change meanwhile. */
function usePaletteEntries(): readonly PaletteEntry[] {
  // The selector builds a new array at each call; useShallow compares its members, so that
  // unrelated changes of the session do not list everything again.
  const sources = useSession(
    useShallow((session) => [
      session.connectionState,
      session.activeConfig,
      session.schema,
      session.currentSchema,
      session.savedConnections,
      session.settings.savedQueries,
      session.tabs,
      session.redisKeys,
      session.osOverview,
    ]),
  )
  // eslint-disable-next-line react-hooks/exhaustive-deps -- the entries are made from these
  return useMemo(() => paletteEntries(useSession.getState()), [sources])
}

function rowsFor(query: string, entries: readonly PaletteEntry[]): readonly PaletteRow[] {
  if (query !== '') {
    const limits = { limit: MOST_MATCHES, limitPerGroup: { Tables: TABLE_LIMIT } }
    const found = rankItems(query, entries, limits)
    return withHeading('Best matches', found, true)
  }
  return GROUP_ORDER.flatMap((group) => {
    const members = entries.filter((entry) => entry.group === group)
    return withHeading(group, group === 'Tables' ? members.slice(0, TABLES_AT_FIRST) : members)
  })
}

function withHeading(
  heading: string,
  entries: readonly PaletteEntry[],
  showGroup = false,
): PaletteRow[] {
  // An empty group gets no heading, so having no rows at all means that there are no entries, and
  // the list shows its message.
  if (entries.length === 0) return []
  return [{ heading }, ...entries.map((entry) => ({ entry, showGroup }))]
}

function choose(entry: PaletteEntry | undefined): void {
  if (!entry) return
  flushSync(close) // first returns the focus to where the command would find it if its keys were pressed
  if (entry.group !== 'Actions' && keepsChangedDialog()) return
  // What opens in a tab would stay out of sight behind the history, the settings or a notebook.
  if (entry.group !== 'Actions' && entry.group !== 'Connections') {
    leaveQuietOverlay()
    useSession.getState().setCanvasMode('database')
  }
  if (entry.group === 'Actions') entry.run()
  else openWithKeys(entry.run)
}

function close(): void {
  useSession.getState().setPaletteOpen(false)
}
