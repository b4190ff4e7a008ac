/*
 * Draws the part of the palette's rows that is in sight, with empty blocks above and below in
 * place of the rest. Rows include headings while positions count entries only, and a table made at
 * each render translates between the two. The highlight belongs to the parent, which passes it in
 * and calls reveal to scroll to it; pointing and clicking are reported back.
 */
import { useImperativeHandle, useRef, useState, type Ref } from 'react'
import { computeRowWindow } from '../../ui/row-window'
import { Kbd } from '../../ui/kbd'
import type { PaletteEntry, PaletteGroup } from './palette-entry'

/**
 * All positions are calculated from this height, so headings and entries must both keep it; their
 * class h-7 is 28 pixels at the usual font size.
 */
const ROW_PX = 28
const PAD_PX = 8
const EMPTY_PX = 80
const KEYS_IN_TURN = 20 // more than are drawn at once: rows are reused for other entries while scrolling
/**
 * The height for which rows are drawn: the frame's limit of 30rem, 480 pixels, less the 44 of the
 * search field. A lower list merely draws a few more than it shows.
 */
const MOST_HEIGHT_PX = 436

export type PaletteRow =
  | { readonly heading: string; readonly entry?: undefined }
  | { readonly entry: PaletteEntry; readonly showGroup: boolean }

export interface PaletteListProps {
  ref: Ref<{ reveal(position: number): void }>
  id: string
  rows: readonly PaletteRow[]
  current: number // among the entries, headings not counted
  onPoint: (position: number) => void
  onChoose: (entry: PaletteEntry) => void
}

/** There may be thousands of rows, so only those in sight are in the page. */
export function PaletteList({ ref, id, rows, current, onPoint, onChoose }: PaletteListProps) {
  const box = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  const { start, end, topPadPx, bottomPadPx } = computeRowWindow(
    rows.length,
    top,
    MOST_HEIGHT_PX,
    ROW_PX,
    1,
  )
  const positions = entryPositions(rows)

  // Made anew after each render, since it has no dependencies, so reveal works with the latest
  // rows and scroll offset.
  useImperativeHandle(ref, () => ({
    reveal(position) {
      const element = box.current
      if (!element) return
      const rowTop = position === 0 ? 0 : positions.indexOf(position) * ROW_PX // the first with its heading
      if (rowTop === top) return
      // Scrolls no further than needed. With one heading, position 20 is row 21 and starts at 588;
      // in a box of 436 pixels, least is 588 + 28 − 436 + 16 = 196. From 0 the list goes to 196,
      // from 300 it stays, and from 700 it goes back to 588.
      const least = rowTop + ROW_PX - element.clientHeight + PAD_PX * 2
      element.scrollTop = Math.min(rowTop, Math.max(least, top))
      setTop(element.scrollTop) // at once: the scroll event only comes with the next frame
    },
  }))

  return (
    <div
      ref={box}
      id={id}
      role={rows.length > 0 ? 'listbox' : 'status'}
      tabIndex={-1}
      aria-label="Command palette"
      onScroll={({ currentTarget }) => setTop(currentTarget.scrollTop)}
      // With a known height, a key press only lays out the texts that it has changed.
      style={{ height: rows.length > 0 ? rows.length * ROW_PX + PAD_PX * 1.5 : EMPTY_PX }}
      className="min-h-0 overflow-y-auto p-2 pt-1 contain-strict"
    >
      {rows.length === 0 && <p className="px-2 py-6 text-center text-fg-2">No matches.</p>}
      <div style={{ height: topPadPx }} />
      {rows.slice(start, end).map((row, index) => {
        if (!row.entry) {
          return (
            <div
              key={row.heading}
              role="presentation"
              className="flex h-7 items-end px-2 pb-1 text-11 font-semibold text-fg-2"
            >
              {row.heading}
            </div>
          )
        }
        const { entry } = row
        // The index counts from the start of the drawn part, so start has to be added. The
        // position is also part of the element's id, by which the search field names the active
        // option.
        const position = positions[start + index]!
        return (
          <div
            key={(start + index) % KEYS_IN_TURN}
            id={`${id}-${position}`}
            role="option"
            aria-selected={position === current}
            onPointerMove={() => position !== current && onPoint(position)}
            onClick={() => onChoose(entry)}
            className="group flex h-7 items-center gap-2.5 rounded-sm px-2 contain-strict aria-selected:bg-accent-fill aria-selected:text-white"
          >
            <span className="flex text-fg-2 group-aria-selected:text-inherit">{entry.icon}</span>
            <span className="min-w-0 flex-1 truncate">{entry.label}</span>
            <span className="max-w-1/2 truncate text-12 text-fg-2 group-aria-selected:text-inherit">
              {secondaryText(entry, row.showGroup)}
            </span>
            {entry.keys && (
              <Kbd className="group-aria-selected:bg-white/20 group-aria-selected:text-inherit">
                {entry.keys}
              </Kbd>
            )}
          </div>
        )
      })}
      <div style={{ height: bottomPadPx }} />
    </div>
  )
}

/** For each row the place of its entry among the entries; −1 for a heading. */
function entryPositions(rows: readonly PaletteRow[]): readonly number[] {
  // A heading, two entries, a heading and an entry give −1, 0, 1, −1, 2. The parent's list of
  // entries has the same order, so a position means the same entry in both.
  let count = 0
  return rows.map(({ entry }) => (entry ? count++ : -1))
}

/**
 * Actions have no word here, so in search results they show no group.
 */
const groupWords: Partial<Record<PaletteGroup, string>> = {
  'Open tabs': 'tab',
  Tables: 'table',
  'Saved queries': 'saved query',
  'Redis keys': 'key',
  Indexes: 'index',
  Connections: 'connection',
}

/**
 * A table found by a search reads "table · 2k rows"; under its own heading it is "2k rows".
 * Missing parts leave no separator behind.
 */
function secondaryText({ group, meta }: PaletteEntry, showGroup: boolean): string {
  return [showGroup && groupWords[group], meta].filter(Boolean).join(' · ')
}
