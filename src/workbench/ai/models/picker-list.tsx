/*
 * Draws a long list as a window: it computes where each row lies from fixed heights, renders those
 * in sight, and fills the rest with two spacers. The scroll offset is kept in state and updated by
 * the scroll event and by the handle given to the parent. Each render places all rows anew, so
 * changed items need no other signal. The heights assumed here are handed to the children, which
 * must keep to them.
 */
import {
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
  type Ref,
} from 'react'
import type { PickerItem } from './picker-items'

/**
 * Lets the parent move the list for the keyboard. A key that is not in the list is ignored.
 */
export interface PickerListHandle {
  reveal(key: string): void
  scrollToTop(): void
}

export interface PickerListProps {
  ref: Ref<PickerListHandle>
  id: string
  items: readonly PickerItem[]
  startAt: string | undefined // the key of the item that is in sight at first
  isCompact: boolean
  children: (item: PickerItem, heightPx: number) => ReactNode
}

const HEADER_PX = 26
const LINE_PX = 28
const ROW_PX = 44
const COMPACT_ROW_PX = 36
const PAD_PX = 4
const SIGHT_PX = 440 // no panel is higher

/** There may be hundreds of models, so only those in sight are in the page. */
export function PickerList({ ref, id, items, startAt, isCompact, children }: PickerListProps) {
  const box = useRef<HTMLDivElement>(null)
  const [scrolled, setScrolled] = useState(0)
  const rows = placeRows(items, isCompact)
  const total = rows.at(-1)?.bottom ?? 0
  // With a total of 600 and an old offset of 500, drawing starts at 160, so the last 440 pixels
  // are filled and not blank.
  const start = Math.min(scrolled, Math.max(0, total - SIGHT_PX)) // the list may have become shorter
  const drawn = rows.filter(({ top, bottom }) => bottom > start && top < start + SIGHT_PX)

  function scrollTo(top: number): void {
    if (!box.current) return
    box.current.scrollTop = top
    // Read back, since the browser limits scrollTop to what can be scrolled.
    setScrolled(box.current.scrollTop) // in this frame: the scroll event comes with the next
  }
  function reveal(key: string | undefined): void {
    const index = rows.findIndex(({ item }) => item.key === key)
    const row = rows[index]
    if (!row || !box.current) return
    const before = rows[index - 1]
    // The first row of a section brings its heading into sight with it.
    const top = before?.item.kind === 'header' ? before.top : row.top
    // The smallest offset that shows the whole row and the padding. For a row from 880 to 924 in a
    // box of 400, that is 924 + 8 - 400 = 532. An offset of 0 becomes 532, one of 900 becomes 880,
    // and one of 600 stays.
    const least = row.bottom + 2 * PAD_PX - box.current.clientHeight
    scrollTo(Math.min(top, Math.max(least, box.current.scrollTop)))
  }
  // Without a dependency list the handle is renewed at each render, so reveal knows the present
  // rows.
  useImperativeHandle(ref, () => ({ reveal, scrollToTop: () => scrollTo(0) }))

  const revealStart = useEffectEvent(() => reveal(startAt))
  const isEmpty = items.length === 0
  // Runs before painting, when rows first appear or come back after an empty list. Other changes
  // of the items leave the scroll position alone.
  useLayoutEffect(() => {
    if (!isEmpty) revealStart()
  }, [isEmpty])

  return (
    <div
      ref={box}
      id={id}
      role="listbox"
      aria-label="Models"
      onScroll={({ currentTarget }) => setScrolled(currentTarget.scrollTop)}
      style={{ height: total + 2 * PAD_PX }}
      className="min-h-0 overflow-y-auto p-1 [overflow-anchor:none]"
    >
      <div style={{ height: drawn[0]?.top }} />
      {drawn.map(({ item, top, bottom }) => children(item, bottom - top))}
      <div style={{ height: total - (drawn.at(-1)?.bottom ?? 0) }} />
    </div>
  )
}

/**
 * Sums the heights from the top; each row begins where the last one ended, and padding is not
 * counted.
 */
function placeRows(items: readonly PickerItem[], isCompact: boolean) {
  let bottom = 0
  return items.map((item) => {
    const top = bottom
    bottom += heightOf(item, isCompact)
    return { item, top, bottom }
  })
}

function heightOf({ kind }: PickerItem, isCompact: boolean): number {
  switch (kind) {
    case 'header':
      return HEADER_PX
    case 'legacy':
    case 'typed':
      return LINE_PX
    case 'model':
    case 'update':
      return isCompact ? COMPACT_ROW_PX : ROW_PX
  }
}
